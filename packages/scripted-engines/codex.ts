/*
 * Speaks JSON messages line by line over stdin and stdout as an app server, and plays the script
 * found in a turn's message. A line from the client is either a request, answered through a table
 * of methods, or the reply to something asked here, such as an approval. Starting a turn answers
 * at once and runs the steps afterwards, reporting them as items that start and complete. The
 * current turn's id is shared state: steps compare it with the one they began under, so a turn
 * that has ended starts no further steps. Settings from the arguments and a line in the operator's
 * configuration decide what is reported as switched on.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { runInNewContext } from 'node:vm'
import { createMemory, piecesOf, splitOnce, stepsIn, WORDS } from './script'
import { askServer } from './tool-server'
import { troubleWith, write } from './trouble'
import type { Does } from './trouble'

// A stand-in for Codex: the same arguments, the same messages. What it has on it works out from its own arguments and the
// operator's configuration, so whoever forgets to switch something off hears of it. It needs no account and no network.

const VERSION = '0.177.4'
const MODEL = 'gpt-6.3-astra'

const { values: given, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    version: { type: 'boolean' },
    disable: { type: 'string', multiple: true, default: [] },
    config: { type: 'string', short: 'c', multiple: true, default: [] },
  },
})
const settings = new Map(
  given.config.map((setting) => {
    // Splits at the first equals sign, so a value may contain more of them. The value keeps its
    // quotes: web_search="disabled" is stored under web_search with the quotes included. When a
    // key is given twice, the later one wins.
    const at = setting.indexOf('=')
    return [setting.slice(0, at), setting.slice(at + 1)]
  }),
)
/**
 * For settings that hold quoted text: parsing takes the quotes off. A bare word would throw here,
 * so flags such as true and false are compared as raw text elsewhere.
 */
const textIn = (setting: string): string => JSON.parse(settings.get(setting) ?? '""')

/** The operator's own. A line `trouble = "..."` has the start go wrong: "never", "stays-on", "loads-more", "signed-out". */
const configPath = join(process.env.HOME ?? '.', '.codex/config.toml')
const config = existsSync(configPath) ? readFileSync(configPath, 'utf8') : ''
const trouble = /^trouble = "(.*)"$/m.exec(config)?.[1]

// What it has on.

interface Feature {
  name: string
  displayName?: string
  description?: string
}
const FEATURES: Feature[] = [
  ...['shell_tool', 'multi_agent', 'hooks', 'plugins', 'view_image', 'code_mode_host'].map((name) => ({ name })),
  { name: 'pets', displayName: 'Pets', description: 'A companion – for long turns' },
]
/** Whatever its arguments say. */
const ALWAYS_ON = ['unified_exec', 'daemon_updates']
/**
 * Whoever disables a feature sees it off, unless the operator's configuration asks for the trouble
 * "stays-on", which makes the arguments count for nothing here.
 */
const isOn = (name: string): boolean => !given.disable.includes(name) || trouble === 'stays-on'

function features({ cursor }: Params): object {
  // Ten entries come out of this, in two pages of five. The first ends with view_image, so a
  // client that ignores nextCursor misses code_mode_host, pets and the two that are on regardless.
  const all = [
    ...FEATURES.map((feature) => ({ ...feature, stage: 'stable', enabled: isOn(feature.name) })),
    ...ALWAYS_ON.map((name) => ({ name, stage: 'stable', enabled: true })),
    { name: 'long_gone', stage: 'removed', enabled: true },
  ]
  // Whatever cursor comes back stands for the second page, which has no nextCursor and so ends the
  // listing.
  return cursor ? { data: all.slice(5) } : { data: all.slice(0, 5), nextCursor: 'more' }
}

const askStudio = (method: string, params?: object) => {
  // The setting holds the name of an environment variable, not the token itself, so the token has
  // to be in this process's environment.
  const token = process.env[textIn('mcp_servers.studio.bearer_token_env_var')]
  return askServer(textIn('mcp_servers.studio.url'), { authorization: `Bearer ${token}` }, method, params)
}

/**
 * Takes the names from the table headers of the operator's configuration. A server counts as
 * enabled until an argument sets its enabled to false; an "enabled" line in the configuration
 * itself is not looked at.
 */
const operatorsServers = [...config.matchAll(/^\[mcp_servers\.(.+)\]$/gm)].map(([, name]) => ({
  name: name!,
  enabled: settings.get(`mcp_servers.${name}.enabled`) !== 'false',
}))

