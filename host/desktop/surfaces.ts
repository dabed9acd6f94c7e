import { DOCUMENTATION_URL } from '#libs/product'
import { messageOf } from '#libs/values'
import type { DesktopRuntime } from '#runtime/types'
import { join } from 'node:path'
import type { AgentAccessControls } from '../agents'
import type { BlueprintCache } from '../clusters/cache/blueprint-cache'
import type { ClusterRegistry } from '../clusters/clusters'
import type { HealthPoll } from '../clusters/health-poll'
import { afterBurst } from '../lib/after-burst'
import { createLogger } from '../lib/logger'
import { agentAccessFor } from './menu/agent-access'
import { createDockRecents } from './menu/dock'
import { createMenu } from './menu/menu'
import { createPageActions } from './menu/page-actions'
import { createRecents } from './menu/recents'
import { createStatusTray, trayIconPath } from './menu/tray'
import type { HostBridge } from '../lib/types'
import type { Updater } from './updater/updater'
import type { AssistantWindow } from './windows/assistant-window'
import type { WindowManager } from './windows/window-manager'

const unreachable = (): never => {
  throw new Error('this version cannot reach the lists of the system')
}

/** Everything of the studio that shows outside its pages: the menu, the tray, and the dock's or task bar's lists. */
export function createSurfaces({
  runtime,
  appDir,
  bridge,
  manager,
  assistant,
  registry,
  cache,
  updater,
  health,
  agentAccess,
  platform,
  isDev,
}: {
  runtime: DesktopRuntime
  appDir: string
  bridge: HostBridge
  manager: WindowManager
  assistant: Pick<AssistantWindow, 'cluster' | 'current' | 'open'>
  registry: ClusterRegistry
  cache: BlueprintCache
  updater: Updater
  health: HealthPoll
  agentAccess: AgentAccessControls
  platform: NodeJS.Platform
  isDev: boolean
}) {
  const { menus, shell, tray: trays, windows } = runtime
  const recentsLog = createLogger('recents')
  const menuLog = createLogger('menu')
  const recents = createRecents({ cache, registry, log: recentsLog })

  const menu = createMenu({
    menus,
    manager,
    registry,
    recents,
    updater,
    agentAccess: agentAccessFor(agentAccess, runtime),
    isDev,
    platform,
    log: menuLog,
    send: createPageActions({ windows, manager, assistant, bridge }),
    openDocumentation: () =>
      void shell.openExternal(DOCUMENTATION_URL).catch((error: unknown) => menuLog.warn(messageOf(error))),
    openAssistant() {
      const open = assistant.current()
      if (open) return open.focus()
      const front = windows.focused()
      const inFront = front && manager.hostOf(front.page)
      const cluster = inFront ?? manager.listOpen()[0]?.host ?? registry.list()[0]?.host
      if (cluster) assistant.open(cluster)
    },
  })
  const dock = createDockRecents({
    lists: { setDockMenu: unreachable, setJumpList: unreachable },
    manager,
    registry,
    recents,
    platform,
    program: process.execPath,
    log: recentsLog,
  })
  const tray = createStatusTray({
    trays,
    icon: trayIconPath(platform, join(appDir, 'host/icons')),
    manager,
    registry,
    health,
    log: createLogger('tray'),
  })

  let hasTray = false
  // Windows open and registries change in bursts, and a rebuild reads the caches of all clusters.
  const refresh = afterBurst(20, () => {
    void menu.refresh()
    if (hasTray) void tray.refresh()
    void dock.refreshDockRecents()
  })
  return {
    refresh,
    /** Looking for a place for the icon takes a while, and must not hold up the first window. */
    startTray() {
      hasTray = true
      refresh()
    },
    /** Opening a blueprint changes what is recent, and pages report their routes in bursts. */
    routeSaved: afterBurst(2000, refresh),
    stop: tray.destroy,
  }
}
