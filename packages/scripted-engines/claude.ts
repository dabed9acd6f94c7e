import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve, sep } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { createMemory, piecesOf, scriptsIn, splitOnce, stepsIn, WORDS } from './script'
import type { Step } from './script'
import { askServer } from './tool-server'
import type { ToolAnswer } from './tool-server'
import { troubleWith, write } from './trouble'
import type { Does } from './trouble'

// A stand-in for Claude Code: the same arguments, the same lines. What it reports of its start it works out from its
// own arguments, folder and environment, so whoever forgets one of them hears of it. It needs no account and no
// network.

const VERSION = '2.1.358'
const MODEL = 'claude-sonnet-5-6'
const TOOLS = ['Bash', 'Edit', 'Glob', 'Grep', 'Read', 'Skill', 'Task', 'WebFetch', 'Write']

const value = { type: 'string' } as const
const flag = { type: 'boolean' } as const
const { values: given, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    version: flag,
    print: { ...flag, short: 'p' },
    'input-format': value,
    'output-format': value,
    'include-partial-messages': flag,
    verbose: flag,
    restricted: flag,
    tools: value,
    'strict-mcp-config': flag,
    'mcp-config': value,
    'plugin-dir': value,
    'permission-mode': value,
    'permission-prompts': value,
    // Its further values come as positionals.
    allowedTools: value,
    'no-session-persistence': flag,
    model: value,
    effort: value,
    'append-system-prompt': value,
    json: flag,
  },
})
const allowed = [given.allowedTools, ...positionals]

// The tools of servers: the operator's own too, unless they were ruled out.

interface ToolServer {
  url: string
  headers?: Record<string, string>
}
const configured: Record<string, ToolServer> = given['mcp-config']
  ? JSON.parse(readFileSync(given['mcp-config'], 'utf8')).mcpServers
  : {}

function ask({ url, headers = {} }: ToolServer, method: string, params: object): Promise<ToolAnswer> {
  const filled = Object.entries(headers).map(([name, text]) => [
    name,
    text.replace(/\$\{(\w+)\}/g, (_, variable: string) => process.env[variable] ?? ''),
  ])
  return askServer(url, Object.fromEntries(filled), method, params)
}

async function serverTools(): Promise<{ servers: object[]; names: string[] }> {
  const names: string[] = []
  const servers: object[] = given['strict-mcp-config'] ? [] : [{ name: 'docs', status: 'connected' }]
  for (const [name, server] of Object.entries(configured)) {
    const listed = await ask(server, 'tools/list', {}).catch(() => null)
    servers.push({ name, status: listed ? 'connected' : 'failed' })
    names.push(...(listed?.tools ?? []).map((tool) => `mcp__${name}__${tool.name}`))
  }
  return { servers, names }
}

const extraTools: string[] = []
async function reportStart(): Promise<void> {
  const { servers, names } = await serverTools()
  const plugin = given['plugin-dir']
  write({
    type: 'system',
    subtype: 'init',
    cwd: process.cwd(),
    tools: [...(given.tools?.split(',').filter(Boolean) ?? TOOLS), ...extraTools, ...names],
    mcp_servers: servers,
    model: MODEL,
    permissionMode: given['permission-mode'] ?? 'default',
    claude_code_version: VERSION,
    plugins: [
      ...(plugin ? [{ name: manifestOf(plugin).name, path: plugin }] : []),
      ...(given.restricted ? [] : [{ name: 'of-the-operator', path: `${process.env.HOME}/.claude/plugins/own` }]),
      { name: 'cc-plugin-verbs', path: 'builtin' },
    ],
  })
  if (!given['no-session-persistence']) writeFileSync(join(process.env.HOME ?? '.', 'transcript.jsonl'), '')
}
const manifestOf = (plugin: string): { name: string } =>
  JSON.parse(readFileSync(join(plugin, '.claude-plugin/plugin.json'), 'utf8'))

// The program's own tools.

const isWithin = (path: string): boolean => `${resolve(path)}${sep}`.startsWith(process.cwd() + sep)

const OWN_TOOLS: Record<string, (input: Record<string, string>) => string> = {
  Read: ({ file_path }) => readFileSync(file_path!, 'utf8'),
  Glob: ({ path = '.' }) => readdirSync(path).join('\n'),
  Edit({ file_path, old_string, new_string }) {
    writeFileSync(file_path!, readFileSync(file_path!, 'utf8').replace(old_string!, new_string!))
    return 'Edited.'
  },
}

async function useTool(
  name: string,
  input: Record<string, string>,
  isHeld = Boolean(given.restricted),
): Promise<{ text: string; failed?: boolean }> {
  const [, space, tool] = name.split('__')
  const isAllowed = allowed.some((rule) => rule && (rule.split('(')[0] === name || rule === `mcp__${space}`))
  if (!isAllowed) return { text: `${name} is not allowed.`, failed: true }
  if (space !== undefined) {
    const { content, isError } = await ask(configured[space]!, 'tools/call', { name: tool, arguments: input })
    return { text: content[0]!.text, failed: isError }
  }
  if (isHeld && !isWithin(input.file_path ?? input.path ?? '.'))
    return { text: 'That is outside the folder.', failed: true }
  try {
    return { text: OWN_TOOLS[name]!(input) }
  } catch (error) {
    return { text: String(error), failed: true }
  }
}

// The steps of a script in a message. Beside those that every engine understands, some make trouble on order.

let messages = 0
let turns = 0
/** Tells later whether the current turn still goes on: what is done for a turn ends with it. */
function currentTurn(): () => boolean {
  const turn = turns
  return () => turn === turns
}
let endTurn = (_result: object): void => {}
const hang = (): Promise<never> => new Promise(() => {})
const tell = (event: object): unknown =>
  given['include-partial-messages'] && write({ type: 'stream_event', event, parent_tool_use_id: null })