async function servers({ threadId }: Params): Promise<object> {
  // Any of them may take a minute to start.
  if (operatorsServers.some(({ enabled }) => enabled)) return hang()
  const data: object[] = []
  // Shows up only when the client asks about a thread, so a check made before the thread starts
  // finds nothing amiss.
  if (trouble === 'loads-more' && threadId) data.push({ name: 'late', tools: {} })
  if (settings.has('mcp_servers.studio.url')) {
    // A studio that can't be reached must not fail the request: it becomes null here, and is then
    // listed without tools but with toolsError.
    const listed = await askStudio('tools/list').catch(() => null)
    const tools = Object.fromEntries((listed?.tools ?? []).map((tool) => [tool.name, tool]))
    data.push({ name: 'studio', tools, toolsError: listed ? null : 'It does not answer.' })
  }
  return { data, nextCursor: null }
}

const startThread = ({ cwd, approvalPolicy, approvalsReviewer, ephemeral }: Params): object => {
  // Compares the raw text. The network therefore counts as open until it is set to exactly false,
  // and the temporary folders count as writable until their settings are exactly true.
  const isSet = (name: string, value: string): boolean => settings.get(`sandbox_workspace_write.${name}`) === value
  return {
    thread: { id: THREAD, ephemeral },
    model: MODEL,
    cwd,
    approvalPolicy,
    approvalsReviewer,
    sandbox: {
      type: 'workspaceWrite',
      writableRoots: [],
      networkAccess: !isSet('network_access', 'false'),
      excludeTmpdirEnvVar: isSet('exclude_tmpdir_env_var', 'true'),
      excludeSlashTmp: isSet('exclude_slash_tmp', 'true'),
    },
  }
}

// What it does by the script in a message.

// oxlint-disable-next-line typescript/no-explicit-any
type Params = Record<string, any>

const THREAD = 'thread-1'
let lastId = 0
/**
 * Turns and items share one counter, so their numbers run on across kinds: the first turn is
 * turn-1, and its first item is item-2.
 */
const newId = (what: string): string => `${what}-${++lastId}`
const notify = (method: string, params: object): void => write({ method, params: { threadId: THREAD, ...params } })
const hang = (): Promise<never> => new Promise(() => {})

const asked = new Map<unknown, (result: Params) => void>()
function ask(method: string, params: object): Promise<Params> {
  // The size of the map serves as the next id: 0, then 1, then 2. That keeps ids unique only
  // because entries stay in the map after they are answered; deleting them would hand out an id
  // twice.
  const id = asked.size
  write({ id, method, params: { threadId: THREAD, ...params } })
  return new Promise((answered) => void asked.set(id, answered))
}

/** A step of the turn, from its start to its end. */
async function item(type: string, fields: object, run: (id: string) => unknown): Promise<void> {
  const id = newId('item')
  notify('item/started', { item: { id, type, ...fields } })
  // What the run returns is laid over the fields that the item started with, which is how a status
  // or the final text gets into the completed item. If it returns nothing, the fields stay as they
  // were.
  const ended = await run(id)
  notify('item/completed', { item: { id, type, ...fields, ...(ended as object) } })
}

const message = (text: string, pieces: string[]): Promise<void> =>
  item('agentMessage', { text: '' }, (itemId) => {
    // The item starts with empty text, the pieces follow as deltas, and the full text comes with
    // the completion. Without pieces the client gets the text from the completion alone.
    for (const delta of pieces) notify('item/agentMessage/delta', { itemId, delta })
    return { text }
  })

const status = (isDone: boolean): object => ({ status: isDone ? 'completed' : 'failed' })

const memory = createMemory()
const callStudio = (name: string, input: object): Promise<void> =>
  item('mcpToolCall', { server: 'studio', tool: name }, async () => {
    const _meta = { codex_approval_kind: 'mcp_tool_call' }
    // The client must accept before the server is asked. With another action, or a refusal, the
    // item ends as failed and the tool is not called.
    const { action } = await ask('mcpServer/elicitation/request', { serverName: 'studio', _meta })
    if (action !== 'accept') return status(false)
    const { content, isError } = await askStudio('tools/call', { name, arguments: input })
    // Later steps fill in their arguments from what was heard here. The caller itself gets nothing
    // back, so code run by "exec" can await a tool but doesn't see its answer.
    for (const { text } of content) memory.hear(text)
    return status(!isError)
  })

