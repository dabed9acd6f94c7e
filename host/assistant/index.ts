import type { AssistantEvent } from '#libs/assistant/events'
import { isObject, messageOf, textOf } from '#libs/values'
import type { DesktopRuntime, Page } from '#runtime/types'
import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { tmpdir, userInfo } from 'node:os'
import { basename, join } from 'node:path'
import type { Agents } from '../agents'
import { studioNote } from '../agents/instructions/instruction-notes'
import { windowsDirectory, windowsEnv, windowsParentEnv } from '../agents/process/windows-environment'
import type { Clusters } from '../clusters'
import type { HostEventHub } from '../lib/events'
import { createLogger } from '../lib/logger'
import { replaceFile } from '../lib/replace-file'
import type { Settings } from '../lib/settings'
import type { HostBridge } from '../lib/types'
import { createApprovalCards, type ApprovalCards, type ApprovalCardsOptions } from './approvals'
import { createAssistant } from './conversations/assistant'
import { createAttachments, FILE_EXTENSIONS } from './conversations/attachments'
import type { EngineEntry } from './conversations/engine-choice'
import { createSetup } from './engines/setup'
import { ENGINES, engineById } from './engines'
import type { Environment } from './engines/contract'
import { createLocator } from './engines/locator'
import { endWithHost, spawnProgram } from './engines/program'
import { runCommand } from './engines/run-command'
import { assemblePlugin, skillTexts } from './engines/skills'
import { createToolFeed } from './engines/tool-feed'
import { PUBLIC_KEY } from './engines/tool-list'
import { createWindowsVerifier } from './engines/windows-verifier'
import { createCanvasFlush } from './gate/canvas-flush'
import { jsonOf } from './gate/runs'
import { registerAssistant } from './register'
import { nudgeFor, registerAssistantWindow, tellOfList, type KnownPages, type WindowForAll } from './window'

const LIST_REFRESH_MS = 60 * 60_000
/** How long a question waits for the name of a blueprint. */
const TITLE_MS = 1000
/** No conversation grows so long, and to read more would hold up all windows. */
const MAX_RECORD_BYTES = 20_000_000
/** The AI core's skills, and those about tools that only the studio has. */
const SKILLS = ['packages/kelm-core-ai/.claude/skills', 'build/assistant-plugin/skills']

/** For a development host: engines where the product runs none, what vouches for their programs, and live clusters. */
export interface EngineFacts {
  platforms?: readonly NodeJS.Platform[]
  verify?(program: string): Promise<boolean>
  /** Whether people work with the cluster right now. */
  isLive?(cluster: string): boolean
  /** Added to what engines are told of the operator, as the address of a scripted model. */
  env?: Environment
}

/** What engines are told of the operator, and never more of the studio's own environment. */
function operatorEnv(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, home: string): Environment {
  if (platform !== 'win32')
    return { HOME: home, USER: userInfo().username, TMPDIR: tmpdir(), LANG: env.LANG || 'en_US.UTF-8' }
  try {
    return windowsParentEnv({ env, windowsDir: windowsDirectory(), home })
  } catch {
    // No engine starts without the Windows folder.
    return { HOME: home }
  }
}

/** With what an engine's program is asked for its version and its sign-in. */
function queryEnv(platform: NodeJS.Platform, operator: Environment): Environment {
  if (platform !== 'win32') {
    const { HOME = '', USER = '' } = operator
    return { HOME, USER, PATH: '/usr/bin:/bin:/usr/sbin:/sbin', LANG: 'en_US.UTF-8' }
  }
  try {
    return windowsEnv({ ...operator })
  } catch {
    return {}
  }
}

