import { normalizeClusterName } from '#libs/cluster-branding'
import { normalizeClusterColor } from '#libs/cluster-color'
import type { ClusterRecord } from '#libs/records'
import { isObject } from '#libs/values'
import type { Page } from '#runtime/types'
import { createJsonFile } from '../lib/json-file'
import type { HostBridge, Logger } from '../lib/types'
import { UNDO_MS } from './session-followers'

/**
 * The clusters this installation was signed in to. A host that stands here may be opened by a link without a question,
 * so only `remember` ever adds one. Hosts are compared exactly: callers pass them in lower case.
 */
export interface ClusterRegistry {
  /** The last used first. */
  list(): ClusterRecord[]
  knows(host: string): boolean
  /**
   * Without a colour the old one stays; a text that is no colour removes it. A cluster forgotten a moment ago comes
   * back with its colour and name.
   */
  remember(host: string, now?: number, color?: string): void
  /** False: no such cluster, or nothing changed. */
  setColor(host: string, color: string): boolean
  /** False: no such cluster, or nothing changed. */
  setName(host: string, name: string): boolean
  forget(host: string): void
}

export function createClusterRegistry(options: { path: string; log: Logger; now?: () => number }): ClusterRegistry {
  const { path, log, now: clock = Date.now } = options
  const file = createJsonFile<unknown[]>({
    path,
    what: 'cluster store',
    log,
    isValid: Array.isArray,
    badShape: 'is not a list',
  })
  const read = (): ClusterRecord[] => (file.read() ?? []).map(strip).filter((record) => record !== null)
  const write = (records: ClusterRecord[]): boolean =>
    file.write(records.map(strip).filter((record) => record !== null))

  /** Removed clusters, for an undo. The file no longer has them, so that a link to one asks first. */
  const forgotten = new Map<string, { record: ClusterRecord; until: number }>()
  const recall = (host: string): ClusterRecord | undefined => {
    const kept = forgotten.get(host)
    forgotten.delete(host)
    return kept && clock() < kept.until ? kept.record : undefined
  }

  /** Changes the first record of the host, unless `change` answers null. */
  const update = (host: string, change: (record: ClusterRecord) => ClusterRecord | null): boolean => {
    const records = read()
    const index = records.findIndex((record) => record.host === host)
    const changed = index < 0 ? null : change(records[index]!)
    if (!changed) return false
    write(records.with(index, changed))
    return true
  }

  return {
    list: () => read().toSorted((a, b) => b.lastSeen - a.lastSeen),
    knows: (host) => read().some((record) => record.host === host),

    remember(host, now, color) {
      if (typeof host !== 'string' || host === '') return
      const records = read()
      const previous = records.find((record) => record.host === host) ?? recall(host)
      const others = records.filter((record) => record.host !== host)
      write([...others, { host, lastSeen: now ?? clock(), color: color ?? previous?.color, name: previous?.name }])
    },

    setColor: (host, color) =>
      update(host, (record) => (normalizeClusterColor(color) === (record.color ?? '') ? null : { ...record, color })),

    setName: (host, name) =>
      update(host, (record) => (normalizeClusterName(name) === (record.name ?? '') ? null : { ...record, name })),

    forget(host) {
      const records = read()
      const record = records.find((record) => record.host === host)
      if (record) forgotten.set(host, { record, until: clock() + UNDO_MS })
      write(records.filter((record) => record.host !== host))
    },
  }
}

/** Keeps only the known fields of a record, whether it is read or written. */
function strip(record: unknown): ClusterRecord | null {
  if (!isObject(record) || typeof record.host !== 'string' || record.host === '') return null
  const color = normalizeClusterColor(record.color)
  const name = normalizeClusterName(record.name)
  return {
    host: record.host,
    lastSeen: Number.isFinite(record.lastSeen) ? (record.lastSeen as number) : 0,
    ...(color && { color }),
    ...(name && { name }),
  }
}

/** `releaseWindow` hears which page signed out, and answers whether the cluster is still in use. */
export function registerClusters(
  bridge: HostBridge,
  registry: ClusterRegistry,
  onChange: () => void,
  releaseWindow: (host: string, page: Page) => boolean,
): void {
  const areTexts = (...values: unknown[]): boolean => values.every((value) => typeof value === 'string')

  bridge.handle('listClusters', () => registry.list())
  bridge.handle('rememberCluster', (_, host, lastSeen, color) => {
    if (!areTexts(host)) return
    const seen = typeof lastSeen === 'number' && lastSeen > 0 ? lastSeen : undefined
    registry.remember(host, seen, typeof color === 'string' ? color : undefined)
    onChange()
  })
  bridge.handle('updateClusterColor', (_, host, color) => {
    if (areTexts(host, color) && registry.setColor(host, color)) onChange()
  })
  bridge.handle('updateClusterName', (_, host, name) => {
    if (areTexts(host, name) && registry.setName(host, name)) onChange()
  })
  bridge.handle('forgetCluster', (from, host) => {
    if (!areTexts(host)) return
    if (!releaseWindow(host, from.page)) registry.forget(host)
    onChange()
  })
}
