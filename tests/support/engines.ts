import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { bearerFrom } from '../../host/agents/mcp/guards'
import { createRequestHandler } from '../../host/agents/mcp/http'
import { ownProgramsOnly } from '../../host/agents/mcp/own-program'
import { createProtocol } from '../../host/agents/mcp/protocol'
import { claudeEngine } from '../../host/assistant/engines/claude/engine'
import { createCodexEngine } from '../../host/assistant/engines/codex/engine'
import type {
  Engine,
  ModelChoice,
  EngineEvent,
  EngineId,
  EngineQuestion,
  Environment,
  RunningModel,
  SessionOptions,
  Spawn,
} from '../../host/assistant/engines/contract'
import { createLocator } from '../../host/assistant/engines/locator'
import { spawnProgram } from '../../host/assistant/engines/program'
import { runCommand } from '../../host/assistant/engines/run-command'
import { endLater, newDataDir, until } from './studio'

export const TOKEN = 'an-invented-grant'
const log = { info() {}, warn() {}, error() {} }
const logInto = (lines: unknown[]) => {
  const write = (...said: unknown[]): void => void lines.push(said)
  return { info: write, warn: write, error: write }
}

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
  const server = ownProgramsOnly(
    createServer(
      createRequestHandler({
        handle,
        authenticate: ({ headersDistinct }) =>
          bearerFrom(headersDistinct) === TOKEN ? { subject: null } : { refuse: 401 },
        portFor,
        log,
      }),
    ),
  )
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  endLater(() => {
    server.closeAllConnections()
    server.close()
  })
  return { url: `http://127.0.0.1:${portFor()}/chat`, calls }
}

/** A program that runs as one of the engines. */
export interface Program {
  name: string
  id: EngineId
  file: string
  /** The maker's own, which asks a model. `npm run engines` installs it, and seals it off. */
  isReal: boolean
}
const installed = process.env.KELM_ENGINES?.split(':') ?? []
export const STAND_INS: Record<EngineId, Program> = {
  claude: standInFor('claude'),
  codex: standInFor('codex'),
}
export const PROGRAMS: Program[] = [
  ...Object.values(STAND_INS),
  ...installed.map((file) => {
    const name = file.split('/').find((part) => /^(?:claude|codex)-\d/.test(part))!
    return { name, id: name.split('-')[0] as EngineId, file, isReal: true }
  }),
]
function standInFor(id: EngineId): Program {
  const file = join(import.meta.dirname, `../../build/scripted-${id}.js`)
  return { name: `the stand-in for ${id}`, id, file, isReal: false }
}

/** As at the start of the application, with nothing learned. */
export const newEngine = ({ id }: Program): Engine => (id === 'claude' ? claudeEngine : createCodexEngine())

export interface Wishes {
  /** Where a real program finds its model. */
  modelUrl?: string
  engine?: Engine
  /** Arguments that the studio gives and the program doesn't get. */
  without?: readonly string[]
  /** The operator's account with Claude Code is a key in their own settings, and nothing else. */
  hasKeyInSettings?: boolean
  /** More lines of the operator's own configuration of Codex. */
  config?: string
  /** What the operator answers when the engine asks. */
  approves?: boolean
  options?: Partial<SessionOptions>
}

/**
 * Signs an operator in to the program, in their home folder. Answers the variables that keep a real one away from its
 * maker, whom it would tell of its work.
 */
function signIn(
  home: string,
  { id, isReal, file }: Program,
  { modelUrl = '', hasKeyInSettings, config = '' }: Wishes,
): Environment {
  if (id === 'claude') {
    const key = { ANTHROPIC_API_KEY: 'an-invented-key' }
    if (hasKeyInSettings) {
      mkdirSync(join(home, '.claude'))
      writeFileSync(join(home, '.claude/settings.json'), JSON.stringify({ env: key }))
    }
    const more = {
      ANTHROPIC_BASE_URL: modelUrl,
      ...(!hasKeyInSettings && key),
      DISABLE_TELEMETRY: '1',
      DISABLE_ERROR_REPORTING: '1',
      DISABLE_AUTOUPDATER: '1',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      // It would wait minutes for a limit to end.
      CLAUDE_CODE_MAX_RETRIES: '3',
    }
    return isReal ? more : {}
  }
  mkdirSync(join(home, '.codex'))
  const provider = `model_provider = "scripted"
check_for_update_on_startup = false
[analytics]
enabled = false
[feedback]
enabled = false
[model_providers.scripted]
name = "Scripted"
base_url = "${modelUrl}/v1"
wire_api = "responses"
requires_openai_auth = true
`
  writeFileSync(join(home, '.codex/config.toml'), (isReal ? provider : '') + config)
  if (isReal) {
    const options = { env: { HOME: home }, input: 'sk-an-invented-key-of-no-account\n', stdio: 'pipe' } as const
    execFileSync(file, ['login', '--with-api-key'], options)
  }
  return {}
}
function newOperator(program: Program, wishes: Wishes): { home: string; more: Environment } {
  const home = newDataDir()
  return { home, more: signIn(home, program, wishes) }
}

