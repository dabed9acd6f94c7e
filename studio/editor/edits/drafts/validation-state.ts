import type { ActionRecord } from '../../model/records'
import { makeFinding, type RefusalReading, type ValidationFinding } from '../../model/findings'
import { wiredGuids } from '../../model/wires'

/** Marks a block. Red: its newest edit is held in this window. Amber: the cluster has it, with a fault. */
export interface BlockMark {
  readonly tone: 'red' | 'amber'
  /** Never empty. */
  readonly findings: readonly ValidationFinding[]
}

/** An unsaved change that gave way to somebody else's. */
export interface Dropped {
  readonly guid: string
  /** What the block was called then. */
  readonly name: string
  /** Whose change took its place. */
  readonly by: string
  /** What the operator had written there. */
  readonly was?: string
  /** What happened, where nothing of the operator's may have been left in the block by then. */
  readonly text?: string
}

/** What is wrong with the blocks of an open blueprint. Changed only in place, by the functions below. */
export interface ValidationState {
  readonly marks: Map<string, BlockMark>
  /** Blocks whose newest edit was refused, and stays in this window. */
  readonly held: Set<string>
  /** A write was refused, and the cluster didn't say for which block. */
  unreadable: boolean
  /** The account may not write any more. */
  isForbidden: boolean
  dropped: Dropped[]
  /** Held blocks with the same number are written, reset and dropped together. */
  readonly groups: Map<string, number>
  nextGroup: number
}

type Docs = readonly ActionRecord[]
type Findings = readonly ValidationFinding[]

export const emptyValidationState = (): ValidationState => ({
  marks: new Map(),
  held: new Set(),
  unreadable: false,
  isForbidden: false,
  dropped: [],
  groups: new Map(),
  nextGroup: 1,
})

export const heldGuids = ({ held }: ValidationState): string[] => [...held]

/** Held although nothing is known against them: the cluster failed. */
export const faultlessGuids = ({ held, marks }: ValidationState): string[] =>
  [...held].filter((guid) => marks.get(guid)?.tone !== 'red')

/** Held for a fault, of their own or of a block that they are wired to. */
export const refusedGuids = ({ held, marks }: ValidationState): string[] =>
  [...held].filter((guid) => marks.get(guid)?.tone === 'red')

export function setMark(state: ValidationState, guid: string, tone: BlockMark['tone'], findings: Findings): void {
  state.marks.set(guid, { tone, findings })
}

export const clearMark = (state: ValidationState, guid: string): void => void state.marks.delete(guid)

/** Groups that overlap become one. */
export function joinGroup(state: ValidationState, guids: readonly string[]): void {
  if (!guids.length) return
  const number = state.nextGroup++
  const before = new Set(guids.flatMap((guid) => state.groups.get(guid) ?? []))
  for (const [guid, group] of state.groups) if (before.has(group)) state.groups.set(guid, number)
  for (const guid of guids) state.groups.set(guid, number)
}

/** The block first, then whatever is held together with it. */
export function heldGroupMembers({ groups }: ValidationState, guid: string): string[] {
  const group = groups.get(guid)
  const others = [...groups].filter(([other, number]) => number === group && other !== guid)
  return [guid, ...others.map(([other]) => other)]
}

/** Notes what a refused write has found, and which blocks are held. */
export function markHeld(
  state: ValidationState,
  { kind, findings }: RefusalReading,
  held: readonly string[],
  docs: Docs,
  groups: readonly (readonly string[])[],
): void {
  for (const guid of held) state.held.add(guid)
  for (const group of groups) joinGroup(state, group)
  if (kind !== 'validation') {
    if (held.length) state.unreadable = true
    return
  }
  const refused = byGuid(findings.filter(({ code }) => code !== 'duplicate_guid'))
  const wired = new Map(docs.map((doc) => [doc._meta?.guid, new Set(wiredGuids(doc))]))
  for (const guid of held) {
    const isWired = (other: string) => wired.get(guid)?.has(other) || wired.get(other)?.has(guid)
    const target = [...refused.keys()].find(isWired) ?? refused.keys().next().value
    const heldWith = () => [makeFinding({ grade: 'error', source: 'canvas', code: 'HELD_WITH', guid, target })]
    setMark(state, guid, 'red', refused.get(guid) ?? heldWith())
  }
}

/** Notes that the cluster took these blocks, and what it found in them. */
export function settleWritten(state: ValidationState, writtenDocs: Docs, findings: Findings): void {
  const found = byGuid(findings)
  for (const { _meta } of writtenDocs) {
    const guid = _meta?.guid
    if (!guid) continue
    const own = found.get(guid) ?? []
    const notStored = own.filter(({ grade }) => grade === 'stored')
    const choices = own.filter(({ grade }) => grade === 'choice')
    if (notStored.length) {
      state.held.add(guid)
      setMark(state, guid, 'red', notStored)
      continue
    }
    release(state, guid)
    const mark = state.marks.get(guid)
    // A check has found this fault, and only another check can tell that it is mended.
    const isOldFault = mark?.tone === 'amber' && mark.findings.some(({ grade }) => grade === 'error')
    if (choices.length) setMark(state, guid, 'amber', choices)
    else if (!isOldFault) clearMark(state, guid)
  }
  endUnreadable(state)
}

/** Notes what a check has found, which wrote nothing. */
export function markChecked(state: ValidationState, checkedGuids: readonly string[], findings: Findings): void {
  const found = byGuid(findings.filter(({ grade }) => grade !== 'stored'))
  for (const guid of checkedGuids) {
    if (state.marks.get(guid)?.tone === 'red') continue
    const own = found.get(guid)
    if (own) setMark(state, guid, 'amber', own)
    else clearMark(state, guid)
  }
}

/** Notes that an unsaved change gave way to somebody else's. */
export function dropChange(state: ValidationState, dropped: Dropped): void {
  if (state.held.has(dropped.guid)) clearMark(state, dropped.guid)
  release(state, dropped.guid)
  state.dropped.push(dropped)
  endUnreadable(state)
}

/** Forgets what was dropped in the block, or only this text. */
export function dismissDropped(state: ValidationState, guid: string, text?: string): void {
  state.dropped = state.dropped.filter((one) => one.guid !== guid || (text !== undefined && one.was !== text))
}

function release({ held, groups }: ValidationState, guid: string): void {
  held.delete(guid)
  groups.delete(guid)
}

function endUnreadable(state: ValidationState): void {
  if (!state.held.size) Object.assign(state, { unreadable: false, isForbidden: false })
}

function byGuid(findings: Findings): Map<string, ValidationFinding[]> {
  const found = new Map<string, ValidationFinding[]>()
  for (const finding of findings) {
    const { guid } = finding
    if (guid) found.set(guid, [...(found.get(guid) ?? []), finding])
  }
  return found
}
