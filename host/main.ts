import { homedir, release } from 'node:os'
import { join, resolve } from 'node:path'
import { messageOf } from '#libs/values'
import { createDesktopRuntime } from '#runtime/index'
import { productName, version } from '../package.json'
import { aboutFacts, registerAbout, registerAppInfo } from './app-info'
import { APP_ORIGIN, createAppScheme } from './app-scheme'
import { createHostBridge } from './bridge'
import { createBlueprintCache } from './cache/blueprint-cache'
import { registerCache } from './cache/register'
import { grantFor } from './cluster-grants'
import { createClusterProbe, registerClusterProbe } from './cluster-probe'
import { createClusterRegistry, registerClusters } from './clusters'
import { dataFolder } from './data-folder'
import { createDebugLog } from './debug-log/debug-log'
import { registerDebugLog } from './debug-log/register'
import { createDeepLinks, linkIn, SCHEME } from './deep-links'
import { canConnect, createDevServer, devUrlFrom } from './dev-server'
import { createHealthPoll, hostsOnScreen } from './health-poll'
import { createJsonFile } from './lib/json-file'
import { attachSink, createLogger } from './lib/logger'
import { createNotifications, registerNotifications } from './notifications'
import { createOpenWindows } from './open-windows'
import { isAppSchemeUrl } from './request-host'
import { createSessionFollowers } from './session-followers'
import { createSessionImport } from './session-import'
import { createSettings } from './settings'
import { createShareDoorbell, createShareInbox, shareFolder } from './share'
import { createSurfaces } from './surfaces'
import { hideToken } from './token-address'
import { startUpdater } from './updater/start'
import { createVault, registerVault } from './vault'
import { registerWindows } from './window-channels'
import { createWindowDiagnostics } from './window-diagnostics'
import { createWindowManager } from './window-manager'
import { createWindowState, isWindowStates } from './window-state'

// The composition root: every service is created here once, in order, and handed what it touches.

const { env, platform } = process
const appDir = join(import.meta.dirname, '..')
const home = homedir()
/** Tests run it so: it must neither take the links away from the real one nor show an icon. */
const unseen = env.KELM_STUDIO_HEADLESS === '1'

// Before any service, so that the log holds the whole run.
const debugLog = createDebugLog({ home })
attachSink(debugLog.push)

const log = createLogger('runtime')
// One service's slip must not take down the windows in which people work.
process.on('unhandledRejection', (error) => log.error('unexpected failure:', messageOf(error)))
const giveUp = (error: unknown): never => {
  log.error(`${productName} could not start:`, messageOf(error))
  process.exit(1)
}

const runtime = createDesktopRuntime({
  name: productName,
  version,
  dataDir: resolve(env.KELM_STUDIO_DATA || dataFolder(productName, { platform, env, home })),
  appDir,
  font: join(appDir, 'node_modules/@fontsource-variable/ibm-plex-sans/files/ibm-plex-sans-latin-wght-normal.woff2'),
  headless: unseen || undefined,
  browser: env.KELM_STUDIO_BROWSER,
  debugPort: env.KELM_STUDIO_DEBUG_PORT ? Number(env.KELM_STUDIO_DEBUG_PORT) : undefined,
  log: (...parts) => log.warn(hideToken(parts.map(String).join(' '))),
})
const { app, windows, dialogs, shell } = runtime
const dataFile = (name: string): string => join(app.path('userData'), name)

// First of all, since everything below touches files that a running studio is using.
if (!(await app.lock().catch(giveUp))) process.exit()

const devServer =
  env.NODE_ENV === 'development'
    ? createDevServer({
        resolve: devUrlFrom(join(appDir, 'node_modules/.kelm-studio-dev.json')),
        reachable: canConnect,
      })
    : null
const isStudioUrl = (url: string): boolean => isAppSchemeUrl(url) || devServer?.serves(url) === true

const bridge = createHostBridge({
  bridge: runtime.bridge,
  isStudioUrl,
  recordOf: (page) => manager.hostOf(page),
  logger: createLogger,
})

const pageConsole = createLogger('renderer', { sink: () => {} })
const windowState = createWindowState({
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
  state: windowState,
  log: createLogger('window-manager'),
  isStudioUrl,
  load({ page }, route) {
    if (devServer) devServer.load(page, route)
    else void page.load(APP_ORIGIN + (route || '/'))
  },
  navigate: ({ page }, route) => bridge.push(page, 'onWindowNavigate', { route }),
  decorate: createWindowDiagnostics({
    devServer,
    isStudioUrl,
    onSignInFailed: (win, url, failure) => manager.signInFailed(win, url, failure),
    onConsole(level, text, host) {
      pageConsole[level](text)
      debugLog.push('renderer', level, text, host)
    },
  }),
  onOpened() {
    surfaces.refresh()
    openWindows.persist()
    broadcastOpenClusters()
  },
  onClosed({ page }) {
    devServer?.stop(page)
    surfaces.refresh()
    openWindows.persist()
    broadcastOpenClusters()
  },
  onStayed: () => openWindows.quitCancelled(),
  openExternal: shell.openExternal,
  openLink: (link) => deepLinks.handle(link),
})

