import { SelectorUtils } from '#components/inputs/selector-utils'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { readFound } from '../callers/find-blocks'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { isRemovedFor } from '../../model/wire-rules'

export interface Wanted {
  readonly text: string
  readonly fields: readonly string[]
  /** Clauses that the blocks have to match. */
  readonly must: readonly object[]
  /** The guid of the block that is called now: it comes first. */
  readonly current?: string
}

const LIMIT = 50

const log = new Logger('Function - Selector')

/** Searches within names: for the cluster "reserve_stock" is a single word, in which it would not find "stock". */
const insideNames = (text: string) =>
  ['event.keyword', 'unsaved.event.keyword'].map((field) => ({
    wildcard: { [field]: { value: `*${text.trim().replace(/\s+/g, '*')}*`, case_insensitive: true } },
  }))

/** Finds functions or modals of any blueprint, as they are in their newest drafts. */
export async function findCalled(
  { blocks, cluster, username }: Pick<Foundation, 'blocks' | 'cluster' | 'username'>,
  { text, fields, must, current }: Wanted,
): Promise<readonly ActionRecord[]> {
  const { bool, limit } = SelectorUtils.returnSearchQuery({ value: text, fields, limit: LIMIT })
  const should = [...bool.should, ...(text ? insideNames(text) : [])]
  const body = { limit, bool: { ...bool, should, must } }
  const rows = await cluster.request('POST', 'blueprintactions/search', { body })
  const found = (Array.isArray(rows) ? rows : []).flatMap(readFound).filter((block) => !isRemovedFor(username(), block))
  if (!current) return found

  async function fetchCurrent(): Promise<ActionRecord | undefined> {
    try {
      const [block] = readFound(await cluster.request('GET', `blueprintactions/${encodeURIComponent(current!)}`))
      return block
    } catch (error) {
      log.error('unable to find the current one due to', messageOf(error))
      return undefined
    }
  }
  const isCurrent = ({ _meta: { guid } }: ActionRecord) => guid === current
  const chosen = found.find(isCurrent) ?? (text ? null : (blocks.records.get(current) ?? (await fetchCurrent())))
  return chosen ? [chosen, ...found.filter((block) => !isCurrent(block))] : found
}
