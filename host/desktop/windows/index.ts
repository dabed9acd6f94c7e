import type { DesktopRuntime, Page } from '#runtime/types'
import { join } from 'node:path'
import type { HostEventHub } from '../../lib/events'
import { createJsonFile } from '../../lib/json-file'
import { createLogger } from '../../lib/logger'
import { APP_ORIGIN, isAppSchemeUrl } from '../../lib/request-host'
import type { Settings } from '../../lib/settings'
import { createAssistantWindow } from './assistant-window'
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
  const shared = {
    windows,
    dialogs,
    log: createLogger('window-manager'),
    isStudioUrl,
    load({ page }: { page: Page }, route: string) {
      if (devServer) devServer.load(page, route)
      else void page.load(APP_ORIGIN + (route || '/'))
    },
    navigate: ({ page }: { page: Page }, route: string) => events.emit('route-wanted', { page, route }),
    onStayed: () => events.emit('window-stayed'),
    openExternal: shell.openExternal,
    openLink: (link: string) => events.emit('link', link),
  }
  const manager = createWindowManager({
    ...shared,
    state,
    decorate: (win) => events.emit('window-built', win),
    onClaimed: () => events.emit('windows-changed'),
    onSignIn: (host) => events.emit('sign-in-begun', host),
    onSignInLeft: (host) => events.emit('sign-in-left', host),
    onClosed({ page }) {
      devServer?.stop(page)
      events.emit('windows-changed')
    },
  })
  const diagnose = createWindowDiagnostics({
    devServer,
    isStudioUrl,
    onSignInFailed: (page, ...failure) => manager.signInFailed(windows.of(page)!, ...failure),
    onConsole,
  })
  events.on('window-built', diagnose)

  const openWindows = createOpenWindows({ settings, manager, quitsWithLastWindow })
  events.on('windows-changed', openWindows.persist)
  events.on('window-stayed', openWindows.quitCancelled)

  /** The address of a route's page, for windows that aren't the operator's. */
  const addressOf = (route: string): string => (devServer?.origin() ?? APP_ORIGIN) + route
  const pages = createPages({ windows, views, hostOf: manager.hostOf })
  const assistant = createAssistantWindow({
    ...shared,
    createView: pages.createView,
    decorate: diagnose,
    openCluster: manager.openCluster,
    onShown: (page, isShown) => events.emit('assistant-shown', { page, isShown }),
  })
  return { manager, assistant, pages, state, openWindows, isStudioUrl, addressOf }
}