const registry = createClusterRegistry({ path: dataFile('clusters.json'), log: createLogger('cluster-registry') })
const savedHosts = (): string[] => registry.list().map(({ host }) => host)
/** A cluster that is removed later in the run stays hidden in the reports of others. */
const noteSavedClusters = (): void => debugLog.noteHosts(savedHosts())
const clustersChanged = (): void => {
  noteSavedClusters()
  surfaces.refresh()
}
noteSavedClusters()
registerClusters(bridge, registry, clustersChanged)
registerAppInfo(bridge, app)

const vaultLog = createLogger('vault')
const vault = createVault({ path: dataFile('sessions.json'), secrets: runtime.secrets, log: vaultLog })
const sessions = createSessionFollowers([])
const cache = createBlueprintCache({ userDataPath: app.path('userData'), log: createLogger('cache') })
void cache.clearKilledWrites()
registerCache(bridge, cache)

const settings = createSettings({ path: dataFile('settings.json'), log: createLogger('settings') })
const quitsWithLastWindow = platform !== 'darwin'
const openWindows = createOpenWindows({
  settings,
  manager,
  quitsWithLastWindow,
})

const updater = startUpdater({
  runtime,
  bridge,
  preview: env.STUDIO_UPDATE_PREVIEW,
  ownsContents: manager.ownsContents,
  onItemChanged: () => surfaces.refresh(),
  log: createLogger('updater'),
})
const aboutFor = () => aboutFacts({ app, process, osVersion: release() })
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

const probe = createClusterProbe({ fetch, log: createLogger('cluster-probe') })
registerClusterProbe(bridge, probe)
const notifications = createNotifications({
  banners: runtime.notifications,
  windows,
  focusCluster: manager.focusCluster,
  setBadge: app.setBadge,
  log: createLogger('notifications'),
})
registerNotifications(bridge, notifications)
const health = createHealthPoll({
  // Also a first verdict, which is no change yet, shows in the tray.
  probe: (host) => probe(host).finally(() => surfaces.refresh()),
  hosts: () => hostsOnScreen(windows),
  onChange({ host, ok }) {
    const body = ok ? 'Cluster is reachable again.' : 'Cluster became unreachable.'
    notifications.notify({ type: 'health', host, title: host, body, count: 0, critical: false })
  },
  log: createLogger('health'),
})
health.start()
const surfaces = createSurfaces({
  runtime,
  appDir,
  bridge,
  manager,
  registry,
  cache,
  updater,
  health,
  isDev: devServer !== null,
})

const { broadcastOpenClusters } = registerWindows({
  bridge,
  manager,
  state: windowState,
  registry,
  windows,
  onRouteSaved: surfaces.routeSaved,
  log: createLogger('window-manager'),
})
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
    onRemembered: clustersChanged,
    log: createLogger('handoff'),
  }),
  onShare: createShareDoorbell({
    inbox: createShareInbox({ folder: shareFolder(home), log: shareLog }),
    manager,
    dialogs,
    openLink: (link) => deepLinks.handle(link),
    log: shareLog,
  }),
  log: createLogger('deep-links'),
})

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
app.on('will-quit', () => {
  health.stop()
  updater.stop()
  sessions.stop()
  surfaces.stop()
})
app.on('all-closed', () => quitsWithLastWindow && app.quit())

await app.ready().catch(giveUp)

vault.renew()
registerVault(bridge, vault, sessions, vaultLog)
vaultLog.info('status:', JSON.stringify(vault.status()))

// A page's first request must already find both, so they come before any window.
runtime.net.grants(grantFor)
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
if (!unseen) {
  app
    .registerScheme(SCHEME)
    .catch((error: unknown) => log.warn(`${SCHEME} links do not open the studio:`, messageOf(error)))
}
manager.whenLoaded(manager.getMainWindow()!, () => {
  // A window that is still loading would cover the question that a link can ask.
  deepLinks.start(process.argv)
  if (!unseen) surfaces.startTray()
})
app.on('activate', () => {
  if (windows.all().length === 0) manager.createWindow()
})
