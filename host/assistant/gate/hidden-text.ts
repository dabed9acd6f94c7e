import { isObject } from '#libs/values'
import type { ToolResult } from '../../agents/process/types'

/**
 * Characters that draw nothing, or have a text read in another order than it is stored. A model reads them all the same,
 * so they can hold a message that no operator sees. Joiners, direction marks and isolates stay: real writing needs them.
 */
const HIDDEN =
  /[\u{200b}\u{202a}-\u{202e}\u{2060}-\u{2064}\u{feff}\u{fff9}-\u{fffb}\u{e0000}-\u{e007f}]|[\u{e0100}-\u{e01ef}]/gu

/** `removed`: how many characters there were. */
export function scrubHidden(value: unknown): { text: string; removed: number } {
  if (typeof value !== 'string') return { text: '', removed: 0 }
  let removed = 0
  const text = value.replace(HIDDEN, () => {
    removed++
    return ''
  })
  return { text, removed }
}

/** The same for the texts of a tool's answer, before a model gets it. One without such characters stays as it is. */
export function scrubResult(result: ToolResult): { result: ToolResult; removed: number } {
  if (!isObject(result) || !Array.isArray(result.content)) return { result, removed: 0 }
  let removed = 0
  const content = result.content.map((part) => {
    const scrubbed = scrubHidden(part?.type === 'text' && part.text)
    if (scrubbed.removed === 0) return part
    removed += scrubbed.removed
    return { ...part, text: scrubbed.text }
  })
  return removed === 0 ? { result, removed } : { result: { ...result, content }, removed }
}
