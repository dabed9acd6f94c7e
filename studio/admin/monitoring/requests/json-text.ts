import { recordsIn } from '#components/format/row'
import { jsonIn, textOf } from '#libs/values'

// Matches one token. A pattern for a whole text of many megabytes would be too much for the stack.
const TOKENS = /\\.|"|\s+|[[{]\s*[\]}]|[[\]{}:,]/g

/** The most blanks in an indented text. Anybody may send nested brackets that would ask for gigabytes of them. */
const MOST_BLANKS = 4_000_000

/**
 * JSON text with a line for each value; undefined when it is none. The values themselves stay as they were sent:
 * parsing would round long numbers and drop all but the last of two equal keys. When the blanks run out, the rest
 * stands on one line.
 */
export function indentJson(text: string, width: number): string | undefined {
  const value = jsonIn(text)
  if (value === undefined) return undefined
  if (!value) return '{}'
  let depth = 0
  let isInText = false
  let blanksLeft = MOST_BLANKS
  const line = () => {
    blanksLeft -= width * depth
    return blanksLeft < 0 ? '' : `\n${' '.repeat(width * depth)}`
  }
  return text.replace(TOKENS, (token) => {
    if (token === '"') isInText = !isInText
    if (isInText || token === '"') return token
    if (/^\s/.test(token)) return ''
    if (token.length > 1) return token[0]! + token.at(-1)!
    if (token === ':') return ': '
    if (token === ',') return token + line()
    if (token === '{' || token === '[') {
      depth++
      return token + line()
    }
    depth--
    return line() + token
  })
}

/** Does a request's query data hold any parameter? */
export function hasParameters(text: string): boolean {
  const value = jsonIn(text)
  return typeof value === 'object' && value !== null && Object.keys(value).length > 0
}

export interface Header {
  key: string
  value: string
}

/** The headers of a logged request; text that is no JSON throws. */
export function readHeaders(json: unknown): Header[] {
  const headers = recordsIn(JSON.parse(textOf(json) || '[]'))
  return headers.map(({ key, value }) => ({ key: textOf(key), value: textOf(value) }))
}

/** The value of a request's header that the cluster keeps to itself. */
export const HIDDEN = '**hidden**'
