import type { ValidationFinding } from '../../model/findings'
import type { BlockMark, ValidationState } from '../../edits/drafts/validation-state'

export interface ValidationCounts {
  readonly held: number
  readonly unreadable: boolean
  /** Number of stored blocks that would be refused today. */
  readonly old: number
  /** Number of blocks in which something has still to be chosen. */
  readonly incomplete: number
  /** Number of stored blocks whose wiring needs a look. */
  readonly choice: number
  readonly dropped: number
}

type RowKind = 'held' | 'choice' | 'incomplete' | 'old' | 'dropped'

export interface ValidationRow {
  readonly kind: RowKind
  readonly guid: string
  readonly findings: readonly ValidationFinding[]
  /** For a change that gave way to somebody else's: see `Dropped`. */
  readonly name?: string
  readonly by?: string
  readonly was?: string
  readonly text?: string
}

/** The sections of the list, in their order. */
export const SECTION_LABELS: readonly { readonly kind: RowKind; readonly label: string; readonly dot: string }[] = [
  { kind: 'held', label: 'Not saved', dot: 'var(--bad-solid)' },
  { kind: 'choice', label: 'Needs a look', dot: 'var(--info-solid)' },
  { kind: 'incomplete', label: 'Incomplete', dot: 'var(--warn-solid)' },
  { kind: 'old', label: 'Old blocks', dot: 'var(--warn-solid)' },
  { kind: 'dropped', label: 'Changed elsewhere', dot: 'var(--text-faint)' },
]

export function kindOf({ tone, findings }: BlockMark): RowKind {
  if (tone === 'red') return 'held'
  if (findings.every(({ grade }) => grade === 'choice')) return 'choice'
  return findings.every(({ code }) => code === 'missing_selector') ? 'incomplete' : 'old'
}

export function validationCounts({ marks, held, unreadable, dropped }: ValidationState): ValidationCounts {
  const kinds = [...marks.values()].map(kindOf)
  const count = (kind: RowKind) => kinds.filter((one) => one === kind).length
  return {
    held: held.size,
    unreadable,
    old: count('old'),
    incomplete: count('incomplete'),
    choice: count('choice'),
    dropped: dropped.length,
  }
}

const countPhrase = (count: number, one: string, more: string) => `${count} ${count === 1 ? one : more}`

/** One line about the findings, with the worst kind first. Empty if there are none. */
export function validationSummary(counts: ValidationCounts): string {
  const { held, unreadable, old, incomplete, choice, dropped } = counts
  if (unreadable) return 'Changes could not be saved'
  if (held) return countPhrase(held, 'block could not be saved', 'blocks could not be saved')
  if (old) return countPhrase(old, 'old block needs updating', 'old blocks need updating')
  if (incomplete) return countPhrase(incomplete, 'block is incomplete', 'blocks are incomplete')
  if (choice) return countPhrase(choice, 'wire needs a look', 'wires need a look')
  return dropped ? countPhrase(dropped, 'change was dropped', 'changes were dropped') : ''
}

/** What the findings mean for the operator's work. */
export function validationSubtitle({ isForbidden }: ValidationState, counts: ValidationCounts): string {
  const { held, unreadable, old, incomplete, choice } = counts
  if (isForbidden)
    return 'Your account may not change blueprints any more. Your last changes are kept on this device, and sent once it may again.'
  if (unreadable)
    return 'Kelm could not take your last changes. They are kept on this device and sent again by themselves.'
  if (held) return 'Your changes to these blocks are kept in this window until they can be saved.'
  if (old) return 'Kelm would refuse the old blocks the next time they are saved. Your work is not affected until then.'
  return incomplete || choice
    ? 'Kelm saves these blocks as they are, but they may not do what you expect.'
    : 'These blocks were changed after you had worked on them.'
}

export function validationRows({ marks, dropped }: ValidationState): ValidationRow[] {
  const marked = [...marks].map(([guid, mark]) => ({ kind: kindOf(mark), guid, findings: mark.findings }))
  return SECTION_LABELS.flatMap(({ kind }) =>
    kind === 'dropped'
      ? dropped.map((note) => ({ kind, ...note, findings: [] }))
      : marked.filter((row) => row.kind === kind),
  )
}
