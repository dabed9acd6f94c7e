import { isObject, textOf } from '#libs/values'
import type { Cluster } from '../../ground/cluster'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'

/** What lists tell of a block; a whole one is many times as large. */
const SHOWN = [
  'type',
  'name',
  'event',
  'is_public',
  'function.is_public',
  'storages',
  'in_pins',
  'blueprint_guid',
  'blueprint_title',
]

/** Blocks that have the value in what is saved, or in somebody's unsaved work. */
export const having = (field: string, values: readonly unknown[]) => ({
  bool: {
    minimum_should_match: 1,
    should: [field, `unsaved.${field}`].map((name) => ({ terms: { [`${name}.keyword`]: values } })),
  },
})

/** A block of any blueprint as its working copy. Which blueprint that is only the row itself tells. */
export function readFound(row: unknown): ActionRecord[] {
  const block = readBlock(row)
  if (!block || !isObject(row)) return []
  return [{ ...block, blueprint_guid: textOf(row.blueprint_guid), blueprint_title: row.blueprint_title }]
}

/** All blocks of the cluster that fit, the oldest first, as their working copies. `more` fields may be told of them. */
export async function findBlocks(
  cluster: Pick<Cluster, 'request'>,
  bool: object,
  more: readonly string[] = [],
): Promise<readonly ActionRecord[]> {
  const fields = [...SHOWN, ...more].flatMap((field) => [field, `unsaved.${field}`])
  // Without a limit the cluster sends the first few.
  const body = { limit: -1, request_cache: true, fields, sort: { '_meta.created.keyword': 'ASC' }, bool }
  const answer = await cluster.request('POST', 'blueprintactions/search', { body })
  // Only a list says that there is none.
  if (!Array.isArray(answer)) throw new Error('The cluster sent no list of blocks.')
  return answer.flatMap(readFound)
}
