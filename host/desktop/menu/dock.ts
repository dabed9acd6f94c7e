import { messageOf } from '#libs/values'
import type { MenuItem } from '#runtime/types'
import type { ClusterRegistry } from '../../clusters/clusters'
import { recentRoute } from './recents'
import type { Recents } from './recents'
import type { Logger } from '../../lib/types'
import type { WindowManager } from '../windows/window-manager'
import { clusterChoices, recentChoices, recentLabel } from './choices'

/** One entry of the Windows task bar's jump list: it starts the application with these arguments. */
export interface JumpTask {
  title: string
  description: string
  program: string
  arguments: string
}

/** Where a system lists an application's recent things outside its windows. */
export interface SystemLists {
  setDockMenu(items: MenuItem[]): void
  setJumpList(category: string, tasks: JumpTask[]): void
}

/** Keeps the dock's menu (macOS) or the jump list (Windows) on the recent blueprints; other systems have neither. */
export function createDockRecents({
  lists,
  recents,
  registry,
  manager,
  log,
  platform,
  program,
}: {
  lists: SystemLists
  recents: Recents
  registry: Pick<ClusterRegistry, 'list'>
  manager: Pick<WindowManager, 'createWindow' | 'openCluster' | 'showRoute'>
  log: Logger
  platform: NodeJS.Platform
  program: string
}): { refreshDockRecents(): Promise<void> } {
  let warned = false

  return {
    async refreshDockRecents() {
      if (platform !== 'darwin' && platform !== 'win32') return
      // Without a new list, the one that was published before stays.
      const list = await recents.list().catch(() => null)
      if (!list) return
      const clusters = registry.list()
      try {
        if (platform === 'darwin') {
          lists.setDockMenu([
            { label: 'New Window', click: () => void manager.createWindow() },
            { type: 'separator' },
            { label: 'Open Cluster', submenu: clusterChoices(clusters, (host) => void manager.openCluster(host)) },
            {
              label: 'Recent Blueprints',
              submenu: recentChoices(
                list,
                clusters,
                (recent) => void manager.showRoute(recent.host, recentRoute(recent)),
              ),
            },
          ])
        } else {
          const tasks = list.map((recent): JumpTask => ({
            title: recentLabel(recent, clusters, ' '),
            description: recent.host,
            program,
            arguments: `kelm:/${recentRoute(recent)}`,
          }))
          lists.setJumpList('Recent Blueprints', tasks)
        }
      } catch (error) {
        if (!warned) log.warn('could not publish recents to the shell:', messageOf(error))
        warned = true
      }
    },
  }
}