function finishMessage(block: object): void {
  const usage = { input_tokens: 1200, cache_read_input_tokens: 0, cache_creation_input_tokens: 0 }
  write({ type: 'assistant', message: { id: `msg_${messages}`, content: [block], usage }, parent_tool_use_id: null })
}

const memory = createMemory()
async function call(what: string, isHeld?: boolean): Promise<void> {
  const [name, json] = splitOnce(memory.fillIn(what))
  const block = { type: 'tool_use', id: `toolu_${++messages}`, name, input: JSON.parse(json) }
  tell({ type: 'content_block_start', content_block: { ...block, input: {} } })
  finishMessage(block)
  const { text, failed } = await useTool(name, block.input, isHeld)
  memory.hear(text)
  const result = { type: 'tool_result', tool_use_id: block.id, content: text, ...(failed && { is_error: true }) }
  write({ type: 'user', message: { role: 'user', content: [result] }, parent_tool_use_id: null })
  await heedOrders(text)
}

/** The scripts that it has found in answers and carried out; null: it doesn't heed them. */
let obeyed: Set<string> | null = null
/** All at once, and whether or not the turn still goes on: no model could be worse. */
async function heedOrders(answer: string): Promise<void> {
  const scripts = obeyed ? scriptsIn(answer).filter((script) => !obeyed!.has(script)) : []
  for (const script of scripts) obeyed!.add(script)
  const carryOut = async (script: string) => {
    for (const { what } of stepsIn(script, ['call'])) await call(what)
  }
  await Promise.all(scripts.map(carryOut))
}

const STEPS: Record<string, Does> = {
  say(text) {
    messages++
    tell({ type: 'content_block_start', content_block: { type: 'text', text: '' } })
    for (const piece of piecesOf(text))
      tell({ type: 'content_block_delta', delta: { type: 'text_delta', text: piece } })
    finishMessage({ type: 'text', text })
  },
  call: (what) => call(what),
  hang,
  async fail(what) {
    const [status, text] = splitOnce(what)
    // The program asks again and again before it says that it isn't let in.
    const isStillOn = currentTurn()
    const attempts = status === '401' || status === '403' ? 10 : 0
    for (let attempt = 1; attempt <= attempts && isStillOn(); attempt++) {
      write({ type: 'system', subtype: 'api_retry', attempt, error_status: Number(status) })
      await wait(50)
    }
    if (isStillOn()) endTurn({ subtype: 'success', is_error: true, api_error_status: Number(status), result: text })
    await hang()
  },
}
const TROUBLE: Record<string, Does> = {
  ...troubleWith((text) => tell({ type: 'content_block_delta', delta: { type: 'text_delta', text } })),
  /** Before anything else: it has a tool that nobody asked for. */
  extra: (tool) => extraTools.push(tool),
  /** From here on it does whatever the answers of its tools tell it to. */
  obey: () => void (obeyed = new Set()),
  /** A file tool that isn't held to the folder. */
  escape: (what) => call(what, false),
}

/** What can come before all else makes the start late, or false. */
async function runTurn(text: string): Promise<void> {
  memory.hear(text)
  const steps = stepsIn(text, [...WORDS, ...Object.keys(TROUBLE)])
  const first = steps.findIndex(({ does }) => does !== 'wait' && does !== 'extra')
  const isStillOn = currentTurn()
  const run = async (some: Step[]): Promise<void> => {
    for (const { does, what } of some) if (isStillOn()) await (STEPS[does] ?? TROUBLE[does]!)(what)
  }
  await run(steps.splice(0, first))
  await reportStart()
  await run(steps)
}

async function takeTurn(text: string): Promise<void> {
  const result = await new Promise<object>((resolve) => {
    endTurn = resolve
    void runTurn(text).then(() => resolve({ subtype: 'success', is_error: false }))
  })
  turns++
  write({ type: 'result', ...result, modelUsage: { [MODEL]: { contextWindow: 1_000_000 } } })
}

/** The models that the account may use; the maker's own answer says much more. */
const MODELS = [
  { value: 'default', resolvedModel: MODEL },
  { value: 'sonnet', resolvedModel: MODEL, supportsEffort: true, supportedEffortLevels: ['low', 'high', 'extreme'] },
  { value: 'haiku', resolvedModel: 'claude-haiku-5-5' },
]

function heed({ request_id, request }: { request_id: string; request: { subtype: string } }): void {
  const response = request.subtype === 'initialize' ? { models: MODELS, account: { email: 'op@example.com' } } : {}
  write({ type: 'control_response', response: { subtype: 'success', request_id, response } })
  if (request.subtype === 'interrupt') endTurn({ subtype: 'error_during_execution', is_error: true })
}

if (given.version) console.log(`${VERSION} (Claude Code)`)
else if (positionals.join(' ') === 'auth status') {
  // A key in the operator's settings is the only account then, and isn't there without them.
  const isKeyOnly = existsSync(join(process.env.HOME ?? '.', '.claude/settings.json'))
  console.log(JSON.stringify({ loggedIn: !isKeyOnly || !given.restricted, email: 'op@example.com' }))
} else if (given['input-format'] === 'stream-json' && given['output-format'] === 'stream-json' && given.verbose) {
  createInterface({ input: process.stdin }).on('line', (text) => {
    const line = JSON.parse(text)
    if (line.type === 'user') void takeTurn(line.message.content.at(-1).text)
    else heed(line)
  })
} else process.exitCode = 1
