import type { BroadcastMessage } from '#core/cluster-socket'
import { Logger } from '#core/logger'
import { isObject, textOf } from '#libs/values'
import { shallowRef } from 'vue'
import type { Foundation } from '../foundation'
import { diffFields, isSameWork } from '../journal/fields'
import { readBlock } from '../model/read-block'
import type { ActionRecord } from '../model/records'
import type { HeldBlocks } from './held-blocks'
import type { ValidationState } from './validation-state'
import type { Writes } from './writes'

export type BroadcastsOptions = Pick<Foundation, 'blocks' | 'cluster' | 'state' | 'types' | 'username'> & {
  validation: ValidationState
  writes: Pick<Writes, 'bulkUpdateAction' | 'isOnItsWay' | 'noteCoreCopy' | 'takeDoubt' | 'writeOf'>
  held: Pick<HeldBlocks, 'drop'>
  /** Somebody else works on this blueprint. */
  changedElsewhere(name: string): void
}

/** A save of one's own comes back as a change of the cluster's. */
const OWN_SAVE_MS = 15_000
const NOTICE_EVERY_MS = 300_000
/** An agent writes under the name of its user, with this behind it. */
const AGENT = / - AI\b/

const log = new Logger('BlueprintView')

interface Change {
  method: unknown
  guid: string
  /** Null where the block is gone. */
  block: ActionRecord | null
  /** Of a definition that has changed. */
  type: string
  typeHash?: string
}

function readChange(message: unknown, blueprint: string | undefined): Change | null {
  if (!isObject(message) || !isObject(message.data) || !isObject(message.data._meta)) return null
  // The cluster names the user only in what a colleague's window says, and that is no change of a block.
  if ('user_guid' in message) return null
  const { method, data, component_type: type, component_update_hash: hash } = message
  const { guid } = message.data._meta
  // Every window of the cluster hears of every blueprint that it follows.
  if (typeof guid !== 'string' || !blueprint || data.blueprint_guid !== blueprint) return null
  const block = method === 'removed' ? null : readBlock(data)
  return { method, guid, block, type: textOf(type) || (block?.type ?? ''), typeHash: textOf(hash) || undefined }
}

/** What others, and the cluster itself, do to the blocks on this canvas. */
export function createBroadcasts(options: BroadcastsOptions) {
  const { blocks, cluster, state, types, username, validation, writes, held, changedElsewhere } = options
  const aiActivity = shallowRef<{ readonly user: string; readonly lastSeen: number } | null>(null)
  /** Late echoes still carry the name of a connection that is gone. */
  const ownIds = new Set<unknown>()
  let ownCommitUntil = 0
  let ownRestoreUntil = 0
  let lastChangeNoticeAt = -Infinity
  /** One after another: a change may wait for its block type, and the next may be of the same block. */
  let turn = Promise.resolve()

  function noteAuthor(user: string | undefined, isForeign: boolean): void {
    if (user && AGENT.test(user)) aiActivity.value = { user, lastSeen: Date.now() }
    if (!isForeign || Date.now() - lastChangeNoticeAt <= NOTICE_EVERY_MS) return
    lastChangeNoticeAt = Date.now()
    changedElsewhere(user || 'a teammate')
  }

  /** What was done here is on the canvas already, which may be ahead of it. */
  function isKnown({ method, guid, block }: Change): boolean {
    const shown = blocks.records.get(guid)
    if (!shown || !block || (method !== 'updated' && method !== 'created')) return false
    // The last edits of a canvas that this window has left meanwhile.
    if (writes.writeOf(guid) === undefined) return false
    // A write that was given up came after all, and later than the one that took its place.
    const isOther = !state.timelineMode && diffFields(shown, block).length > 0
    if (isOther && writes.takeDoubt(guid)) writes.bulkUpdateAction([guid])
    return true
  }

  /** Whether the canvas takes the change. */
  function gives({ guid, block }: Change, isOwn: boolean, isSystem: boolean): boolean {
    if (!writes.isOnItsWay(guid)) return !(isSystem && validation.held.has(guid) && Date.now() < ownCommitUntil)
    // What is on its way from here will be the cluster's newest.
    if (block && !isOwn) writes.noteCoreCopy(block)
    return false
  }

  /** Whether work of this operator goes with it. A colleague's edit builds on that, a restored snapshot doesn't. */
  function costsWork({ guid, block }: Change, isOwn: boolean, isSystem: boolean): boolean {
    if (validation.held.has(guid)) return !isOwn
    const shown = blocks.records.get(guid)
    if (!isSystem || shown?.modified_user !== username() || Date.now() < ownRestoreUntil) return false
    return block ? !isSameWork(shown, block) : !shown.is_removed
  }

  async function apply(messages: unknown[], sender: unknown): Promise<void> {
    const isOwn = sender === cluster.websocket_id || ownIds.has(sender)
    const isSystem = sender === 'system'
    const news = new Map<string, { block: ActionRecord | null; write: number | undefined }>()
    const kinds = new Map<string, string | undefined>()
    const lost: string[] = []
    for (const message of messages) {
      const change = readChange(message, state.blueprint?._meta.guid)
      if (!change) continue
      const { method, guid, block, type, typeHash } = change
      noteAuthor(block?.modified_user, !isOwn && !isSystem)
      if (method !== 'component-updated') {
        const isReadable = block || method === 'removed'
        if ((isOwn && isKnown(change)) || !isReadable || !gives(change, isOwn, isSystem)) continue
        if (costsWork(change, isOwn, isSystem)) lost.push(guid)
        news.set(guid, { block, write: writes.writeOf(guid) })
      }
      if (type && (typeHash || !kinds.has(type))) kinds.set(type, typeHash)
    }

    if (lost.length) void held.drop(lost)
    await Promise.all([...kinds].map(([type, hash]) => types.getType(type, hash)))
    // What has been changed here meanwhile is newer.
    const current = [...news].filter(([guid, { write }]) => !writes.isOnItsWay(guid) && writes.writeOf(guid) === write)
    blocks.put(current.flatMap(([, { block }]) => block ?? []))
    blocks.remove(current.flatMap(([guid, { block }]) => (block ? [] : guid)))
  }

  const take = (changes: unknown[], sender: unknown): Promise<void> =>
    (turn = turn.then(() => apply(changes, sender)).catch((error) => log.error('Could not take a change:', error)))

  return {
    aiActivity,
    broadcastUnsaved: ({ message, websocket_id }: BroadcastMessage) => take([message], websocket_id),
    broadcastUnsavedBulk: ({ message, websocket_id }: BroadcastMessage) =>
      take(Array.isArray(message) ? message : [], websocket_id),

    noteSocket(previous: unknown): void {
      if (previous) ownIds.add(previous)
    },

    /** The operator saves: what the cluster then says of held blocks is no news. */
    noteOwnCommit(): void {
      ownCommitUntil = Date.now() + OWN_SAVE_MS
    },

    /** The operator returns to a snapshot, and knows what that costs. */
    noteOwnRestore(): void {
      ownRestoreUntil = Date.now() + OWN_SAVE_MS
    },
  }
}
