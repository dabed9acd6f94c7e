import { messageOf } from '#libs/values'
import type { Menus } from '#runtime/types'
import type { ClusterRegistry } from '../../clusters/clusters'
import type { RecentBlueprint, Recents } from './recents'
import { recentRoute } from './recents'
import type { Logger } from '../../lib/types'
import type { Updater } from '../updater/updater'
import type { WindowManager } from '../windows/window-manager'
import type { AgentAccess, AgentAccessActions } from './agent-access'
import { buildMenuTemplate } from './template'
import type { MenuActions } from './template'

/**
 * The application's menu. It is never edited: `refresh` builds it anew, and installs it when it shows something else
 * than before, since that closes a menu which the operator has just opened.
 */
export function createMenu({
  menus,
  manager,
  registry,
  recents,
  updater,
  agentAccess,
  isDev,
  log,
  platform,
  ...actions
}: {
  menus: Pick<Menus, 'setApplicationMenu'>
  manager: Pick<WindowManager, 'createWindow' | 'openCluster' | 'focusCluster' | 'showRoute' | 'listOpen'>
  registry: Pick<ClusterRegistry, 'list'>
  recents: Recents
  updater: Pick<Updater, 'status' | 'checkNow' | 'installNow'>
  agentAccess: AgentAccess | null
  isDev: boolean
  log: Logger
  platform: NodeJS.Platform
} & Pick<MenuActions, 'send' | 'openDocumentation' | 'openAssistant'>): { refresh(): Promise<void> } {
  const readRecents = async (): Promise<RecentBlueprint[]> => {
    try {
      return await recents.list()
    } catch (error) {
      log.warn('recents unavailable for the menu:', messageOf(error))
      return []
    }
  }

  const all: MenuActions = {
    ...actions,
    newWindow: () => void manager.createWindow(),
    openCluster: (host) => void manager.openCluster(host),
    focusCluster: (host) => void manager.focusCluster(host),
    openRecent: (recent) => void manager.showRoute(recent.host, recentRoute(recent)),
    checkForUpdates: () => void updater.checkNow(),
    installUpdate: () => void updater.installNow(),
    agentAccess: agentAccess && agentAccessActions(agentAccess, refresh, log),
  }

  let installed = ''

  async function refresh(): Promise<void> {
    // Everything else is read after the wait, so that of two refreshes neither installs what was true before it.
    const recent = await readRecents()
    const openWindows = manager.listOpen()
    const facts = {
      platform,
      clusters: registry.list(),
      openWindows,
      recents: recent,
      mcp: agentAccess?.status(),
      updater: updater.status(),
      isDev,
    }
    const items = buildMenuTemplate(facts, all)
    const shown = JSON.stringify([items, recent.map(recentRoute)])
    if (shown === installed) return
    installed = shown
    menus.setApplicationMenu(items)
    log.info('menu rebuilt,', openWindows.length, 'cluster window(s) open')
  }

  return { refresh }
}

function agentAccessActions(access: AgentAccess, refresh: () => Promise<void>, log: Logger): AgentAccessActions {
  return {
    async toggle() {
      try {
        await (access.status().enabled ? access.disable() : access.enable())
      } catch (error) {
        log.error('could not change the external agent surface:', messageOf(error))
      }
      await refresh()
    },
    expose(host, exposed) {
      if (exposed) access.allowCluster(host)
      else access.denyCluster(host)
      void refresh()
    },
    async rotateToken() {
      await access.rotateToken()
      await refresh()
    },
    copyConfig: (host) => void access.copyConfig(host),
    openWorkspace: (host) => void access.openWorkspace(host),
    showAudit: () => void access.showAudit(),
  }
}
