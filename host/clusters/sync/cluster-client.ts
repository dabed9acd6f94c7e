import { clusterOriginFor } from '#libs/cluster-origin'
import type { SyncError } from '#libs/records'
import { causeOf, isObject, jsonIn, messageOf } from '#libs/values'
import { readText, TooLongError } from '#libs/read-text'
import type { Logger } from '../../lib/types'

/** The most blueprints that are synced. The list has no further pages, so a larger cluster's others are left out. */
const LIST_LIMIT = 10_000
/** An answer with this many blocks may have been cut. */
export const ACTIONS_LIMIT = 5000
const TIMEOUT_MS = 60_000
/** Room for 5,000 blocks, each ten times as heavy as they usually are. All windows wait while an answer is read. */
export const MOST_BYTES = 64 * 2 ** 20

/** A blueprint as the cluster lists it. */
export interface BlueprintListing {
  guid: string
  title?: string
  /** When the document was last saved, in seconds. */
  updated?: number
  /** Who made the latest change, by the name that they sign in with. */
  createdByName?: string
}

/** A block as far as the sync reads it: one that was removed has no type any more. */
export interface BlockRow extends Record<string, unknown> {
  type?: unknown
  blueprint_guid?: unknown
  _meta?: { updated?: unknown } | null
}

/** The failure of any request to the cluster. */
export class SyncFailure extends Error implements SyncError {
  /** `status`: the cluster's refusal; 0: nothing came from it. */
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

/** An answer that is too long. It would be as long the next time. */
export class TooMuch extends SyncFailure {
  constructor() {
    super(200, `the answer has more than ${MOST_BYTES / 2 ** 20} MB`)
  }
}

export type SyncClient = ReturnType<typeof createClusterClient>

/** The requests of the background sync. The session's token goes to that cluster alone, and into no message. */
export function createClusterClient({
  host,
  token,
  fetch,
  log,
}: {
  host: string
  token: string
  fetch: typeof globalThis.fetch
  log: Pick<Logger, 'warn'>
}) {
  const origin = clusterOriginFor(host)
  const withoutToken = (text: string): string => (token ? text.replaceAll(token, '…') : text)

  const post = (path: string, body: object, expected?: readonly number[]): Promise<unknown> =>
    request({ method: 'POST', body: JSON.stringify(body) }, path, expected)

  async function request(what: RequestInit, path: string, expected: readonly number[] = []): Promise<unknown> {
    let answer: Response
    let text: string
    try {
      answer = await fetch(`${origin}/api/v1/${path}`, {
        ...what,
        headers: { 'content-type': 'application/json', 'x-authtoken': token },
        // Whoever a redirect names would get the token as well.
        redirect: 'manual',
        signal: AbortSignal.timeout(TIMEOUT_MS),
      })
      text = await readText(answer, MOST_BYTES)
    } catch (error) {
      if (error instanceof TooLongError) throw new TooMuch()
      const message = withoutToken(messageOf(causeOf(error))) || 'network error'
      log.warn('cluster unreachable:', host, message)
      throw new SyncFailure(0, message)
    }
    const data = jsonIn(text, null)
    if (answer.ok) return data
    if (!expected.includes(answer.status)) log.warn('cluster rejected request:', host, `/api/v1/${path}`, answer.status)
    throw new SyncFailure(answer.status, withoutToken(refusalIn(data) || `request failed with status ${answer.status}`))
  }

  /** Answers the hits. Fails without a list: taken for "nothing there", that would empty the copies on the disk. */
  async function search(path: string, body: object): Promise<Record<string, unknown>[]> {
    // Without `include_hits` the cluster cuts its answer at a small number of its own.
    const data = await post(path, { include_hits: true, ...body })
    const hits = isObject(data) ? (data.results ?? data.hits) : null
    if (Array.isArray(hits)) return hits.filter(isObject)
    log.warn('cluster answered without a list:', host, `/api/v1/${path}`)
    throw new SyncFailure(200, withoutToken(refusalIn(data) || 'the cluster answered without a list'))
  }

  const searchBlocks = (which: object): Promise<BlockRow[]> =>
    search('blueprintactions/search', { limit: ACTIONS_LIMIT, include_removed: true, ...which }) as Promise<BlockRow[]>

  return {
    async listBlueprints(): Promise<BlueprintListing[]> {
      const hits = await search('blueprints/search', { limit: LIST_LIMIT })
      return hits.map(toListing).filter(({ guid }) => typeof guid === 'string')
    },
    actionsFor: (guid: string) => searchBlocks({ term: { blueprint_guid: guid } }),
    /** The changed blocks of every blueprint, the newest first. */
    actionsUpdatedSince: (seconds: number) =>
      searchBlocks({
        bool: { must: [{ range: { '_meta.updated': { gte: seconds } } }] },
        sort: { '_meta.updated': 'DESC' },
      }),
    /** The guid of the user who is signed in. It tells users of one name on different clusters apart. */
    async userGuid(): Promise<string | null> {
      const user = (await request({ method: 'GET' }, 'users/me')) as { _meta?: { guid?: unknown } } | null
      const guid = user?._meta?.guid
      return typeof guid === 'string' ? guid : null
    },
    /** Clusters without a manifest answer 404 or 405. */
    manifest: () => post('blueprints/manifest', {}, [404, 405]),
  }
}

function refusalIn(data: unknown): string {
  const error = isObject(data) ? data.error : null
  const message = isObject(error) ? error.message : error
  return typeof message === 'string' ? message : ''
}

interface Hit {
  title?: string
  _meta?: { guid: string; updated?: number }
  created_by?: Author
  last_modified?: { created_by?: Author }
}
interface Author {
  user?: { username?: string; name?: string }
}

function toListing(hit: Hit): BlueprintListing {
  const author = hit.created_by?.user ?? hit.last_modified?.created_by?.user
  const createdByName = author?.username ?? author?.name
  return { guid: hit._meta?.guid as string, title: hit.title, updated: hit._meta?.updated, createdByName }
}