/** The Assistant, with the machine that it works on. */
export function createAssistantWing({
  runtime,
  bridge,
  events,
  settings,
  clusters: { cache, registry, vault, sessionFollowers },
  agents: { agentHost },
  studioWindows: { pages, addressOf, manager, assistant: window },
  feedUrl,
  appDir,
  dataFile,
  platform,
  env,
  home,
  facts = {},
}: {
  runtime: Pick<DesktopRuntime, 'app' | 'bridge' | 'windows' | 'dialogs' | 'notifications' | 'shell' | 'net'>
  bridge: HostBridge
  events: HostEventHub
  settings: Settings
  clusters: Pick<Clusters, 'cache' | 'registry' | 'vault' | 'sessionFollowers'>
  agents: Pick<Agents, 'agentHost'>
  studioWindows: Pick<ApprovalCardsOptions, 'addressOf'> & {
    pages: Pick<ApprovalCardsOptions, 'createView'> & KnownPages
    manager: Parameters<typeof nudgeFor>[0]['manager']
    assistant: WindowForAll & Pick<ApprovalCardsOptions, 'isShown'>
  }
  /** Of the updates: the list of engines' tools lies beside them. */
  feedUrl: string
  appDir: string
  dataFile(name: string): string
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  home: string
  facts?: EngineFacts
}) {
  const { app, windows, dialogs, notifications, shell, net } = runtime
  const log = createLogger('assistant')
  const parentEnv = { ...operatorEnv(platform, env, home), ...facts.env }
  const pluginDir = app.packaged
    ? join(app.path('resources'), 'kelm-instructions/plugin')
    : assemblePlugin(
        dataFile('assistant-plugin'),
        SKILLS.map((folder) => join(appDir, folder)).filter((folder) => existsSync(folder)),
        log,
      )
  const probeDir = dataFile('assistant-probe')
  mkdirSync(probeDir, { recursive: true, mode: 0o700 })

  const toolFeed = createToolFeed({
    fetch: net.fetch,
    baseUrl: feedUrl,
    keptAt: dataFile('engine-tools.json'),
    floorFor: (id) => engineById(id)?.install.versions ?? null,
    log: createLogger('engine-tools'),
  })
  const windowsDir = platform === 'win32' ? windowsDirectory() : null
  const engines = ENGINES.map((engine): EngineEntry => {
    const { install } = engine
    const setup = createSetup(
      createLocator({
        ...(platform === 'win32' && createWindowsVerifier({ install, windowsDir, exec: runCommand })),
        install,
        home,
        env: { ...queryEnv(platform, parentEnv), ...facts.env },
        exec: runCommand,
        policy: () => toolFeed.slice(engine.id),
        platform,
        platforms: facts.platforms,
        ...(facts.verify && { verify: facts.verify }),
      }),
    )
    const asked = { spawn: spawnProgram, engine: setup.engine, cwd: probeDir, parentEnv, log }
    return { engine, setup, catalog: engine.createCatalog(asked) }
  })

  const pagesOn = (cluster: string): Page[] =>
    pages.all().filter((page) => !page.destroyed && pages.recordOf(page)?.cluster === cluster)
  const listChanged = tellOfList(bridge, pages)
  events.on('clusters-changed', () => listChanged())
  const canvases = createCanvasFlush<Page>({
    // No canvas stands in the Assistant's window.
    send: (cluster, request) =>
      pagesOn(cluster).filter(
        (page) => pages.recordOf(page)?.kind === 'studio' && bridge.push(page, 'onAssistantCanvasFlush', request),
      ),
    log,
  })

  /** Who was signed in last: a session may be gone before its conversations are. */
  const users = new Map<string, { user: string; username: string }>()
  function userOf(cluster: string) {
    const now = vault.userOf(cluster)
    if (now.user || now.username) users.set(cluster, now)
    return users.get(cluster) ?? now
  }

  const blueprintTitle = async (cluster: string, guid: string): Promise<string | null> =>
    (await cache.get(cluster, guid).catch(() => null))?.title || null

  /** For questions. Of a blueprint that was made a moment ago there is no copy yet. */
  async function askTitle(cluster: string, guid: string): Promise<string | null> {
    const known = await blueprintTitle(cluster, guid)
    if (known) return known
    const signal = AbortSignal.timeout(TITLE_MS)
    const said = await agentHost.callTool(cluster, 'get_blueprint', { guid }, { signal }).then(jsonOf, () => null)
    return isObject(said) ? textOf(said.title) : null
  }

  const attachments = createAttachments({ dir: dataFile('assistant-attachments'), log })
  const pickFiles = (page: Page): Promise<string[]> =>
    dialogs.open(
      {
        title: 'Attach files',
        button: 'Attach',
        multiple: true,
        filters: [{ name: 'Images, PDFs and text', extensions: FILE_EXTENSIONS }],
      },
      windows.of(page) ?? undefined,
    )

  /** Where the operator is asked. They come after the Assistant, which takes the answers. */
  const surfaces: Pick<ApprovalCards, 'offer' | 'settled'>[] = []
  const assistant = createAssistant({
    agentHost,
    engines,
    settings,
    spawn: spawnProgram,
    parentEnv,
    pluginDir,
    instructionNotes: [...new Set(skillTexts(pluginDir).map((text) => studioNote(text, 'chat')))].join(''),
    appVersion: app.version,
    clusterDirFor: (cluster) => dataFile(join('clusters', cluster)),
    userOf,
    broadcast(cluster: string, event: AssistantEvent) {
      if (event.type === 'approval-needed') surfaces.forEach((cards) => cards.offer(cluster, event.approval))
      for (const page of pagesOn(cluster)) bridge.push(page, 'onAssistantEvent', event)
      listChanged(event)
      // After the pages: they close the gap while the card fades.
      if (event.type === 'approval-settled') surfaces.forEach((cards) => cards.settled(event.id))
    },
    toolListFor: toolFeed.slice,
    refreshToolList: toolFeed.refresh,
    listUpdates: PUBLIC_KEY !== null,
    beforeWrite: canvases.flush,
    attachments,
    blueprintTitle,
    recordFiles: {
      mkdir: (path) => void mkdirSync(path, { recursive: true, mode: 0o700 }),
      writeFile: (path, text) => replaceFile(path, text, 0o600),
      readFile(path) {
        if (statSync(path).size > MAX_RECORD_BYTES) throw new Error(`${basename(path)} is too large`)
        return readFileSync(path, 'utf8')
      },
      readdir: (path) => readdirSync(path),
      remove: (path) => rmSync(path, { force: true }),
    },
    files: {
      mkdir: async (path) => void (await mkdir(path, { recursive: true, mode: 0o700 })),
      remove: (path) => rm(path, { recursive: true, force: true }),
    },
    log,
  })

  const cards = createApprovalCards({
    runtime,
    createView: pages.createView,
    isShown: window.isShown,
    addressOf,
    windowFor: manager.windowFor,
    notify: (page, notice) => bridge.push(page, 'onAssistantApprovalCard', notice),
    answer: assistant.answer,
    isLive: facts.isLive,
    startWithoutAsking: (cluster) => assistant.setAutoStart(cluster, true),
    planOf: assistant.planOf,
    titleOf: assistant.titleOf,
    leadOf: assistant.leadOf,
    blueprintTitle: askTitle,
    log,
  })
  surfaces.push(
    cards,
    nudgeFor({ notifications, windows, window, manager, registry, pages, isOver: cards.isOver, log }),
  )
  registerAssistantWindow(bridge, { window, registry, vault, list: assistant.list })
  events.on('assistant-shown', ({ page, isShown }) => {
    cards.pageShown(page, isShown)
    bridge.push(page, 'onAssistantViewShown')
  })

  /** The sign-in of each engine that was begun last. Its program waits for the operator, who may never come. */
  const signIns = new Map<string, ChildProcess>()
  async function setUp(action: 'install' | 'sign-in', id: string): Promise<boolean> {
    const entry = engines.find(({ engine }) => engine.id === id)
    if (!entry) return false
    const { name, dialogs: boxes, install } = entry.engine
    const { title, message, detail, button } = boxes[action]
    const buttons = ['Cancel', button]
    const { button: pressed } = await dialogs.message({ kind: 'info', title, message, detail, buttons, cancelId: 0 })
    if (pressed !== 1) return false
    if (action === 'install') await shell.openExternal(install.installUrl)
    else {
      entry.setup.forgetSignIn()
      const program = await entry.setup.locate()
      const options = { env: queryEnv(platform, parentEnv), stdio: 'ignore', windowsHide: true } as const
      if (!program) return true
      signIns.get(id)?.kill()
      const signIn = spawn(program, install.signInArgs, options)
      signIn.on('error', (error) => log.warn(`could not start the ${name} sign-in:`, messageOf(error)))
      endWithHost(signIn)
      signIns.set(id, signIn)
    }
    return true
  }

  registerAssistant(bridge, {
    assistant,
    canvases,
    setUp,
    offerSlot: cards.slot,
    prepareCard: cards.prepare,
    attachments,
    pickFiles,
  })
  sessionFollowers.push({
    saved: (host) => void assistant.teardown(host),
    removed: (host) => void assistant.teardown(host),
    forget(host, by) {
      // Who signed out before the studio was killed was never seen in this run.
      users.set(host, by)
      assistant.forget(host)
    },
  })

  let refreshing: NodeJS.Timeout | undefined
  return {
    assistant,
    /** To be called when the runtime is ready: the list is fetched the way that the browser goes. */
    start() {
      void toolFeed.refresh()
      refreshing = setInterval(toolFeed.refresh, LIST_REFRESH_MS).unref()
    },
    /** Answers when no engine runs any more. */
    async stop(): Promise<void> {
      clearInterval(refreshing)
      cards.stop()
      await assistant.stopAll()
    },
  }
}
