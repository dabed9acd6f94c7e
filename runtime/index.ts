import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { originOf, SHELL_ORIGIN } from './addresses'
import { startBrowser } from './browser/browser'
import { createEngine } from './browser/engine'
import type { Engine, RunningEngine } from './browser/engine'
import { createFetch } from './browser/fetch'
import { findBrowsers } from './browser/find-browser'
import { createFrames } from './browser/frames'
import { createApp } from './desktop/app'
import { createDialogs } from './desktop/dialogs'
import { createShell } from './desktop/external'
import { createMenus } from './desktop/menus'
import { createNotifications } from './desktop/notifications'
import { hasScreen } from './desktop/screen'
import { createSecrets, keyFile, keyring } from './desktop/secrets'
import { createBridge } from './pages/bridge'
import { BRIDGE_BINDING, bridgeSource } from './pages/bridge-messages'
import { createGrants } from './pages/grants'
import { createShown, RUNTIME_WORLD } from './pages/page'
import { watchPages } from './pages/page-events'
import { guardScripts } from './pages/page-guard'
import { createPageMessages } from './pages/page-messages'
import { createRequests } from './pages/requests'
import { trays } from './tray'
import type { DesktopRuntime } from './types'
import { shellScript } from './windows/shell/page'
import { createViews } from './windows/views'
import { createWindows } from './windows/windows'

export interface RuntimeOptions {
  name: string
  version: string
  /** Everything the application keeps, the browser's profile included. */
  dataDir: string
  /** The checkout or installation: `runtime/extension` lies in it. */
  appDir: string
  /** The operator's own folder, where it isn't the one that the system names. */
  home?: string
  /** The font of menus and message boxes, a WOFF2 file; without it they take one of the system's. */
  font?: string
  /** No windows on a screen; chosen by itself where there is none. */
  headless?: boolean
  /** The program to use instead of the best one installed. */
  browser?: string
  /** Lets other programs of this machine look into the pages, for tests and development. */
  debugPort?: number
  log?: (...parts: unknown[]) => void
  /** Runs when the application has quit. */
  exit?: () => void
}

const MAIN_PROFILE = 'browser'
const RUNTIME_BINDING = 'kelmToRuntime'

/**
 * Shows the application in an installed browser that this process starts, drives and ends. Host modules know none of
 * this: they use the `DesktopRuntime` that comes back.
 */
export function createDesktopRuntime(options: RuntimeOptions): DesktopRuntime {
  const { dataDir, appDir, log = console.warn, headless = !hasScreen(), exit = () => process.exit(0) } = options
  const extensionDir = join(appDir, 'runtime', 'extension')
  const iconPath = join(extensionDir, 'icon.png')
  const icon = `data:image/png;base64,${readFileSync(iconPath).toString('base64')}`

  const shown = createShown()
  const grants = createGrants(log)
  const { bridge, receive } = createBridge({ shown, grants })
  const requests = createRequests({
    shown,
    grants,
    icon,
    font: options.font,
    shellStands: (host) => windows.byHost(host)?.hasShell === true,
    log,
  })

  const scripts = {
    bindings: [{ name: BRIDGE_BINDING }, { name: RUNTIME_BINDING, world: RUNTIME_WORLD }],
    scripts: (frame: string) => [
      { source: bridgeSource(shown.get(frame)?.bridge === 'card' ? 'card' : 'studio') },
      ...guardScripts(RUNTIME_BINDING),
      shellScript(RUNTIME_BINDING, SHELL_ORIGIN),
    ],
    served: originOf('*') + '/*',
  }

  let webEngine: string | null = null
  const start = async (profile: string, unseen: boolean): Promise<Engine> => {
    const browser = await startBrowser(findBrowsers(process, options.browser), {
      profile: join(dataDir, profile),
      extensionDir,
      headless: unseen,
      debugPort: profile === MAIN_PROFILE ? options.debugPort : undefined,
    })
    const frames = createFrames(browser, scripts)
    const engine = { browser, frames }
    webEngine = browser.version
    const watching = windows.watch(engine)
    watchNotifications(browser.extension)
    watchPages({ engine, shown, grants, windows, headless: unseen })
    frames.on('request', ({ host, request }) => void requests.answer(engine, host, request))
    frames.on('context', ({ context: { world, frame } }) => {
      if (world !== RUNTIME_WORLD) return
      arm(frames, frame)
      shown.get(frame)?.takeKeys()
    })
    frames.on('message', ({ binding, context, text }) => {
      if (binding === BRIDGE_BINDING) void receive(frames, context, text)
      else hear(frames, context, text)
    })
    await watching
    return engine
  }

  const keep = (profile: string, unseen: boolean): RunningEngine => {
    const engine: RunningEngine = createEngine({
      start: () => start(profile, unseen),
      lost: () => windows.reopen(engine) || engine === main,
      // The operator works on without pictures.
      gaveUp: () => (engine === main ? end() : windows.giveUp(engine)),
      log,
    })
    return engine
  }
  const main = keep(MAIN_PROFILE, headless)
  // A hidden page in a browser that has a screen never paints, so hidden windows get a browser of their own.
  const hidden = headless ? main : keep('hidden-browser', true)

  const windows = createWindows({
    engineFor: (unseen) => (unseen ? hidden : main),
    shown,
    allClosed: () => allClosed(),
    hiddenClosed: () => hidden !== main && hidden.rest(),
    drawMenu: (window) => draw(window),
    log,
  })

  const extension = async () => (await main.running()).browser.extension
  const { dialogs, answered } = createDialogs({ host: windows.forBox, extension })
  const { menus, press, draw, arm } = createMenus({
    name: options.name,
    quit: () => app.quit(),
    dialogs,
    windows: windows.all,
  })
  const hear = createPageMessages({ shown, windows, press, answered })
  const { notifications, watch: watchNotifications } = createNotifications({
    engine: main,
    name: options.name,
    icon: iconPath,
    log,
  })
  const { secrets, ready: secretsReady } = createSecrets({
    ring: () => keyring(options.name, dataDir),
    file: keyFile(join(dataDir, 'secrets.key')),
    backend: process.platform === 'linux' ? 'secret_service' : null,
  })

  const { app, end, allClosed } = createApp(
    { ...options, icon: iconPath, log, exit },
    {
      webEngine: () => webEngine,
      // The browser starts while the host process still puts its services together; `ready` tells of a failure.
      locked: () => void main.running().catch(() => {}),
      ready: async () => void (await Promise.all([main.running(), secretsReady(log)])),
      async mayQuit() {
        for (const window of windows.all()) {
          if (await window.mayClose()) continue
          for (const other of windows.all()) other.stay()
          return false
        }
        return true
      },
      async stop() {
        for (const window of windows.all()) window.gone()
        await Promise.all([main.stop(), hidden.stop()])
      },
    },
  )

  return {
    app,
    windows: windows.windows,
    views: createViews(),
    bridge,
    net: { serve: requests.serve, grants: grants.use, fetch: createFetch(extension) },
    dialogs,
    menus,
    tray: trays,
    notifications,
    secrets,
    clipboard: { writeText: async (text) => (await extension()).call('copy', text) },
    shell: createShell(),
  }
}
