import { shouldRepairTruncation } from '#libs/blueprint-cache-policy'
import { isObject } from '#libs/values'
import type { Cluster } from '../../ground/cluster'

/** Blocks as the cluster sends them: saved, with the draft inside. */
export type Rows = Record<string, unknown>[]

const PATH = 'blueprintactions/search'
const PAGE_LIMIT = 5000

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
