import type { Effort } from '#libs/assistant/engines'
import { fieldsOf, listOf, textOf } from '#libs/values'
import { isDeepStrictEqual } from 'node:util'
import { sameWindowsPath } from '../../../agents/process/path-forms'
import { TOKEN_ENV } from '../child-environment'
import { isEffort } from '../contract'
import type { SessionOptions } from '../contract'

// What Claude Code is started with, and what it has to report of its start. An update that gives the model more than was
// asked for is noticed before the model can act.

const BUILT_IN_TOOLS = ['Edit', 'Glob', 'Grep', 'Read', 'Skill', 'Write']
const SERVER = 'studio'
const PERMISSION_MODE = 'dontAsk'
/** Also the name in the skills folder's manifest. */
const PLUGIN = 'kelm'

/** Until the operator chooses. The effort is named since the program doesn't report the one that it uses. */
export const DEFAULTS: Readonly<{ model: string; effort: Effort }> = { model: 'sonnet', effort: 'high' }

/** In the folder that it runs in, and with the studio's tools: no shell, no web, no agents of its own. */
export function spawnArgs(
  options: Pick<SessionOptions, 'pluginDir' | 'model' | 'effort' | 'preamble'> & { mcpConfigPath: string },
): string[] {
  const { mcpConfigPath, pluginDir, model, effort, preamble } = options
  return [
    '-p',
    '--input-format',
    'stream-json',
    '--output-format',
    'stream-json',
    '--include-partial-messages',
    '--verbose',
    // Without the operator's own settings, hooks, plugins and memory, and with file tools held to the folder.
    '--restricted',
    '--tools',
    BUILT_IN_TOOLS.join(','),
    '--strict-mcp-config',
    '--mcp-config',
    mcpConfigPath,
    '--plugin-dir',
    pluginDir,
    // What isn't allowed is refused, never asked about.
    '--permission-mode',
    PERMISSION_MODE,
    '--permission-prompts',
    'none',
    '--allowedTools',
    'Read',
    'Glob',
    'Grep',
    'Skill',
    'Edit(**/*.blueprint)',
    `mcp__${SERVER}`,
    '--no-session-persistence',
    '--model',
    model ?? DEFAULTS.model,
    ...(isEffort(effort) ? ['--effort', effort] : []),
    '--append-system-prompt',
    preamble,
  ]
}

/** Names the variable that holds the token: the program reads it there. */
export const mcpConfig = (url: string): object => ({
  mcpServers: { [SERVER]: { type: 'http', url, headers: { Authorization: `Bearer \${${TOKEN_ENV}}` } } },
})

/** Why a start report isn't what was asked for; null when it is. `workspaces`: the names of the folder it runs in. */
export function startRefusal(
  report: Record<string, unknown>,
  { pluginDir, workspaces, platform }: { pluginDir: string; workspaces: readonly string[]; platform: NodeJS.Platform },
): string | null {
  const isSame = (a: unknown, b: string): boolean => (platform === 'win32' ? sameWindowsPath(a, b) : a === b)
  const tools = listOf(report.tools).filter((name) => typeof name === 'string')
  const builtIn = tools.filter((name) => !name.startsWith('mcp__')).toSorted()
  const servers = listOf(report.mcp_servers)
  const server = fieldsOf(servers[0])
  const plugins = listOf(report.plugins).map(fieldsOf)
  const isOurs = (plugin: Record<string, unknown>): boolean => plugin.name === PLUGIN && isSame(plugin.path, pluginDir)

  if (!workspaces.some((folder) => isSame(report.cwd, folder))) {
    return "the working directory is not the conversation's folder"
  }
  if (!isDeepStrictEqual(builtIn, BUILT_IN_TOOLS)) return `unexpected built-in tools: ${builtIn.join()}`
  if (tools.some((name) => name.startsWith('mcp__') && !name.startsWith(`mcp__${SERVER}__`))) {
    return 'tools from another server'
  }
  if (servers.length !== 1 || server.name !== SERVER) return 'expected exactly the studio tool server'
  if (server.status !== 'connected') return `the studio tool server is ${textOf(server.status)}`
  if (report.permissionMode !== PERMISSION_MODE) return `permission mode is ${textOf(report.permissionMode)}`
  if (plugins.filter(isOurs).length !== 1) return 'the Kelm instructions were not loaded'
  if (!plugins.every((plugin) => isOurs(plugin) || plugin.path === 'builtin')) {
    return 'a plugin the studio did not load is present'
  }
  return null
}

/** "claude-sonnet-4-5-20250929" is "Sonnet 4.5". */
export function modelLabel(id: unknown): string {
  if (typeof id !== 'string' || !/^[a-z\d.[\]-]{1,80}$/i.test(id)) return 'Claude'
  const parts = id
    .toLowerCase()
    .replace(/\[.*/, '')
    .replace(/^claude-/, '')
    .replace(/-\d{8}$/, '')
    .split('-')
  const family = parts.find((part) => /^[a-z]+$/.test(part))
  const version = parts.filter((part) => /^\d{1,2}$/.test(part)).join('.')
  return family ? `${family[0]!.toUpperCase()}${family.slice(1)} ${version}`.trim() : 'Claude'
}
