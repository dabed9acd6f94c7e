import { recordsIn, type Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import type { Cluster } from '../../ground/cluster'

/** Number of saves that are shown. */
const SAVES = 100
/** Saves with a longer text than this are read one at a time: after a layout a save can name thousands of blocks. */
const LARGE = 50_000
const MOST = 9

/** Reads the saves of a block, newest first. Each call answers the next few, then null. After a failure, call again. */
export function savesOf(guid: string, cluster: Pick<Cluster, 'request'>): () => Promise<readonly Row[] | null> {
  const should = ['action_guids.keyword', 'noticeable_changes.action_guid.keyword'].map((field) => ({
    term: { [field]: { value: guid } },
  }))
  const search = { bool: { should, minimum_should_match: 1 }, sort: { '_meta.created': 'desc' } }
  /** Number of saves that were read. */
  let offset = 0
  /** Number of saves to ask for next. */
  let limit = 1
  /** Ids of the saves that were read. A new save moves the others on, so that one of them comes twice. */
  const seen = new Set<string>()
  /** The time of the newest save at the first call. Later saves are left out, since only some of them would come. */
  let newest: number | undefined

  function isNext({ _meta }: Row): boolean {
    const meta = isObject(_meta) ? _meta : {}
    const [id, created] = [textOf(meta.guid), Number(meta.created) || 0]
    if (seen.has(id) || created > (newest ??= created)) return false
    if (id) seen.add(id)
    return true
  }

  return async () => {
    if (limit === 0) return null
    const body = { ...search, offset, limit }
    limit = 1 // If this fails, the next try asks for one save: the answer may have been too large.
    const saves = recordsIn(await cluster.request('POST', 'blueprintchanges/search', { body }))
    offset += body.limit
    const isLarge = saves.some(({ revisions }) => JSON.stringify(revisions ?? '').length > LARGE)
    const wanted = isLarge ? 1 : Math.min(body.limit * 3, MOST)
    limit = saves.length < body.limit ? 0 : Math.min(wanted, SAVES - offset)
    return saves.filter(isNext)
  }
}
