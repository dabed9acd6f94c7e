import type { DesktopRuntime } from '#runtime/types'
import { join } from 'node:path'
import type { HostEventHub } from '../../lib/events'
import { createJsonFile } from '../../lib/json-file'
import { createLogger } from '../../lib/logger'
import { APP_ORIGIN, isAppSchemeUrl } from '../../lib/request-host'
import type { Settings } from '../../lib/settings'
import { canConnect, createDevServer, devUrlFrom } from './dev-server'
import { createOpenWindows } from './open-windows'
import { createPages } from './pages'
import { createWindowDiagnostics } from './window-diagnostics'
import type { ConsoleLine } from './window-diagnostics'
import { createWindowManager } from './window-manager'
import { createWindowState, isWindowStates } from './window-state'

export type StudioWindows = ReturnType<typeof createStudioWindows>

/** The studio's windows, what is loaded in them, and which of them the next start opens again. */
export function createStudioWindows({
  runtime: { windows, views, dialogs, shell },
  events,
  settings,
  appDir,
  dataFile,
  isDev,
  quitsWithLastWindow,
  onConsole,
}: {
  runtime: Pick<DesktopRuntime, 'windows' | 'views' | 'dialogs' | 'shell'>
  events: HostEventHub
  settings: Settings
  appDir: string
  dataFile(name: string): string
  isDev: boolean
  quitsWithLastWindow: boolean
  onConsole: ConsoleLine
}) {
  const devServer = isDev
    ? createDevServer({
        resolve: devUrlFrom(join(appDir, 'node_modules/.kelm-studio-dev.json')),
        reachable: canConnect,
      })
    : null
  const isStudioUrl = (url: string): boolean => isAppSchemeUrl(url) || devServer?.serves(url) === true

  const state = createWindowState({
    file: createJsonFile({
      path: dataFile('window-state.json'),
      what: 'window state',
      log: createLogger('window-state'),
      isValid: isWindowStates,
    }),
  })
  const manager = createWindowManager({
    windows,
    dialogs,
    state,
    log: createLogger('window-manager'),
    isStudioUrl,
    load({ page }, route) {
      if (devServer) devServer.load(page, route)
      else void page.load(APP_ORIGIN + (route || '/'))
    },
    navigate: ({ page }, route) => events.emit('route-wanted', { page, route }),
    decorate: (win) => events.emit('window-built', win),
    onClaimed: () => events.emit('windows-changed'),
    onClosed({ page }) {
      devServer?.stop(page)
      events.emit('windows-changed')
    },
    onStayed: () => events.emit('window-stayed'),
    openExternal: shell.openExternal,
    openLink: (link) => events.emit('link', link),
  })
  events.on(
    'window-built',
    createWindowDiagnostics({ devServer, isStudioUrl, onSignInFailed: manager.signInFailed, onConsole }),
  )

  const openWindows = createOpenWindows({ settings, manager, quitsWithLastWindow })
  events.on('windows-changed', openWindows.persist)
  events.on('window-stayed', openWindows.quitCancelled)

  /** The address of a route's page, for windows that aren't the operator's. */
  const addressOf = (route: string): string => (devServer?.origin() ?? APP_ORIGIN) + route
  const pages = createPages({ windows, views, hostOf: manager.hostOf })
  return { manager, pages, state, openWindows, isStudioUrl, addressOf }
}