/** Of one file, with one changed line. */
function applyPatch(patch: string): Promise<void> {
  const [, does, file] = /^\*\*\* (Add|Update|Delete) File: (.*)$/m.exec(patch)!
  const path = join(process.cwd(), file!)
  // Collects the lines that begin with the sign, without the sign. From "-old" and "+new" come
  // "old" and "new", and for an update the diff then reads as one line replaced by the other.
  const linesWith = (sign: string): string => patch.match(new RegExp(`(?<=^[${sign}]).*$`, 'gm'))?.join('\n') ?? ''
  const [before, after] = [linesWith('-'), linesWith('+')]
  const diff = does === 'Update' ? `@@ -1 +1 @@\n-${before}\n+${after}\n` : `${after}\n`
  const changes = [{ path, kind: { type: does!.toLowerCase(), move_path: null }, diff }]
  return item('fileChange', { changes }, async (itemId) => {
    const { decision } = await ask('item/fileChange/requestApproval', { itemId, grantRoot: null })
    if (decision === 'accept') {
      // Nothing is written before the client has accepted. An update replaces the first place
      // where the old text stands in the file as it is by then; adding a file writes the new lines
      // as its whole content.
      writeFileSync(path, does === 'Update' ? readFileSync(path, 'utf8').replace(before, after) : `${after}\n`)
    }
    return status(decision === 'accept')
  })
}

/** The model's code. Once it has yielded, it goes on beside its turn, and after it. */
function runCode(code: string): Promise<void> {
  // Whatever property the code reads becomes a function that calls the studio, so no list of tools
  // is needed here. The name works with or without the prefix.
  const tools = new Proxy(
    {},
    { get: (_, name: string) => (input: object) => callStudio(name.replace('mcp__studio__', ''), input) },
  )
  return new Promise((done) => {
    // A new context has no timers of its own, so setTimeout is handed in. yield_control settles
    // the promise, and the call appended to the code does so at its end; a second call changes
    // nothing.
    const known = { tools, yield_control: done, setTimeout }
    runInNewContext(`(async () => { ${code}; yield_control() })()`, known)
  })
}

/**
 * Replaced at the start of a turn by the function that settles that turn. The first result wins,
 * so a later one for the same turn has no effect.
 */
let endTurn = (_result: object): void => {}
let turn = ''
let isStubborn = false

const say = (text: string): Promise<void> => message(text, piecesOf(text))
const STEPS: Record<string, Does> = {
  say,
  async call(what) {
    // The places are filled in before the text is split and parsed. What follows "exec" is code
    // and stays as it is; for the other names it has to be JSON.
    const [name, json] = splitOnce(memory.fillIn(what))
    if (name === 'exec') await runCode(json)
    else if (name === 'apply_patch') await applyPatch(JSON.parse(json))
    else await callStudio(name.replace('mcp__studio__', ''), JSON.parse(json))
  },
  hang,
  async fail(what) {
    const httpStatusCode = Number(splitOnce(what)[0])
    const mine = turn
    // Gives the error back even when the turn is over, but notifies the client only while it is
    // still the same turn.
    const tell = (kind: string, willRetry: boolean): Params => {
      const error = { message: 'op@example.com', codexErrorInfo: { [kind]: { httpStatusCode } } }
      if (turn === mine) notify('error', { error, willRetry })
      return error
    }
    // With 401 the client hears of five retries, 50 ms apart, before the final error. With another
    // status the final error comes at once.
    const attempts = httpStatusCode === 401 ? 5 : 0
    for (let attempt = 0; attempt < attempts; attempt++) {
      tell('responseStreamDisconnected', true)
      await wait(50)
    }
    endTurn({ status: 'failed', error: tell(httpStatusCode === 400 ? 'other' : 'httpConnectionFailed', false) })
    // Not returning keeps the steps after this one from running.
    await hang()
  },
  ...troubleWith((text) => message(text, [text])),
  /** A message that comes whole. */
  whole: (text) => message(text, []),
  /** A step of this kind. */
  item: (type) => item(type, {}, () => {}),
  /** Asks this, and says what it was answered. */
  ask: async (what) => {
    // Lets a script send the client a request of its choosing. If the client replies with an
    // error, the text said is {"refused":true}.
    const [method, json] = splitOnce(what)
    return say(JSON.stringify(await ask(method, JSON.parse(json))))
  },
  /** Its turn goes on when it is stopped. */
  stubborn: () => void (isStubborn = true),
}

/** What it does of itself when nobody has switched it off. */
const UNASKED = [
  { setting: 'agents.enabled', off: 'false', type: 'subAgentActivity' },
  { setting: 'web_search', off: '"disabled"', type: 'webSearch' },
]

