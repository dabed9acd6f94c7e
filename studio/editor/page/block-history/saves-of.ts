import { recordsIn, type Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import type { Cluster } from '../../ground/cluster'

/** So many saves are shown. */
const SAVES = 100
/** A save of a tidied blueprint names thousands of blocks, and its text is this long: then one is read at a time. */
const LARGE = 50_000
const MOST = 9

/**
 * Reads the saves of a block, the newest first. Each call answers the next few, and null after the last. One that failed
 * can be made again.
 */
export function savesOf(guid: string, cluster: Pick<Cluster, 'request'>): () => Promise<readonly Row[] | null> {
  const should = ['action_guids.keyword', 'noticeable_changes.action_guid.keyword'].map((field) => ({
    term: { [field]: { value: guid } },
  }))
  const search = { bool: { should, minimum_should_match: 1 }, sort: { '_meta.created': 'desc' } }
  /** So many were read. */
  let offset = 0
  /** So many are asked for next. */
  let limit = 1
  /** A save made meanwhile moves the others on: one of them then comes twice. */
  const seen = new Set<string>()
  /** When the newest was made. Of those made since, only some would come. */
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
    limit = 1 // After a failure, which may be one of size.
    const saves = recordsIn(await cluster.request('POST', 'blueprintchanges/search', { body }))
    offset += body.limit
    const isLarge = saves.some(({ revisions }) => JSON.stringify(revisions ?? '').length > LARGE)
    const wanted = isLarge ? 1 : Math.min(body.limit * 3, MOST)
    limit = saves.length < body.limit ? 0 : Math.min(wanted, SAVES - offset)
    return saves.filter(isNext)
  }
}
