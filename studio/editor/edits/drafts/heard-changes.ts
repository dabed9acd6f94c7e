import { isObject, textOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { diffFields } from '../journal/fields'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { AskedBlocks } from './asked-blocks'
import type { Authors } from './authors'
import type { Source } from './glossary'
import type { LateWrites } from './late-writes'
import type { Writes } from './writes'

/** What the cluster tells all windows on a blueprint when somebody has changed a block. */
export interface HeardChange {
  /** `undo` is a reset; `component-updated` changes a component, and no block. */
  readonly method: unknown
  readonly guid: string
  /** Null where the block is gone. */
  readonly block: ActionRecord | null
  /** The block type that it needs, or the component that has changed. */
  readonly type: string
  readonly typeHash?: string
}

/** What is done with a change that was heard. */
export type HeardCase =
  /** The component is read again. */
  | 'component'
  /** Nothing: the canvas shows it already, or something newer, or it can't be read. */
  | 'nothing'
  /** The canvas is newer, and is written over it. */
  | 'outdated'
  /** The same, where it is a write from here that had been given up. */
  | 'late write'
  /**
   * An earlier page wrote it, and an edit is pending here. Which of them the cluster carried out last isn't known, so
   * it is remembered like a write that was given up.
   */
  | 'in doubt'
  /** A new block of a paste waits until all of them are there. */
  | 'early'
  /** The edit that is pending here takes it in. */
  | 'joined'
  /** It comes to the canvas. */
  | 'shown'

export function readChange(message: unknown, blueprint: string | undefined): HeardChange | null {
  if (!isObject(message) || !isObject(message.data) || !isObject(message.data._meta)) return null
  // The cluster names a user only in what another window says, and that is no change of a block.
  if ('user_guid' in message) return null
  const { method, data, component_type: type, component_update_hash: hash } = message
  const { guid } = message.data._meta
  // A window also hears of the other blueprints that it follows.
  if (typeof guid !== 'string' || !blueprint || data.blueprint_guid !== blueprint) return null
  const block = method === 'removed' ? null : readBlock(data)
  return { method, guid, block, type: textOf(type) || (block?.type ?? ''), typeHash: textOf(hash) || undefined }
}

export interface HeardCasesOptions extends Pick<Foundation, 'blocks' | 'isReadOnly'> {
  askedBlocks: Pick<AskedBlocks, 'isAskingMany'>
  authors: Pick<Authors, 'hasRemoved'>
  late: Pick<LateWrites, 'copiesOf' | 'hasSent'>
  writes: Pick<Writes, 'isPending' | 'isSinceReset' | 'stateOf' | 'writeOf'>
  /** Whether the block was written after the operator had gone back to a snapshot. */
  isSinceRestore(guid: string): boolean
}

/** Makes the function that says which case a change is. It changes nothing itself. */
export function createHeardCases(options: HeardCasesOptions) {
  const { askedBlocks, authors, blocks, isReadOnly, late, writes, isSinceRestore } = options
  /** The case of a change that was made here, or on an earlier page. Null where it is like anybody else's. */
  function caseOfOwn({ method, guid, block }: HeardChange, source: Source): HeardCase | null {
    const shown = blocks.records.get(guid)
    // The block was edited after the reset had been asked for. What this page has written is newer than an earlier page.
    const isReset = method === 'undo' || method === 'removed'
    const isLate = source === 'earlier page' && writes.writeOf(guid) !== undefined
    if (shown && isReset && (isLate || writes.isSinceReset(guid))) return 'outdated'
    // The write was given up before the block was removed, and the removal saved.
    if (!shown && block && authors.hasRemoved(guid) && late.hasSent(block)) return 'late write'
    if (!shown || !block || (method !== 'updated' && method !== 'created')) return null
    if (source === 'earlier page' && writes.isPending(guid)) return 'in doubt'
    // This window wrote it from a canvas that was open before this one.
    if (source === 'here' && writes.writeOf(guid) === undefined) return null
    if (!diffFields(shown, block).length) return 'nothing'
    if (source === 'earlier page') return 'outdated'
    // The cluster may have altered what was written. It only counts as late while a write that was given up may come.
    const mayBeLate = !isReadOnly.value && !writes.isPending(guid) && late.copiesOf(guid).length > 0
    return mayBeLate ? 'late write' : 'nothing'
  }

  return function caseOf(change: HeardChange, source: Source): HeardCase {
    const { method, guid, block } = change
    if (method === 'component-updated') return 'component'
    const isOwn = source === 'here' || source === 'earlier page'
    const own = isOwn ? caseOfOwn(change, source) : null
    if (own) return own
    if (!block && method !== 'removed') return 'nothing'
    if (isOwn && method === 'created' && !blocks.records.has(guid) && askedBlocks.isAskingMany()) return 'early'
    const pending = writes.stateOf(guid)
    // A refused edit gives way where its block is gone, to a reset from here, and to a snapshot that was asked for
    // here.
    const isRestored = source === 'own restore' && !isSinceRestore(guid)
    const givesWay = pending === 'held' && (!block || isOwn || isRestored)
    if (!pending || givesWay) return 'shown'
    // An edit brings back what somebody else has removed, and an undo what the operator has.
    if (!block) return blocks.records.get(guid)?.is_removed ? 'nothing' : 'outdated'
    return !isOwn || method === 'undo' ? 'joined' : 'nothing'
  }
}