/** A home folder in which the programs lie where the studio looks for them. */
export function homeWith(programs: readonly Program[], modelUrl: string): string {
  const home = newDataDir()
  const folder = join(home, '.local/bin')
  mkdirSync(folder, { recursive: true })
  for (const program of programs) {
    const { id, file } = program
    const more = Object.entries(signIn(home, program, { modelUrl }))
    const command = file.endsWith('.js') ? [process.execPath, file] : [file]
    const lines = [
      '#!/bin/sh',
      ...more.map(([name, value]) => `export ${name}='${value}'`),
      `exec '${command.join("' '")}' "$@"`,
    ]
    writeFileSync(join(folder, id), lines.join('\n'), { mode: 0o755 })
  }
  return home
}

/** Starts the program as the studio does; the stand-in is a script of Node. `more`: variables beside the studio's. */
const spawnWith =
  (more: Environment): Spawn =>
  (file, args, { cwd, env }) => {
    const [program, ...first] = file.endsWith('.js') ? [process.execPath, file] : [file]
    return spawnProgram(program!, [...first, ...args], { cwd, env: { ...env, ...more } })
  }

/** The program where the studio looks for it, taken for the maker's own. */
export async function locate(program: Program, wishes: Wishes) {
  const { engine = newEngine(program) } = wishes
  const { home, more } = newOperator(program, wishes)
  const locator = createLocator({
    install: { ...engine.install, candidates: () => [join(home, 'nowhere'), program.file] },
    home,
    env: { HOME: home, ...more },
    exec: (file, args, options) =>
      file.endsWith('.js') ? runCommand(process.execPath, [file, ...args], options) : runCommand(file, args, options),
    verify: async () => true,
    platforms: [process.platform],
  })
  const found = await locator.locate()
  const usable = found.state === 'found' && found.checked ? found : null
  const catalog = engine.createCatalog({
    spawn: spawnWith(more),
    engine: async () => usable,
    cwd: newDataDir(),
    parentEnv: { HOME: home },
    log,
  })
  return { found, isSignedIn: usable !== null && (await locator.signedIn(usable.path)), catalog }
}

/** Arguments that mean nothing without the one after them. */
const WITH_VALUE = ['-c', '--disable']

/** Holds a conversation with the program, in a folder of its own. */
export function startConversation(program: Program, url: string, wishes: Wishes = {}) {
  const { engine = newEngine(program), without = [], approves = false, options = {} } = wishes
  const { home, more } = newOperator(program, wishes)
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
  const heard = {
    verified: [] as RunningModel[],
    chosen: [] as RunningModel[],
    refused: [] as string[],
    asked: [] as EngineQuestion[],
    exits: [] as (number | null)[],
    errors: 0,
  }
  const logged: unknown[] = []
  /** The arguments of each process. */
  const started: (readonly string[])[] = []
  const isGiven = (arg: string, at: number, args: readonly string[]): boolean =>
    !without.includes(arg) && !(WITH_VALUE.includes(arg) && without.includes(args[at + 1]!))
  const session = engine.session({
    spawn(file, args, place) {
      started.push(args)
      return spawnWith(more)(file, args.filter(isGiven), place)
    },
    binary: program.file,
    version: '1.2.3',
    tools: null,
    keepFeatures: [],
    allowItems: [],
    dir,
    workspace,
    routeUrl: url,
    token: TOKEN,
    pluginDir,
    ...(program.id === 'claude' ? { model: 'sonnet', effort: 'high' } : { model: null, effort: null }),
    preamble: 'You help in Kelm Studio.',
    parentEnv: { HOME: home, USER: 'operator', LANG: 'C.UTF-8' },
    log: logInto(logged),
    on: {
      verified: (running) => heard.verified.push(running),
      refused(reason) {
        heard.refused.push(reason)
        session.kill()
      },
      choice: (running) => heard.chosen.push(running),
      events: (some) => events.push(...some),
      async ask(question) {
        heard.asked.push(question)
        return { approved: approves, declined: !approves, features: null }
      },
      stderr() {},
      error: () => heard.errors++,
      exit: (code) => heard.exits.push(code),
    },
    ...options,
  })
  session.start()
  endLater(async () => {
    session.kill()
    await until(() => heard.exits.length)
  })
  const turns = (): number => events.filter(({ type }) => type === 'turn-done').length

  /** Answers what the turn told, once it is over or the program has ended. */
  async function sayWith(choice: ModelChoice | null, ...script: string[]): Promise<EngineEvent[]> {
    const [from, before] = [events.length, turns()]
    session.send(script.join('\n'), {}, choice)
    await until(() => turns() > before || heard.exits.length)
    return events.slice(from)
  }
  return {
    session,
    events,
    heard,
    logged,
    started,
    home,
    dir,
    workspace,
    sayWith,
    say: (...script: string[]) => sayWith(null, ...script),
  }
}

export const textOf = (events: EngineEvent[]): string =>
  events.map((event) => (event.type === 'text' ? event.text : '')).join('')
