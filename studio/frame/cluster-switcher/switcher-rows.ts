import { folded } from '#libs/letters'
import { normalizeClusterName } from '#libs/cluster-branding'
import type { CacheSummary, ClusterRecord, SavedSession } from '#libs/records'
import { textOf } from '#libs/values'

export interface SwitcherRow {
  host: string
  username: string
  /** Milliseconds; 0 for never. */
  lastSeen: number
  isCurrent: boolean
  color?: string
  name?: string
}

export interface BlueprintRow {
  kind: 'blueprint'
  host: string
  guid: string
  title: string
  clusterName?: string
}

const normalizeHostKey = (host: unknown): string => textOf(host).trim().toLowerCase()

/** A row for each saved session and for the window's own cluster, the last used first. */
export function buildSwitcherRows(
  clusters: readonly ClusterRecord[],
  sessions: readonly SavedSession[],
  currentHost: string,
): SwitcherRow[] {
  const known = new Map(clusters.map((cluster) => [normalizeHostKey(cluster.host), cluster]))
  const usernames = new Map(sessions.map(({ host, username }) => [normalizeHostKey(host), username || '']))
  const current = normalizeHostKey(currentHost)
  if (!usernames.has(current)) usernames.set(current, '')
  usernames.delete('')

  return [...usernames]
    .map(([host, username]) => {
      const { lastSeen, color, name } = known.get(host) ?? {}
      const shownName = normalizeClusterName(name)
      return {
        host,
        username,
        lastSeen: typeof lastSeen === 'number' ? lastSeen : 0,
        isCurrent: host === current,
        ...(color && { color }),
        ...(shownName && { name: shownName }),
      }
    })
    .toSorted((a, b) => b.lastSeen - a.lastSeen || (a.host < b.host ? -1 : 1))
}

export const blueprintRowsFrom = (host: string, cached: readonly CacheSummary[]): BlueprintRow[] =>
  cached
    .filter(({ guid }) => typeof guid === 'string' && guid !== '')
    .map(({ guid, title }) => ({ kind: 'blueprint', host: host.toLowerCase(), guid, title: title || guid }))

/** Keeps the rows for which a test holds, those with an earlier test first. */
function rankBy<Row>(rows: readonly Row[], tests: readonly ((row: Row) => boolean)[]): Row[] {
  return rows
    .map((row) => ({ row, tier: tests.findIndex((holds) => holds(row)) }))
    .filter(({ tier }) => tier >= 0)
    .toSorted((a, b) => a.tier - b.tier)
    .map(({ row }) => row)
}

const begins = (text: string | undefined, q: string) => folded(text ?? '').startsWith(q)
const holds = (text: string | undefined, q: string) => folded(text ?? '').includes(q)

export function rankClusterRows(rows: readonly SwitcherRow[], query: string): SwitcherRow[] {
  const q = folded(query.trim())
  if (!q) return [...rows]
  return rankBy(rows, [
    ({ host }) => host.toLowerCase() === q,
    ({ host }) => begins(host, q),
    ({ host }) => holds(host, q),
    ({ name }) => begins(name, q),
    ({ name }) => holds(name, q),
    ({ username }) => begins(username, q),
    ({ username }) => holds(username, q),
  ])
}

export function rankBlueprintRows(rows: readonly BlueprintRow[], query: string, limit = 8): BlueprintRow[] {
  const q = folded(query.trim())
  if (!q) return []
  return rankBy(rows, [
    ({ host }) => host.toLowerCase() === q,
    ({ title }) => begins(title, q),
    ({ title }) => holds(title, q),
    ({ host, clusterName }) => holds(host, q) || holds(clusterName, q),
  ]).slice(0, limit)
}

export const switchTargets = (rows: readonly SwitcherRow[]): SwitcherRow[] => rows.filter(({ isCurrent }) => !isCurrent)

/** The cluster row to begin at; -1 when none serves. */
export function initialSelection(rows: readonly SwitcherRow[], query: string): number {
  return query.trim() && rows.length ? 0 : rows.findIndex(({ isCurrent }) => !isCurrent)
}

export const looksLikeHost = (query: string): boolean =>
  /^(?:localhost|[a-z\d-]+(?:\.[a-z\d-]+)+)(?::\d+)?$/i.test(query.trim())

/** The route on which a window enters a cluster: its last page there, never a page of another cluster. */
export function clusterEntryRoute(host: string, saved: unknown): string | null {
  const key = normalizeHostKey(host)
  if (!key) return null
  const route = textOf(saved)
  return `${route.toLowerCase()}/`.startsWith(`/${key}/`) ? route : `/${key}/`
}
