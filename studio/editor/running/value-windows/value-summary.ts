import { counted } from '#components/format/texts'

export const textOfValue = (value: unknown): string =>
  typeof value === 'string' ? value : JSON.stringify(value, null, 2)

function countOf(value: unknown): string {
  if (Array.isArray(value)) return counted(value.length, 'item')
  return typeof value === 'object' && value !== null ? counted(Object.keys(value).length, 'field') : ''
}

function sizeOf(text: string): string {
  const size = text.length / 1024
  return size >= 1024 ? `${(size / 1024).toFixed(1)} MB` : `${Math.max(1, Math.round(size))} KB`
}

/** The size of a value, as in "3 items, 2.9 MB". */
export const summaryOf = (value: unknown, text: string): string =>
  [countOf(value), sizeOf(text)].filter(Boolean).join(', ')
