import type { DesktopRuntime } from '#runtime/types'
import { release } from 'node:os'
import type { AgentAccessControls } from '../agents'
import type { Clusters } from '../clusters'
import type { HostEventHub } from '../lib/events'
import { createLogger } from '../lib/logger'
import type { HostBridge } from '../lib/types'
import { aboutFacts, registerAbout, registerAppInfo } from './app-info'
import type { DebugLog } from './debug-log/debug-log'
import { registerDebugLog } from './debug-log/register'
import { createDeepLinks } from './links/deep-links'
import { createSessionImport } from './links/session-import'
import { createShareDoorbell, createShareInbox, shareFolder } from './links/share'
import { createNotifications, registerNotifications } from './notifications'
import { createSurfaces } from './surfaces'
import { startUpdater } from './updater/start'
import type { StudioWindows } from './windows'
import { registerWindows } from './windows/window-channels'

/** The studio as an application of this desktop: menus, tray, links, notifications, updates and its log. */
export function createDesktop({
  runtime,
  bridge,
  events,
  windows: { manager, state, pages, assistant },
  clusters: { registry, vault, sessions, cache, health },
  agentAccess,
  debugLog,
  appDir,
  platform,
  home,
  isDev,
  updatePreview,
}: {
  runtime: DesktopRuntime
  bridge: HostBridge
  events: HostEventHub
  windows: Pick<StudioWindows, 'manager' | 'state' | 'pages' | 'assistant'>
  clusters: Pick<Clusters, 'registry' | 'vault' | 'sessions' | 'cache' | 'health'>
  agentAccess: AgentAccessControls
  debugLog: DebugLog
  appDir: string
  platform: NodeJS.Platform
  home: string
  isDev: boolean
  /** The scenario that a development build plays in place of the feed. */
  updatePreview: string | undefined
}) {
  const { app, windows, dialogs } = runtime

  const savedHosts = (): string[] => registry.list().map(({ host }) => host)
  /** A cluster that is removed later in the run stays hidden in the reports of others. */
  const noteSavedClusters = (): void => debugLog.noteHosts(savedHosts())
  noteSavedClusters()
  events.on('clusters-changed', noteSavedClusters)

  const updater = startUpdater({
    runtime,
    bridge,
    preview: updatePreview,
    ownsContents: manager.ownsContents,
    onItemChanged: () => events.emit('surfaces-outdated'),
    log: createLogger('updater'),
  })
  const aboutFor = () => aboutFacts({ app, process, osVersion: release() })
  registerAppInfo(bridge, app)
  registerAbout(bridge, { aboutFor, checkNow: updater.checkNow })
  registerDebugLog(bridge, {
    debugLog,
    aboutFor,
    home,
    savedHosts,
    dialogs,
    windows,
    log: createLogger('debug-log'),
  })

  const notifications = createNotifications({
    banners: runtime.notifications,
    windows,
    focusCluster: manager.focusCluster,
    setBadge: app.setBadge,
    log: createLogger('notifications'),
  })
  registerNotifications(bridge, notifications)
  events.on('notice', notifications.notify)

  const surfaces = createSurfaces({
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
  })
  events.on('windows-changed', surfaces.refresh)
  events.on('clusters-changed', surfaces.refresh)
  events.on('surfaces-outdated', surfaces.refresh)
  events.on('blueprint-kept', surfaces.routeSaved)

  const { broadcastOpenClusters } = registerWindows({
    bridge,
    manager,
    state,
    registry,
    windows,
    pages,
    onRouteSaved: surfaces.routeSaved,
    log: createLogger('window-manager'),
  })
  events.on('windows-changed', broadcastOpenClusters)
  events.on('route-wanted', ({ page, ...to }) => bridge.push(page, 'onWindowNavigate', to))

  const shareLog = createLogger('share')
  const deepLinks = createDeepLinks({
    isKnownHost: registry.knows,
    windows: manager,
    onPrompt(prompt) {
      const main = manager.getMainWindow() ?? manager.createWindow()
      manager.whenLoaded(main, () => bridge.push(main.page, 'onDeepLinkPrompt', prompt))
      main.focus()
    },
    onAuthImport: createSessionImport({
      dialogs,
      vault,
      registry,
      manager,
      onSave: sessions.onSave,
      onRemembered: () => events.emit('clusters-changed'),
      log: createLogger('handoff'),
    }),
    onShare: createShareDoorbell({
      inbox: createShareInbox({ folder: shareFolder(home), log: shareLog }),
      manager,
      dialogs,
      openLink: (link) => events.emit('link', link),
      log: shareLog,
    }),
    log: createLogger('deep-links'),
  })
  events.on('link', deepLinks.handle)

  return { updater, surfaces, deepLinks }
}
