import { isNoAnswer } from '#core/cluster-rest'
import type { Foundation } from '../foundation'
import type { Journal, Step } from '../journal/journal'
import { readBlock } from '../model/read-block'
import { CENTER_POINT, type ActionRecord } from '../model/records'
import { createAskedBlocks, type AskedBlock, type AskedBlocksOptions } from './asked-blocks'
import { notifyRefusal } from './refusal-notice'
import { cleanForWrite } from './writes'

/** A block that the cluster doesn't know yet. The `_meta` of the one it was copied from counts for nothing. */
export type UnstoredAction = Partial<ActionRecord> & Pick<ActionRecord, 'type'>

export type StoreActionOptions = Pick<
  Foundation,
  'blocks' | 'canEdit' | 'cluster' | 'components' | 'notify' | 'state' | 'types'
> &
  AskedBlocksOptions & {
    journal: Pick<Journal, 'record'>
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
  const { blocks, canEdit, cluster, components, journal, notify, state, types } = options
  const { isAtHome, isConnected, isOpen, updateActions } = options
  const askedBlocks = createAskedBlocks(options)

  function ask(asked: AskedBlock): Promise<unknown> {
    return cluster.request('POST', 'blueprintactions', { body: asked.body }).catch((error) => {
      if (isNoAnswer(error)) asked.unanswered++
      throw error
    })
  }

  /** A request without an answer may have made the block: before it is asked for again, it is looked for. */
  async function create(asked: AskedBlock): Promise<ActionRecord | null | undefined> {
    const search = { term: { blueprint_guid: asked.body.blueprint_guid }, scroll: 1 }
    for (;;) {
      try {
        if (asked.unanswered) {
          const rows = await cluster.request('POST', 'blueprintactions/search', { body: search })
          const found = Array.isArray(rows) && askedBlocks.findIn(asked, rows)
          if (found) return found
        }
        return readBlock(await ask(asked))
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
    const asked = askedBlocks.begin(body)
    try {
      const answered = await create(asked)
      if (!answered) throw new Error('The cluster sent no block')
      const stored = askedBlocks.take(asked, answered)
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
      askedBlocks.end(asked)
    }
  }

  return { storeAction, isAdding: askedBlocks.isAsking, dispose: askedBlocks.dispose }
}
