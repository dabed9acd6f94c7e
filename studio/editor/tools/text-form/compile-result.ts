import { listOf } from '#components/format/row'
import { isObject, textOf } from '#libs/values'

/** A marked piece of the text, from offset to offset. */
export interface SourceMark {
  readonly from: number
  readonly to: number
  readonly severity: 'error' | 'warning'
  readonly message: string
}

export const countOf = (value: unknown): number => listOf(value).length

/** The offset of a line and column, which both count from 1. A place outside the text is moved to its edge. */
export function lineColumnOffset(text: string, line: unknown, column: unknown): number {
  const lines = text.split('\n')
  const row = Math.max(1, Math.min(Number(line) || 1, lines.length)) - 1
  const start = lines.slice(0, row).reduce((sum, one) => sum + one.length + 1, 0)
  return start + Math.max(0, Math.min((Number(column) || 1) - 1, lines[row]!.length))
}

/** Where a mark ends: at the end of the line. A mark that begins there covers the line break. */
export function markEnd(text: string, offset: number): number {
  const lineBreak = text.indexOf('\n', offset)
  const end = lineBreak < 0 ? text.length : lineBreak
  return end > offset ? end : Math.min(offset + 1, text.length)
}

/** A warning with its place, as in "12:5: warning: message". */
const POSITIONED = /^(\d+):(\d+):\s+(?:warning:\s*)?(.*)$/s

/** Warnings that name no place in the text. */
export const notesIn = (warnings: unknown): string[] =>
  listOf(warnings)
    .map(String)
    .filter((warning) => !POSITIONED.test(warning))

export function compileDiagnostics(result: Record<string, unknown>, text: string) {
  const mark = (severity: SourceMark['severity'], line: unknown, column: unknown, message: string): SourceMark => {
    const from = lineColumnOffset(text, line, column)
    return { from, to: markEnd(text, from), severity, message }
  }
  const errors = listOf(result.errors).map((error) => {
    const { pos, msg } = isObject(error) ? error : {}
    const { line, col } = isObject(pos) ? pos : {}
    return mark('error', line, col, textOf(msg) || textOf(error) || JSON.stringify(error))
  })
  const warnings = listOf(result.warnings).flatMap((warning) => {
    const [, line, column, message] = POSITIONED.exec(String(warning)) ?? []
    return message === undefined ? [] : mark('warning', line, column, message)
  })
  return { marks: [...errors, ...warnings], notes: notesIn(result.warnings) }
}

/** A summary of the changes, as in "2 new, 1 moved". */
export function diffSummary(diff: unknown): string {
  const { create, update, remove } = isObject(diff) ? diff : {}
  const moved = listOf(update).filter((entry) => isObject(entry) && entry.layout_only === true).length
  const counts = { new: countOf(create), changed: countOf(update) - moved, moved, removed: countOf(remove) }
  const parts = Object.entries(counts).flatMap(([word, count]) => (count ? `${count} ${word}` : []))
  return parts.join(', ') || 'No changes'
}
