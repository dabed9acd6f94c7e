import { findField, operatorRow, type SearchSchema, type SearchToken } from './query'

export interface SearchChip {
  type: 'field' | 'free'
  text: string
}

/** A token in words, as "Status ≥ 400". */
export function describeSearchToken(token: SearchToken, schema?: SearchSchema): SearchChip {
  if (token.kind === 'free') return { type: 'free', text: token.value }
  const label = findField(schema, token.field)?.label || token.field
  const op = token.op || '='
  const words = `${label} ${operatorRow(op).chip}`
  return { type: 'field', text: op === '+' || op === '-' ? words : `${words} ${token.value}` }
}
