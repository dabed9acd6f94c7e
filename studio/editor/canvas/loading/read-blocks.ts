import type { Writes } from '../../edits/drafts/writes'
import type { Foundation } from '../../ground/foundation'
import { typesOf } from '../../model/component-blocks'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { fetchActions, type Rows } from './fetch-actions'
import { reconcileCachedActions } from './reconcile'

type ReadOptions = Pick<Foundation, 'blocks' | 'cluster' | 'types' | 'isReadOnly'> &
  Pick<Writes, 'isPending'> & {
    /** Whether a block was removed since the cluster answered. */
    isGone?(guid: string): boolean
    /** The canvas as it was when the question left, where that had to wait until after this call. */
    canvasThen?(): Canvas | undefined
  }

interface Canvas {
  readonly shown: ReadonlyMap<string, ActionRecord>
  /** The blocks that were ahead of the cluster. */
  readonly pending: ReadonlySet<string>
}

export const lookAtCanvas = (
  { records }: Pick<Foundation['blocks'], 'records'>,
  isPending: Writes['isPending'],
): Canvas => ({
  shown: new Map(records),
  pending: new Set([...records.keys()].filter(isPending)),
})

/** Types that many edits need at once, whatever the blueprint holds. */
const DEFAULT_TYPES = [
  'object_field_getter_multiple',
  'object_update_fields',
  'object_new_fields',
  'state_text',
  'number_default',
  'float_default',
  'date_currentdate',
  'value_default',
  'array_values_default',
  'storage',
  'user_current',
  'user_host_url',
  'function_custom_execute',
]

/**
 * Brings the canvas in line with the cluster: at the start, and again whenever changes may have been missed. What has
 * been changed here since the question was asked is newer than the answer and stays.
 */
export async function getActions(
  guid: string,
  { blocks, cluster, types, isReadOnly, isPending, isGone = () => false, canvasThen }: ReadOptions,
  asked: Promise<Rows> = fetchActions(cluster, guid, isReadOnly.value),
): Promise<Rows> {
  const canvasNow = lookAtCanvas(blocks, isPending)
  const rows = await asked
  const { shown, pending } = canvasThen?.() ?? canvasNow
  const plain = new Set([...DEFAULT_TYPES, ...rows.map(({ type }) => String(type))])
  const described = types.loadTypesFromCache(plain)
  // The blocks are read in a later task, so that the question for their types leaves first.
  await nextTask()
  const fresh = rows.flatMap((row) => readBlock(row) ?? [])
  await described
  const further = fresh.flatMap(typesOf).filter((type) => !plain.has(type))
  if (further.length) await types.loadTypesFromCache(further)
  const isOurs = (guid: string) => pending.has(guid) || isPending(guid) || blocks.records.get(guid) !== shown.get(guid)
  const standing = fresh.filter(({ _meta }) => !isGone(_meta.guid))
  const { apply, removeGuids } = reconcileCachedActions(blocks.records, standing, isOurs)
  blocks.put(apply)
  blocks.remove(removeGuids)
  return rows
}

/** Ends in the next task of the page, by when the browser has sent the requests that were made. */
function nextTask(): Promise<void> {
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.addEventListener('message', () => resolve(port1.close()), { once: true })
    port1.start()
    port2.postMessage(null)
  })
}
