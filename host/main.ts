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
import { createDeepLinks, linkIn } from './deep-links'
import { canConnect, createDevServer, devUrlFrom } from './dev-server'
import { createJsonFile } from './lib/json-file'
import { createLogger } from './lib/logger'
import { createOpenWindows } from './open-windows'
import { isAppSchemeUrl } from './request-host'
import { createSettings } from './settings'
import { hideToken } from './token-address'
import { createVault, registerVault } from './vault'
import { registerWindows } from './window-channels'
import { createWindowDiagnostics } from './window-diagnostics'
import { createWindowManager } from './window-manager'
import { createWindowState, isWindowStates } from './window-state'

// The composition root: every service is created here once, in order, and handed what it touches.

const { env } = process
const appDir = join(import.meta.dirname, '..')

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
  dataDir: resolve(env.KELM_STUDIO_DATA || dataFolder(productName, { platform: process.platform, env, home: homedir() })),
  appDir,
  headless: env.KELM_STUDIO_HEADLESS === '1' || undefined,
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
    ? createDevServer({ resolve: devUrlFrom(join(appDir, 'node_modules/.kelm-studio-dev.json')), reachable: canConnect })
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
  decorate: createWindowDiagnostics({ devServer, onConsole: (level, text) => pageConsole[level](text) }),
  onOpened() {
    openWindows.persist()
    broadcastOpenClusters()
  },
  onClosed({ page }) {
    devServer?.stop(page)
    openWindows.persist()
    broadcastOpenClusters()
  },
  onStayed: () => openWindows.quitCancelled(),
  openExternal: shell.openExternal,
  openLink: (link) => deepLinks.handle(link),
})

const registry = createClusterRegistry({ path: dataFile('clusters.json'), log: createLogger('cluster-registry') })
registerClusters(bridge, registry, () => {})
registerAppInfo(bridge, app)

const vaultLog = createLogger('vault')
const vault = createVault({ path: dataFile('sessions.json'), secrets: runtime.secrets, log: vaultLog })
registerCache(bridge, createBlueprintCache({ userDataPath: app.path('userData'), log: createLogger('cache') }))

const settings = createSettings({ path: dataFile('settings.json'), log: createLogger('settings') })
const openWindows = createOpenWindows({ settings, manager })
registerAbout(bridge, {
  aboutFor: () => aboutFacts({ app, process, osVersion: release() }),
  checkNow: () => false,
})
registerClusterProbe(bridge, createClusterProbe({ fetch, log: createLogger('cluster-probe') }))

const { broadcastOpenClusters } = registerWindows({
  bridge,
  manager,
  state: windowState,
  registry,
  windows,
  isStudioUrl,
  log: createLogger('window-manager'),
})
const deepLinks = createDeepLinks({
  isKnownHost: registry.knows,
  windows: manager,
  onPrompt(prompt) {
    const main = manager.getMainWindow()
    if (!main) return
    bridge.push(main.page, 'onDeepLinkPrompt', prompt)
    main.focus()
  },
  log: createLogger('deep-links'),
})

app.on('second-instance', (argv) => {
  const link = linkIn(argv)
  if (link) deepLinks.handle(link)
  else manager.getMainWindow()?.focus()
})
app.on('open-url', deepLinks.handle)
app.on('before-quit', openWindows.quitBegins)
app.on('all-closed', () => process.platform !== 'darwin' && app.quit())

await app.ready().catch(giveUp)

registerVault(bridge, vault, { onSave() {}, onRemove() {} }, vaultLog)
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
deepLinks.start(process.argv)
app.on('activate', () => {
  if (windows.all().length === 0) manager.createWindow()
})
