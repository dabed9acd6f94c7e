import { AGENT_SUFFIX } from '#libs/agent-drafts'
import { fieldsOf, isObject, recordsIn } from '#libs/values'
import { sha256 } from '../../lib/sha256'
import { stable } from '../approvals/ledger'

// What is staged on a blueprint, worked out from two answers of the cluster: the rows of all blocks, and the list of
// staged ones. Whatever can't be read in full is null, and then nothing is approved, adopted or sent.

type Row = Record<string, unknown>
const textOrNull = (value: unknown): string | null => (typeof value === 'string' && value ? value : null)
const metaOf = ({ _meta }: Row): Row => fieldsOf(_meta)

/** What a draft holds of a block; null: nothing. */
function stagedOn(block: Row): Row | null {
  if (isObject(block.unsaved)) return block.unsaved
  return isObject(block._effective) && block._effective.staged === true ? block : null
}

/** The draft value for value, as one sorted text for each block. */
export function draftFingerprint(actions: unknown, staged: unknown): string[] | null {
  if (!Array.isArray(actions) || !Array.isArray(staged)) return null
  const prints = new Map<string, string>()
  for (const block of recordsIn(actions)) {
    const [guid, content] = [textOrNull(metaOf(block).guid), stagedOn(block)]
    if (guid && content) prints.set(guid, `${guid}:${sha256(stable(content))}`)
  }
  const isWhole = staged.every((row) => isObject(row) && typeof row.guid === 'string' && prints.has(row.guid))
  return isWhole ? [...prints.values()].toSorted() : null
}

/** How the cluster signs what an assistant stages for this user. */
export const ownAgentTag = (username: unknown): string | null =>
  typeof username === 'string' && username ? username + AGENT_SUFFIX : null

/**
 * The staged rows that a publish from this conversation covers: its own, or else an earlier draft of the operator's own
 * assistant. The whole signature counts, or a colleague's assistant would pass for it.
 */
export function coveredRows(staged: unknown, ownTag: string | null = null) {
  const all = recordsIn(staged)
  const mine = all.filter((row) => row.mine === true)
  const earlier = ownTag ? all.filter((row) => row.modified_user === ownTag && textOrNull(row.guid)) : []
  const rows = mine.length ? mine : earlier
  // What somebody made and removed again is no change, though the cluster keeps it until the next save.
  const others = all.filter((row) => !rows.includes(row) && !(row.is_created === true && row.is_removed === true))
  return { rows, adopted: !mine.length && earlier.length > 0, others: others.length }
}

/** The blocks of an earlier draft that this conversation may finish. */
export function adoptableGuids(staged: unknown, ownTag: string | null): string[] | null {
  const { rows, adopted } = coveredRows(staged, ownTag)
  return adopted ? rows.map(({ guid }) => guid as string).toSorted() : null
}

export interface PublishCounts {
  readable: true
  created: number
  removed: number
  updated: number
  /** Staged by others, and left as it is. */
  byOthers: number
  /** The draft is from an earlier conversation. */
  earlier: boolean
}

export function publishCounts(staged: unknown, ownTag: string | null = null): PublishCounts {
  const { rows, adopted, others } = coveredRows(staged, ownTag)
  const count = (isCounted: (row: Row) => boolean) => rows.filter(isCounted).length
  return {
    readable: true,
    created: count((row) => row.is_created === true),
    removed: count((row) => row.is_removed === true),
    updated: count((row) => row.is_created !== true && row.is_removed !== true),
    byOthers: others,
    earlier: adopted,
  }
}

/** What can't be read has no counts, and may hold anything. */
export const holdsNothing = ({ created, updated, removed }: Partial<PublishCounts>): boolean =>
  created === 0 && updated === 0 && removed === 0

export type Revisions = Record<string, string>

/** What each block holds, whatever the cluster says of its age: a published one gets a new revision when it is staged. */
export const contentsOf = (blocks: readonly unknown[]): Revisions =>
  Object.fromEntries(
    recordsIn(blocks).map((block) => [
      String(metaOf(block).guid),
      sha256(stable({ ...block, _meta: null, _effective: null, unsaved: null })),
    ]),
  )

/** The revision of each block, or of `only` these. With one missing the cluster would check half of what was read. */
export function revisionsOf(actions: unknown, only: readonly string[] | null = null): Revisions | null {
  if (!Array.isArray(actions)) return null
  const revisions = new Map<string, string>()
  for (const block of recordsIn(actions)) {
    const { guid, update_hash: hash } = metaOf(block)
    if (!textOrNull(guid) || (only && !only.includes(guid as string))) continue
    if (!textOrNull(hash)) return null
    revisions.set(guid as string, hash as string)
  }
  return only?.some((guid) => !revisions.has(guid)) ? null : Object.fromEntries(revisions)
}

export const stagedGuids = (actions: unknown): string[] =>
  recordsIn(actions).flatMap((block) => (stagedOn(block) && textOrNull(metaOf(block).guid)) || [])
