import { numberOf } from '#components/format/row'
import { counted } from '#components/format/texts'
import { isObject, messageOf, textOf } from '#libs/values'
import { countOf } from './compile-result'

/** The contents of the status line. */
export interface SourceOutcome {
  readonly tone: 'info' | 'success' | 'warning' | 'error'
  readonly message: string
  /** Whether staging has worked, so that the text on screen equals the canvas. */
  readonly ok?: boolean
}

type Answer = Record<string, unknown>

/** The reason for a failure: the cluster's code if it gave one, or else the message. */
export const reasonOf = (error: unknown): string => (isObject(error) && textOf(error.error)) || messageOf(error)

/** Numbers about the text, as in "12 blocks · 38.4% of its JSON". */
export function sourceStatsText(stats: unknown): string {
  const { nodes, json_chars, source_chars } = isObject(stats) ? stats : {}
  const [blocks, json, source] = [nodes, json_chars, source_chars].map(numberOf) as [number, number, number]
  if (!blocks) return ''
  const share = json > 0 && source > 0 ? ` · ${((source / json) * 100).toFixed(1)}% of its JSON` : ''
  return counted(blocks, 'block') + share
}

export function checkOutcome({ errors, warnings }: Answer): SourceOutcome {
  const count = countOf(errors)
  if (count) return { tone: 'error', message: `${counted(count, 'error')}: see the marked lines.` }
  if (countOf(warnings)) return { tone: 'warning', message: 'Compiles, with warnings on the marked lines.' }
  return { tone: 'success', message: 'Compiles cleanly.' }
}

export function stageOutcome(answer: Answer): SourceOutcome {
  const [errors, failed, conflicts, stuck] = ['errors', 'failed', 'conflicts', 'rollback_failed'].map((name) =>
    countOf(answer[name]),
  ) as [number, number, number, number]
  const staged = numberOf(answer.staged)
  const no = (tone: 'warning' | 'error', message: string) => ({ ok: false, tone, message })

  if (errors) return no('error', `Fix ${counted(errors, 'error')} before staging.`)
  if (answer.rolled_back === true) {
    const undone = stuck ? ` (and ${counted(stuck, 'write')} could not be undone: reload the canvas)` : ''
    const lost = `${counted(conflicts + failed, 'block')} could not be written, so nothing was staged`
    return no('error', `${lost}${undone}. Your edit is kept; try Stage again.`)
  }
  const done = `${counted(staged, 'change')} staged.`
  if (failed) return no('error', `${counted(failed, 'write')} failed; ${done} Reload before trying again.`)
  if (conflicts) {
    const left = `${counted(conflicts, 'block')} changed while staging and were left alone`
    return no('warning', `${left}; ${done} Reload to see both.`)
  }
  if (!staged) return { ok: true, tone: 'info', message: 'Nothing to stage: the source matches the canvas.' }
  const message = `Staged ${counted(staged, 'change')} on the canvas. Review and save them there.`
  return { ok: true, tone: 'success', message }
}

const NO_CREATE = 'This edit adds blocks, and your account may not create blocks in this blueprint. Nothing was staged.'
const REFUSALS: Record<string, (blocks: string) => string> = {
  FOREIGN_OVERLAY: (blocks) =>
    `Another user has staged changes on ${blocks} this edit touches. Nothing was staged: they save or discard first.`,
  SOURCE_STALE: (blocks) =>
    `${blocks} this edit touches changed on the canvas since the source was loaded. ` +
    'Nothing was staged: copy your edit, reload, and apply it again.',
  CREATE_SCOPE_REQUIRED: () => NO_CREATE,
  INSUFFICIENT_PERMISSIONS: () => NO_CREATE,
  BLOCKS_CHANGED: (blocks) =>
    `${blocks} changed since this source was loaded. Nothing was staged: reload and try again.`,
}

export function stageRefusal(error: unknown): SourceOutcome {
  const code = reasonOf(error)
  const guids = countOf(isObject(error) ? error.guids : null)
  const text = Object.hasOwn(REFUSALS, code) ? REFUSALS[code]!(counted(guids, 'block')) : `Staging failed: ${code}`
  return { ok: false, tone: 'error', message: text }
}

export function placeOutcome({ staged, moved, skipped_foreign }: Answer): SourceOutcome {
  if (countOf(skipped_foreign) && !numberOf(staged)) {
    const message = "The unpositioned blocks all carry another user's staged changes; nothing was placed."
    return { tone: 'warning', message }
  }
  if (numberOf(moved) <= 0) return { tone: 'info', message: 'Every block already has a position.' }
  const placed = counted(numberOf(staged) || numberOf(moved), 'unpositioned block')
  return { tone: 'success', message: `Placed ${placed}. Review and save them on the canvas.` }
}
