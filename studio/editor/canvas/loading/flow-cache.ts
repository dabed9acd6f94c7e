import { cacheGet, cachePut, cachePutPiece, cacheTouch, isDesktop } from '#core/window/desktop'
import type { CacheRecord } from '#libs/records'
import { isSafeHost } from '#libs/safe-host'
import { isObject } from '#libs/values'
import { openDB, type DBSchema, type IDBPDatabase } from 'idb'

interface FlowSchema extends DBSchema {
  flows: { key: string; value: CacheRecord }
}

/** Opens the copies of a plain browser. In the desktop application the host process keeps them. */
async function withFlows<T>(host: string, use: (db: IDBPDatabase<FlowSchema>) => Promise<T>): Promise<T | null> {
  if (!isSafeHost(host)) return null
  try {
    const db = await openDB<FlowSchema>(`kelm-cache-${host.toLowerCase()}`, 1, {
      upgrade: (opened) => void opened.createObjectStore('flows', { keyPath: 'guid' }),
    })
    return await use(db).finally(() => db.close())
  } catch {
    return null
  }
}

/** The blueprint as this device saw it last. Like the functions below it never fails. */
export async function getCachedFlow(host: string, guid: string): Promise<CacheRecord | null> {
  if (!host || !guid) return null
  const flow = isDesktop() ? await cacheGet(host, guid) : await withFlows(host, (db) => db.get('flows', guid))
  return isObject(flow) && Array.isArray(flow.actions) ? (flow as CacheRecord) : null
}

export async function putCachedFlow(host: string, flow: CacheRecord): Promise<boolean> {
  if (!host || !flow.guid) return false
  return isDesktop() ? cachePut(host, flow) : (await withFlows(host, (db) => db.put('flows', flow))) !== null
}

/** Characters in one piece: it takes a few milliseconds on its way to the host process. */
const PIECE = 2 ** 15

/** The JSON of a record, in pieces that are each made quickly. */
function* piecesOf({ actions, ...summary }: CacheRecord): Generator<string, string> {
  let text = `${JSON.stringify(summary).slice(0, -1)},"actions":[`
  let separator = ''
  for (const action of actions) {
    text += separator + JSON.stringify(action)
    separator = ','
    for (; text.length > PIECE; text = text.slice(PIECE)) yield text.slice(0, PIECE)
  }
  return `${text}]}`
}

/**
 * Keeps a copy as `putCachedFlow` does, for a page that is in use: thousands of blocks at once would hold it up.
 * `isStillWanted` is asked before each piece, and answers in a quiet moment.
 */
export async function putCachedFlowInPieces(
  host: string,
  flow: CacheRecord,
  isStillWanted: () => Promise<boolean>,
): Promise<boolean> {
  if (!isDesktop()) return (await isStillWanted()) && putCachedFlow(host, flow)
  const pieces = piecesOf(flow)
  for (let index = 0; await isStillWanted(); index++) {
    const { value, done = false } = pieces.next()
    const isTaken = await cachePutPiece(host, flow.guid, index, value, done)
    if (done || !isTaken) return isTaken
  }
  return false
}

/** Tells the host process that a blueprint was opened: it keeps the copies that are used. */
export const touchCachedFlow = async (host: string, guid: string): Promise<boolean> =>
  Boolean(host && guid) && (!isDesktop() || cacheTouch(host, guid))
