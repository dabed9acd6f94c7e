import { isNoAnswer } from '#core/cluster/cluster-rest'
import { messageOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { cleanForWrite, readBlock } from '../../model/read-block'
import { CENTER_POINT, type ActionRecord } from '../../model/records'
import type { AskedBlock, AskedBlocks, Batch } from './asked-blocks'

/** A block that is still to be made. Where it is a copy, the `_meta` of its original is ignored. */
export type UnstoredAction = Partial<ActionRecord> & Pick<ActionRecord, 'type'>

export type MakeBlockOptions = Pick<Foundation, 'cluster' | 'components' | 'shapes' | 'state'> & {
  askedBlocks: AskedBlocks
  isAtHome(): boolean
  /** The page is still there. */
  isOpen(): boolean
}

export const UNKNOWN_COMPONENT = 'Could not find component'

const AGAIN_MS = 500
/** So often a block is asked for again when the cluster itself has failed. */
const RETRIES = 2

/** The cluster itself has failed, and may have made the block all the same. */
const isItsFault = (error: unknown): boolean => messageOf(error) === 'INTERNAL_ERROR'

/** Settings that a new block has because of its type. */
function ownSettings({ type, group, searchvalue }: UnstoredAction): Partial<ActionRecord> {
  if (type === 'uicomponent_rowrender_return') return { sub_type: 'component_table_row' }
  if (/^uicomponent_modal(?:_default)?$/.test(type)) return { sub_type: type }
  return group === 'custom' && searchvalue ? { default_value: searchvalue } : {}
}

/** Has the cluster make a block. It makes one only, however often it has to be asked. */
export function createMakeBlock(options: MakeBlockOptions) {
  const { cluster, components, shapes, state, askedBlocks, isAtHome, isOpen } = options
  /** One search for all blocks that are looked for at the same moment, as after a lost connection. */
  let looking: Promise<ActionRecord[]> | undefined

  async function look(blueprint_guid: unknown): Promise<ActionRecord[]> {
    const body = { term: { blueprint_guid }, scroll: 1 }
    const rows = await cluster.request('POST', 'blueprintactions/search', { body })
    return (Array.isArray(rows) ? rows : []).flatMap((row) => readBlock(row) ?? [])
  }

  function ask(asked: AskedBlock): Promise<unknown> {
    return cluster.request('POST', 'blueprintactions', { body: asked.body }).catch((error) => {
      if (isNoAnswer(error) || isItsFault(error)) asked.unanswered++
      throw error
    })
  }

  /** A request without an answer may have made the block: before it is asked for again, it is looked for. */
  async function create(asked: AskedBlock, batch: Batch): Promise<ActionRecord | null> {
    for (let faults = 0; ;) {
      try {
        if (asked.unanswered) {
          looking ??= look(asked.body.blueprint_guid).finally(() => (looking = undefined))
          const found = askedBlocks.findIn(asked, await looking)
          if (found || batch.isUndone) return found ?? null
        }
        return readBlock(await ask(asked))
      } catch (error) {
        const isPassing = isNoAnswer(error) || (isItsFault(error) && faults++ < RETRIES)
        if (!isPassing || !isOpen()) throw error
      }
      do await new Promise((resolve) => setTimeout(resolve, AGAIN_MS))
      while (!isAtHome() && isOpen())
    }
  }

  return async function makeBlock(block: UnstoredAction, batch: Batch): Promise<ActionRecord> {
    const { _meta: _, searchvalue: _searched, ...settings } = block
    const blueprint = state.blueprint!
    const fields = await components.selectComponent(settings)
    if (!fields) throw new Error(UNKNOWN_COMPONENT)
    const made = {
      ...fields,
      ...ownSettings(block),
      position: block.position ?? [CENTER_POINT, CENTER_POINT],
      blueprint_guid: blueprint._meta.guid,
      active: blueprint.active === true,
      unsaved: { is_created: true },
    } satisfies UnstoredAction
    const size = shapes.drawnSize({ _meta: { guid: '' }, in_pins: [], out_pins: [], ...made })
    const body = cleanForWrite({ ...made, ...size })
    const asked = askedBlocks.ask(batch, body)
    const answered = await create(asked, batch)
    if (!answered) throw new Error('The cluster sent no block')
    return askedBlocks.take(asked, answered)
  }
}
