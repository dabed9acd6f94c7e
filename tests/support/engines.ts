import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { bearerFrom } from '../../host/agents/mcp/guards'
import { createRequestHandler } from '../../host/agents/mcp/http'
import { createProtocol } from '../../host/agents/mcp/protocol'
import { claudeEngine } from '../../host/assistant/engines/claude/engine'
import type { EngineEvent, Environment, RunningModel, Spawn } from '../../host/assistant/engines/contract'
import { createLocator } from '../../host/assistant/engines/locator'
import { spawnProgram } from '../../host/assistant/engines/program'
import { runCommand } from '../../host/assistant/engines/run-command'
import { endLater, newDataDir, until } from './studio'

export const TOKEN = 'an-invented-grant'
const log = { info() {}, warn() {}, error() {} }

/** The studio's tool route, as small as it can be: one tool, behind the token. */
export async function startRoute() {
  const calls: unknown[] = []
  const { handle } = createProtocol({
    listTools: async () => [
      {
        name: 'studio_look',
        description: 'Looks at a blueprint.',
        inputSchema: { type: 'object', properties: { title: { type: 'string' } } },
      },
    ],
    async callTool(_, name, args) {
      calls.push([name, args])
      return { content: [{ type: 'text', text: 'Orders has 3 blocks.' }] }
    },
    serverInfo: { name: 'studio', version: '1' },
  })
  const portFor = (): number => (server.address() as AddressInfo).port
  const server = createServer(
    createRequestHandler({
      handle,
      authenticate: ({ headersDistinct }) =>
        bearerFrom(headersDistinct) === TOKEN ? { subject: null } : { refuse: 401 },
      portFor,
      log,
    }),
  )
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  endLater(() => {
    server.closeAllConnections()
    server.close()
  })
  return { url: `http://127.0.0.1:${portFor()}/chat`, calls }
}

/** A program that runs as Claude Code. */
export interface Program {
  name: string
  file: string
  /** The maker's own, which asks a model. `npm run engines` installs it, and seals it off. */
  isReal: boolean
}
const installed = process.env.KELM_ENGINES?.split(':') ?? []
export const PROGRAMS: Program[] = [
  { name: 'the stand-in', file: join(import.meta.dirname, '../../build/scripted-claude.js'), isReal: false },
  ...installed.map((file) => ({
    name: file.split('/').find((part) => part.startsWith('claude-'))!,
    file,
    isReal: true,
  })),
]

/** Starts the program as the studio does; the stand-in is a script of Node. `more`: variables beside the studio's. */
const spawnWith =
  (more: Environment): Spawn =>
  (file, args, { cwd, env }) => {
    const [program, ...first] = file.endsWith('.js') ? [process.execPath, file] : [file]
    return spawnProgram(program!, [...first, ...args], { cwd, env: { ...env, ...more } })
  }

/** The program where the studio looks for it, taken for the maker's own. */
export async function locate({ file }: Program, more: Environment) {
  const home = newDataDir()
  const locator = createLocator({
    install: { ...claudeEngine.install, candidates: () => [join(home, 'nowhere'), file] },
    home,
    env: { HOME: home, ...more },
    exec: (program, args, options) =>
      program.endsWith('.js')
        ? runCommand(process.execPath, [program, ...args], options)
        : runCommand(program, args, options),
    verify: async () => true,
    platforms: [process.platform],
  })
  const found = await locator.locate()
  const engine = found.state === 'found' && found.checked ? found : null
  const catalog = claudeEngine.createCatalog({
    spawn: spawnWith(more),
    engine: async () => engine,
    cwd: newDataDir(),
    parentEnv: { HOME: home },
    log,
  })
  return { found, isSignedIn: engine !== null && (await locator.signedIn(engine.path)), catalog }
}

/**
 * Holds a conversation with the program, in a folder of its own. `more`: variables that the studio doesn't give it;
 * `without`: arguments that it does.
 */
export function startConversation(
  { file }: Program,
  url: string,
  { more = {}, without = [] }: { more?: Environment; without?: readonly string[] } = {},
) {
  const home = newDataDir()
  const dir = join(newDataDir(), 'conv-0123456789abcdef')
  const [workspace, pluginDir] = [join(dir, 'workspace'), join(home, 'plugin')]
  mkdirSync(workspace, { recursive: true })
  mkdirSync(join(pluginDir, '.claude-plugin'), { recursive: true })
  writeFileSync(
    join(pluginDir, '.claude-plugin/plugin.json'),
    '{"name":"kelm","version":"1.0.0","description":"Kelm."}',
  )
  writeFileSync(join(workspace, 'orders.blueprint'), 'title = "Orders"\n')

  const events: EngineEvent[] = []
  const heard = { verified: [] as RunningModel[], refused: [] as string[], exits: [] as (number | null)[], errors: 0 }
  const started: string[] = []
  const session = claudeEngine.session({
    spawn(program, args, options) {
      started.push(...args)
      return spawnWith(more)(
        program,
        args.filter((arg) => !without.includes(arg)),
        options,
      )
    },
    binary: file,
    version: '',
    tools: null,
    keepFeatures: [],
    allowItems: [],
    dir,
    workspace,
    routeUrl: url,
    token: TOKEN,
    pluginDir,
    model: 'sonnet',
    effort: 'high',
    preamble: 'You help in Kelm Studio.',
    parentEnv: { HOME: home, USER: 'operator', LANG: 'C.UTF-8' },
    log,
    on: {
      verified: (running) => heard.verified.push(running),
      refused(reason) {
        heard.refused.push(reason)
        session.kill()
      },
      choice() {},
      events: (some) => events.push(...some),
      ask: async () => ({ approved: false, declined: false, features: null }),
      stderr() {},
      error: () => heard.errors++,
      exit: (code) => heard.exits.push(code),
    },
  })
  session.start()
  endLater(async () => {
    session.kill()
    await until(() => heard.exits.length)
  })
  const turns = (): number => events.filter(({ type }) => type === 'turn-done').length
  return {
    session,
    events,
    heard,
    /** All arguments that the program was started with. */
    started,
    home,
    dir,
    workspace,
    /** Answers what the turn told, once it is over or the program has ended. */
    async say(...script: string[]): Promise<EngineEvent[]> {
      const [from, before] = [events.length, turns()]
      session.send(script.join('\n'))
      await until(() => turns() > before || heard.exits.length)
      return events.slice(from)
    },
  }
}

export const textOf = (events: EngineEvent[]): string =>
  events.map((event) => (event.type === 'text' ? event.text : '')).join('')
