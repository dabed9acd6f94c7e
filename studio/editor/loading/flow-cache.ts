import { cacheGet, cachePut, cacheTouch, isDesktop } from '#core/desktop'
import type { CacheRecord } from '#libs/records'
import { isSafeHost } from '#libs/safe-host'
import { isObject } from '#libs/values'
import { openDB, type DBSchema, type IDBPDatabase } from 'idb'

interface FlowSchema extends DBSchema {
  flows: { key: string; value: CacheRecord }
}

/** In the desktop application the host process keeps the copies; a plain browser keeps its own. */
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

/** The blueprint as this device saw it last. Like the other two it never fails. */
export async function getCachedFlow(host: string, guid: string): Promise<CacheRecord | null> {
  if (!host || !guid) return null
  const flow = isDesktop() ? await cacheGet(host, guid) : await withFlows(host, (db) => db.get('flows', guid))
  return isObject(flow) && Array.isArray(flow.actions) ? (flow as CacheRecord) : null
}

export async function putCachedFlow(host: string, flow: CacheRecord): Promise<boolean> {
  if (!host || !flow.guid) return false
  return isDesktop() ? cachePut(host, flow) : (await withFlows(host, (db) => db.put('flows', flow))) !== null
}

/** It was opened now: the host process keeps what is used. */
export const touchCachedFlow = async (host: string, guid: string): Promise<boolean> =>
  Boolean(host && guid) && (!isDesktop() || cacheTouch(host, guid))