async function runTurn(text: string): Promise<void> {
  const mine = turn
  memory.hear(text)
  // These items come before the script's own steps unless the setting has exactly the text in
  // "off", quotes included.
  for (const { setting, off, type } of UNASKED) {
    if (settings.get(setting) !== off) await item(type, {}, () => {})
  }
  for (const { does, what } of stepsIn(text, [...WORDS, ...Object.keys(STEPS)])) {
    // Checked before each step, not during one: an interrupt stops what is still to come, while a
    // step already under way goes on by itself.
    if (turn === mine) await STEPS[does]!(what)
  }
}

function startTurn({ input }: Params): object {
  turn = newId('turn')
  const mine = { id: turn, status: 'inProgress', error: null }
  // Put off so that the reply to turn/start goes out first; otherwise the client would hear of a
  // turn whose id it doesn't know yet.
  setImmediate(async () => {
    notify('turn/started', { turn: mine })
    // Ends with whatever comes first: the end of the script, a failure or an interrupt.
    const result = await new Promise<object>((resolve) => {
      endTurn = resolve
      void runTurn(input.at(-1).text).then(() => resolve({ status: 'completed' }))
    })
    // Cleared before the client is told, so leftover steps see that their turn is over, and a late
    // interrupt is refused.
    turn = ''
    notify('thread/tokenUsage/updated', { tokenUsage: { last: { inputTokens: 1200 }, modelContextWindow: 258_400 } })
    notify('turn/completed', { turn: { ...mine, ...result } })
  })
  return { turn: mine }
}

const efforts = (...levels: string[]): object[] => levels.map((reasoningEffort) => ({ reasoningEffort }))
/**
 * The entries differ in what a client can rely on: gpt-5.5 has a default effort that is not among
 * its supported ones, and the last is hidden and names no efforts.
 */
const MODELS = [
  { id: MODEL, supportedReasoningEfforts: efforts('low', 'high', 'ultra'), defaultReasoningEffort: 'low' },
  { id: 'gpt-5.5', supportedReasoningEfforts: efforts('low'), defaultReasoningEffort: 'ultra' },
  { id: 'gpt-in-secret', hidden: true },
]

/**
 * Results by method. A function may return a promise, since the caller awaits it; one that hangs
 * leaves the request without a reply, and one that throws turns into an error reply.
 */
const ANSWERS: Record<string, (params: Params) => unknown> = {
  initialize: () => (trouble === 'never' ? hang() : {}),
  'account/read': () => ({ account: trouble === 'signed-out' ? null : { type: 'chatgpt', email: 'op@example.com' } }),
  'config/read': () => ({
    config: { mcp_servers: Object.fromEntries(operatorsServers.map(({ name, enabled }) => [name, { enabled }])) },
  }),
  'mcpServerStatus/list': servers,
  'experimentalFeature/list': features,
  'hooks/list': () => ({ data: [{ hooks: isOn('hooks') ? [{}] : [] }] }),
  'plugin/installed': () => ({ marketplaces: [{ plugins: isOn('plugins') ? [{}] : [] }] }),
  'model/list': () => ({ data: MODELS }),
  'thread/start': startThread,
  'turn/start': startTurn,
  'turn/interrupt'({ turnId }) {
    if (turnId !== turn) throw new Error('no such turn')
    // Also put off, so the empty reply to the interrupt precedes the news that the turn has ended.
    // A stubborn turn gets the same reply but carries on.
    if (!isStubborn) setImmediate(() => endTurn({ status: 'interrupted' }))
    return {}
  },
}

async function heed({ id, method, params, result }: Params): Promise<void> {
  // A line without a method is the reply to a request made here. One with a method and an id wants
  // an answer, and one with a method alone is a notification and is ignored. A reply without a
  // result counts as refused, so whoever waits for it isn't left hanging.
  if (method === undefined) asked.get(id)?.(result ?? { refused: true })
  else if (id !== undefined) {
    try {
      // A method missing from the table throws here as well, so the client gets an error for it
      // instead of silence.
      write({ id, result: await ANSWERS[method]!(params) })
    } catch (error) {
      write({ id, error: { code: -32600, message: String(error) } })
    }
  }
}

if (given.version) console.log(`codex-cli ${VERSION}`)
else if (positionals.join(' ') === 'login status') console.error('Logged in using ChatGPT')
else if (positionals.join(' ') === 'app-server') {
  // Lines are not waited for in turn. An approval or an interrupt has to get through while an
  // earlier request is still open.
  createInterface({ input: process.stdin }).on('line', (text) => void heed(JSON.parse(text)))
} else process.exitCode = 1
