import { join, resolve } from 'node:path'
import { createEvents } from '#libs/events'
import { messageOf } from '#libs/values'
import { showSystemMessage } from '#runtime/desktop/system-message'
import { createDesktopRuntime } from '#runtime/index'
import { productName, version } from '../package.json'
import { createAgents } from './agents'
import { createAssistantWing, type EngineFacts } from './assistant'
import { createClusters } from './clusters'
import { grantFor } from './clusters/cluster-grants'
import { createDesktop } from './desktop'
import { createDebugLog } from './desktop/debug-log/debug-log'
import { linkIn, SCHEME } from './desktop/links/deep-links'
import { lostFiles, lostSignIns, tellLosses } from './desktop/losses'
import { trayIconPath } from './desktop/menu/tray'
import { FEED_URL } from './desktop/updater/updater'
import { createStudioWindows } from './desktop/windows'
import { createAppScheme } from './desktop/windows/app-scheme'
import { createHostBridge } from './lib/bridge'
import { dataFolder } from './lib/data-folder'
import type { HostEvents } from './lib/events'
import { attachSink, createLogger } from './lib/logger'
import { createSettings } from './lib/settings'
import { hideToken } from './lib/token-address'

/** The facts of the machine that the host starts on. */
export interface HostFacts {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  /** The operator's own folder. */
  home: string
  /** For a development host alone. */
  engines?: EngineFacts
}

