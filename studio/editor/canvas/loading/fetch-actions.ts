import { shouldRepairTruncation } from '#libs/blueprint-cache-policy'
import { isObject } from '#libs/values'
import type { Cluster } from '../../ground/cluster'

/** Blocks as the cluster sends them: the saved block, with its draft inside. */
export type Rows = Record<string, unknown>[]

const PATH = 'blueprintactions/search'
const PAGE_LIMIT = 5000

/** Reads all blocks of a blueprint. Fails if the answer was cut off, since half of them would look like the whole. */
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
  // Rows without a type are remains of removed blocks.
  return rows.filter(isObject).filter(({ type }) => type)
}

/** Whether the answer lacks some blocks. Newer clusters count all hits; with older ones only a full page tells. */
const isCutOff = (rawCount: number, answer: unknown): boolean =>
  isObject(answer) && typeof answer.hits === 'number'
    ? answer.hits > rawCount
    : shouldRepairTruncation({ rawCount, pageLimit: PAGE_LIMIT })
