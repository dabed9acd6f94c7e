import { isNoAnswer } from '#core/cluster-rest'
import type { Foundation } from '../foundation'
import type { Journal, Step } from '../journal/journal'
import { readBlock } from '../model/read-block'
import { CENTER_POINT, type ActionRecord } from '../model/records'
import type { Edits } from './edits'
import { notifyRefusal } from './refusal-notice'
import { cleanForWrite } from './writes'

/** A block that the cluster doesn't know yet. The `_meta` of the one it was copied from counts for nothing. */
export type UnstoredAction = Partial<ActionRecord> & Pick<ActionRecord, 'type'>

export type StoreActionOptions = Pick<
  Foundation,
  'blocks' | 'canEdit' | 'cluster' | 'components' | 'notify' | 'state' | 'types' | 'username'
> & {
  journal: Pick<Journal, 'record'>
  updateActions: Edits['updateActions']
  isAtHome(): boolean
  isConnected(): boolean
  /** The page is still there. */
  isOpen(): boolean
}

const AGAIN_MS = 500

/** Settings that a block of such a type is born with. */
function ownSettings({ type, group, searchvalue }: UnstoredAction): Partial<ActionRecord> {
  if (type === 'uicomponent_rowrender_return') return { sub_type: 'component_table_row' }
  if (/^uicomponent_modal(?:_default)?$/.test(type)) return { sub_type: type }
  return group === 'custom' && searchvalue ? { default_value: searchvalue } : {}
}

/** Creates a block as a draft. The canvas shows it as the cluster answered, not as it was sent. */
export function createStoreAction(options: StoreActionOptions) {
  const { blocks, canEdit, cluster, components, journal, notify, state, types, username } = options
  const { isAtHome, isConnected, isOpen, updateActions } = options
  /** The cluster hasn't answered yet. */
  let adding = 0

  /** Of the blocks that the cluster has and the canvas didn't have: the one that was asked for, if it was made. */
  async function findStored(body: Partial<ActionRecord>, known: ReadonlySet<string>): Promise<unknown> {
    const search = { term: { blueprint_guid: body.blueprint_guid }, scroll: 1 }
    const rows = await cluster.request('POST', 'blueprintactions/search', { body: search })
    return (Array.isArray(rows) ? rows : []).find((row) => {
      const block = readBlock(row)
      if (!block?.is_created || block.modified_user !== username() || known.has(block._meta.guid)) return false
      return block.type === body.type && String(block.position) === String(body.position)
    })
  }

  /** A request without an answer may have made the block: before it is asked for again, it is looked for. */
  async function create(body: Partial<ActionRecord>): Promise<unknown> {
    const known = new Set(blocks.records.keys())
    for (let isAgain = false; ; isAgain = true) {
      try {
        const found = isAgain && (await findStored(body, known))
        return found || (await cluster.request('POST', 'blueprintactions', { body }))
      } catch (error) {
        if (!isNoAnswer(error) || !isOpen()) throw error
      }
      do await new Promise((resolve) => setTimeout(resolve, AGAIN_MS))
      while (!isAtHome() && isOpen())
    }
  }

  /** Nothing for who may not edit or has no connection. Rejects when the cluster refuses, after telling the operator. */
  async function storeAction(
    block: UnstoredAction,
    step: Step = { description: 'Created action' },
  ): Promise<ActionRecord | undefined> {
    const { blueprint } = state
    if (!canEdit() || !blueprint) return undefined
    if (!isConnected()) {
      notify({ text: 'Blocks can only be added with a connection to the cluster.', tone: 'yellow' })
      return undefined
    }
    await types.loadTypesFromCache([block.type]).catch(() => {})
    const { _meta: _, searchvalue: _searched, ...settings } = block
    const fields = await components.selectComponent(settings)
    if (!fields) {
      notify({ text: 'The block could not be added: its component could not be read.', tone: 'red' })
      throw new Error('Could not find component')
    }
    const body = cleanForWrite({
      ...fields,
      ...ownSettings(block),
      position: block.position ?? [CENTER_POINT, CENTER_POINT],
      blueprint_guid: blueprint._meta.guid,
      active: blueprint.active === true,
      unsaved: { is_created: true },
    })
    adding++
    try {
      const stored = readBlock(await create(body))
      if (!stored) throw new Error('The cluster sent no block')
      // Its broadcast may have come first, and the operator may have gone on from there.
      const { guid } = stored._meta
      if (!blocks.records.has(guid)) blocks.put([stored])
      // Its markup may name it, and it had no name until now.
      const shown = blocks.records.get(guid)!
      const built = components.rebuilt(shown)
      if (built !== shown) updateActions([built], { skipUndo: true })
      // To undo it is to remove the block.
      journal.record({ kind: 'create', changes: [{ before: { ...stored, is_removed: true }, after: stored }], step })
      return blocks.records.get(guid)
    } catch (error) {
      notifyRefusal(notify, error, 'The block could not be added')
      throw error
    } finally {
      adding--
    }
  }

  return { storeAction, isAdding: (): boolean => adding > 0 }
}