/** The composition root: every service is created here once, in order, and handed what it touches. */
export async function startHost({ platform, env, home, engines }: HostFacts): Promise<void> {
  const appDir = join(import.meta.dirname, '..')
  /** Set by tests: their studio must neither take over the installed one's "kelm" links nor show an icon. */
  const unseen = env.KELM_STUDIO_HEADLESS === '1'

  // Before any service, so that the log holds the whole run.
  const debugLog = createDebugLog({ home })
  attachSink(debugLog.push)

  const log = createLogger('runtime')
  // One service's slip must not take down the windows in which people work.
  process.on('unhandledRejection', (error) => log.error('unexpected failure:', messageOf(error)))
  const dataDir = resolve(env.KELM_STUDIO_DATA || dataFolder(productName, { platform, env, home }))
  /** Says why in a box of the system: who started by a click sees no terminal, and there is no window yet. */
  async function giveUp(error: unknown): Promise<never> {
    const reason = messageOf(error)
    log.error(`${productName} could not start:`, reason)
    // Only errors of the system have a code, and the studio has asked it for nothing but the folder so far.
    const isRefused = error instanceof Error && 'code' in error
    const text = isRefused ? `it can't use its folder, ${dataDir}\n\n${reason}` : reason
    if (!unseen) await showSystemMessage(productName, `${productName} could not start:\n\n${text.slice(0, 1000)}`)
    process.exit(1)
  }

  const runtime = createDesktopRuntime({
    name: productName,
    version,
    dataDir,
    appDir,
    home,
    font: join(appDir, 'node_modules/@fontsource-variable/ibm-plex-sans/files/ibm-plex-sans-latin-wght-normal.woff2'),
    headless: unseen || undefined,
    browser: env.KELM_STUDIO_BROWSER,
    debugPort: env.KELM_STUDIO_DEBUG_PORT ? Number(env.KELM_STUDIO_DEBUG_PORT) : undefined,
    log: (...parts) => log.warn(hideToken(parts.map(String).join(' '))),
  })
  const { app, windows } = runtime
  const dataFile = (name: string): string => join(app.path('userData'), name)

  // First of all, since everything below touches files that a running studio is using.
  if (!(await app.lock().catch(giveUp))) process.exit()
  // Looked at before anything is stored: a write moves a damaged file aside.
  const losses = lostFiles(dataFile)

  const events = createEvents<HostEvents>((error) => log.error('unexpected failure:', messageOf(error)))
  const settings = createSettings({ path: dataFile('settings.json'), log: createLogger('settings') })
  const isDev = env.NODE_ENV === 'development'
  const quitsWithLastWindow = platform !== 'darwin'

  const pageConsole = createLogger('renderer', { sink: () => {} })
  const studioWindows = createStudioWindows({
    runtime,
    events,
    settings,
    appDir,
    dataFile,
    isDev,
    quitsWithLastWindow,
    onConsole(level, text, host) {
      pageConsole[level](text)
      debugLog.push('renderer', level, text, host)
    },
  })
  const { manager, openWindows } = studioWindows

  // The bridge asks what each page was made for, so the windows come before it.
  const bridge = createHostBridge({
    bridge: runtime.bridge,
    isStudioUrl: studioWindows.isStudioUrl,
    recordOf: studioWindows.pages.recordOf,
    logger: createLogger,
  })
  const clusters = createClusters({
    runtime,
    bridge,
    events,
    dataFile,
    isStudioUrl: studioWindows.isStudioUrl,
    releaseWindow: manager.release,
  })
  const agents = createAgents({
    runtime,
    bridge,
    events,
    settings,
    clusters,
    windows: studioWindows,
    appDir,
    env,
    dataFile,
    icon: unseen ? null : trayIconPath(platform, join(appDir, 'host/icons')),
  })
  const assistant = createAssistantWing({
    runtime,
    bridge,
    events,
    settings,
    clusters,
    agents,
    studioWindows,
    feedUrl: FEED_URL,
    appDir,
    dataFile,
    platform,
    env,
    home,
    facts: engines,
  })
  const { updater, surfaces, deepLinks } = createDesktop({
    runtime,
    bridge,
    events,
    windows: studioWindows,
    clusters,
    agentAccess: agents.access.controls,
    debugLog,
    appDir,
    platform,
    home,
    isDev,
    updatePreview: env.STUDIO_UPDATE_PREVIEW,
  })
  clusters.health.start()

  app.on('second-instance', (argv) => {
    const link = linkIn(argv)
    const main = manager.getMainWindow()
    if (link) deepLinks.handle(link)
    else if (main) main.focus()
    // Only windows that pages opened are left, as a console.
    else openWindows.reopen()
  })
  app.on('open-url', deepLinks.handle)
  app.on('before-quit', openWindows.quitBegins)
  app.on('will-quit', (waitFor) => {
    // Engines work at the operator's cost: none outlives the studio.
    waitFor(assistant.stop())
    agents.stop()
    clusters.health.stop()
    clusters.sync.stop()
    updater.stop()
    clusters.sessions.stop()
    surfaces.stop()
  })
  app.on('all-closed', () => quitsWithLastWindow && app.quit())

  await app.ready().catch(giveUp)

  assistant.start()
  clusters.openVault()
  losses.push(...lostSignIns(clusters.vault))

  // A page's first request must already find both, so they come before any window.
  runtime.net.grants((url, page) => grantFor(url, studioWindows.pages.recordOf(page)))
  createLogger('cors').info('cluster CORS grant active for windows on their own cluster')
  runtime.net.serve(createAppScheme(join(appDir, 'dist')))

  openWindows.reopen()
  runtime.menus.setAbout([
    productName,
    version,
    '© Kelm. All rights reserved.',
    'The visual flow editor and administration studio for Kelm clusters.',
  ])
  surfaces.refresh()
  void agents.access.restore()
  if (!unseen) {
    app
      .registerScheme(SCHEME)
      .catch((error: unknown) => log.warn(`${SCHEME} links do not open the studio:`, messageOf(error)))
  }
  const main = manager.getMainWindow()!
  manager.whenLoaded(main, () => {
    void tellLosses(losses, { dialogs: runtime.dialogs, settings, folder: dataDir, win: main })
    // A window that is still loading would cover the question that a link can ask.
    deepLinks.start(process.argv)
    if (!unseen) surfaces.startTray()
  })
  app.on('activate', () => {
    if (windows.all().length === 0) manager.createWindow()
  })
}
