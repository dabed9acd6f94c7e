import { shouldRepairTruncation } from '#libs/blueprint-cache-policy'
import { isObject } from '#libs/values'
import type { Cluster } from '../cluster'
import type { Writes } from '../drafts/writes'
import type { Foundation } from '../foundation'
import { typesOf } from '../model/component-blocks'
import { readBlock } from '../model/read-block'
import { reconcileCachedActions } from './reconcile'

/** Blocks as the cluster sends them: saved, with the draft inside. */
export type Rows = Record<string, unknown>[]

type ReadOptions = Pick<Foundation, 'blocks' | 'cluster' | 'types' | 'isReadOnly'> & Pick<Writes, 'isPending'>

const PATH = 'blueprintactions/search'
const PAGE_LIMIT = 5000
/** Types that many edits need at once, whatever the blueprint holds. */
const DEFAULT_TYPES = [
  ...['object_field_getter_multiple', 'object_update_fields', 'object_new_fields', 'state_text', 'number_default'],
  ...['float_default', 'date_currentdate', 'value_default', 'array_values_default', 'storage', 'user_current'],
  ...['user_host_url', 'function_custom_execute'],
]

/** All blocks of a blueprint. Half of them would look like the whole, so then it fails. */
export async function fetchActions(
  { request }: Pick<Cluster, 'request'>,
  guid: string,
  production: boolean,
): Promise<Rows> {
  const body = { include_removed: true, term: { blueprint_guid: guid } }
  const query = { production }
  const first = await request('POST', PATH, { query, body: { ...body, limit: PAGE_LIMIT, include_hits: true } })
  let rows = isObject(first) ? first.results : first
  if (Array.isArray(rows) && isCutOff(rows.length, first))
    rows = await request('POST', PATH, { query, body: { ...body, scroll: 1, sort: { 'event.keyword': 'ASC' } } })
  if (!Array.isArray(rows)) throw new Error('The cluster sent no blocks')
  // What is left of removed blocks has no type.
  return rows.filter(isObject).filter(({ type }) => type)
}

/** A cluster that counts them says it; of another's answer only a full page tells. */
const isCutOff = (rawCount: number, answer: unknown): boolean =>
  isObject(answer) && typeof answer.hits === 'number'
    ? answer.hits > rawCount
    : shouldRepairTruncation({ rawCount, pageLimit: PAGE_LIMIT })

/**
 * Brings the canvas in line with the cluster: at the start, and again whenever changes may have been missed. What has
 * been changed here since the question was asked is newer than the answer and stays.
 */
export async function getActions(
  guid: string,
  { blocks, cluster, types, isReadOnly, isPending }: ReadOptions,
  asked: Promise<Rows> = fetchActions(cluster, guid, isReadOnly.value),
): Promise<Rows> {
  const before = new Map(blocks.records)
  const waiting = new Set([...before.keys()].filter(isPending))
  const rows = await asked
  const fresh = rows.flatMap((row) => readBlock(row) ?? [])
  await types.loadTypesFromCache([...DEFAULT_TYPES, ...fresh.flatMap(typesOf)])
  const isOurs = (guid: string) => waiting.has(guid) || isPending(guid) || blocks.records.get(guid) !== before.get(guid)
  const { apply, removeGuids } = reconcileCachedActions(blocks.records, fresh, isOurs)
  blocks.put(apply)
  blocks.remove(removeGuids)
  return rows
}
