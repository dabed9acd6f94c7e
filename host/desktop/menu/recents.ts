import { messageOf } from '#libs/values'
import type { BlueprintCache } from '../../clusters/cache/blueprint-cache'
import type { ClusterRegistry } from '../../clusters/clusters'
import type { Logger } from '../../lib/types'

export const RECENTS_LIMIT = 10

export interface RecentBlueprint {
  host: string
  guid: string
  title: string
  /** In milliseconds. */
  lastOpened: number
}

export interface Recents {
  /** The blueprints opened last on all saved clusters, the newest first. */
  list(): Promise<RecentBlueprint[]>
}

export const recentRoute = ({ host, guid }: Pick<RecentBlueprint, 'host' | 'guid'>): string =>
  `/${host.toLowerCase()}/blueprints/view/${encodeURIComponent(guid)}`

export function createRecents({
  cache,
  registry,
  log,
  limit = RECENTS_LIMIT,
}: {
  cache: Pick<BlueprintCache, 'entries' | 'list'>
  registry: Pick<ClusterRegistry, 'list'>
  log: Logger
  limit?: number
}): Recents {
  const openedOn = async (host: string): Promise<RecentBlueprint[]> => {
    const [entries, summaries] = await Promise.all([cache.entries(host), cache.list(host)])
    const titles = new Map(summaries.map(({ guid, title }) => [guid, title]))
    return entries
      .filter(({ lastOpened }) => lastOpened > 0)
      .map(({ guid, lastOpened }) => ({ host, guid, title: titles.get(guid) || guid, lastOpened }))
  }

  return {
    async list() {
      const opened: RecentBlueprint[] = []
      for (const { host } of registry.list()) {
        try {
          opened.push(...(await openedOn(host)))
        } catch (error) {
          log.warn('could not read recents for', `${host}:`, messageOf(error))
        }
      }
      return opened.toSorted((a, b) => b.lastOpened - a.lastOpened).slice(0, limit)
    },
  }
}
