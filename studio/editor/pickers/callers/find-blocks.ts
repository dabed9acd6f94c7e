import { isObject, textOf } from '#libs/values'
import type { Cluster } from '../../ground/cluster'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'

/** The fields that lists show of a block. A whole block is many times as large. */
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

/** A search for blocks that have one of the values in a field, saved or in a draft. */
export const having = (field: string, values: readonly unknown[]) => ({
  bool: {
    minimum_should_match: 1,
    should: [field, `unsaved.${field}`].map((name) => ({ terms: { [`${name}.keyword`]: values } })),
  },
})

/** Reads a found block as its working copy, with its blueprint, which only the row itself names. */
export function readFound(row: unknown): ActionRecord[] {
  const block = readBlock(row)
  if (!block || !isObject(row)) return []
  return [{ ...block, blueprint_guid: textOf(row.blueprint_guid), blueprint_title: row.blueprint_title }]
}

/** Finds all blocks of the cluster that fit, the oldest first, as working copies. `more` names further fields. */
export async function findBlocks(
  cluster: Pick<Cluster, 'request'>,
  bool: object,
  more: readonly string[] = [],
): Promise<readonly ActionRecord[]> {
  const fields = [...SHOWN, ...more].flatMap((field) => [field, `unsaved.${field}`])
  // Without a limit the cluster sends the first few.
  const body = { limit: -1, request_cache: true, fields, sort: { '_meta.created.keyword': 'ASC' }, bool }
  const answer = await cluster.request('POST', 'blueprintactions/search', { body })
  // An answer that is no list would look like "none found".
  if (!Array.isArray(answer)) throw new Error('The cluster sent no list of blocks.')
  return answer.flatMap(readFound)
}
