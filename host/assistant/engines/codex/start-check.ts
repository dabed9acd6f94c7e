import { asLine, beginOf } from '#libs/letters'
import { fieldsOf, isObject, recordsIn, textOf } from '#libs/values'
import { sameWindowsPath } from '../../../agents/process/path-forms'
import { scrubHidden } from '../../gate/hidden-text'
import type { EngineFeature } from '../contract'
import type { Fields } from '../records'
import type { Rpc } from './rpc'
import { SERVER } from './wire'

// What Codex reports of its start, judged against what it was asked for. Its own tools it doesn't report: the features
// that it has on stand for them.

const LABEL_CHARS = 60
const DESCRIPTION_CHARS = 240

/** Why a start isn't what was asked for, and what another start could leave out. */
export interface Fault {
  reason: string
  servers?: string[]
  features?: EngineFeature[]
}

const sizeOf = (value: unknown): number => (Array.isArray(value) ? value : Object.keys(fieldsOf(value))).length

/** It may still load what it couldn't. */
const hasFailed = ({ toolsError }: Fields): boolean => toolsError !== undefined && toolsError !== null
const offersAny = (server: Fields): boolean =>
  hasFailed(server) || [server.tools, server.resources, server.resourceTemplates].some((offer) => sizeOf(offer) > 0)

type Named = Fields & { name: string }
const namedIn = (list: unknown): Named[] =>
  recordsIn(list).filter((entry): entry is Named => typeof entry.name === 'string')

/** The tool servers that the operator's configuration has on. One without tools may not have listed them yet. */
export const strangersIn = (servers: unknown, switchedOff: ReadonlySet<string> = new Set()): string[] =>
  namedIn(servers).flatMap(({ name }) => (name === SERVER || switchedOff.has(name) ? [] : [name]))

/** Those that the program's configuration has on: told at once, whether or not they start. */
export async function serversConfigured(rpc: Pick<Rpc, 'request'>): Promise<Named[]> {
  const { config } = fieldsOf(await rpc.request('config/read').catch(() => null))
  const servers = Object.entries(fieldsOf(fieldsOf(config).mcp_servers))
  return servers.flatMap(([name, server]) => (fieldsOf(server).enabled === false ? [] : { name }))
}

/** `servers`: the list of all; `hooks` and `plugins`: the answers about them. */
export function loadFault(
  { servers, hooks, plugins }: { servers: unknown; hooks: unknown; plugins: unknown },
  switchedOff: ReadonlySet<string>,
): Fault | null {
  if (!Array.isArray(servers)) return { reason: 'the tool servers could not be read' }
  const listed = namedIn(servers)
  if (listed.some((server) => server.name !== SERVER && switchedOff.has(server.name) && offersAny(server))) {
    return { reason: 'a tool server could not be switched off' }
  }
  const strangers = strangersIn(servers, switchedOff)
  if (strangers.length > 0) {
    return { reason: 'a tool server the studio did not start is on', servers: strangers }
  }
  const [own, ...more] = listed.filter(({ name }) => name === SERVER)
  if (!own || more.length > 0) return { reason: 'the studio tool server is missing' }
  if (hasFailed(own) || sizeOf(own.tools) === 0) return { reason: 'the studio tool server did not load' }
  const reason =
    anyLoaded('hook', fieldsOf(hooks).data, 'hooks') ?? anyLoaded('plugin', fieldsOf(plugins).marketplaces, 'plugins')
  return reason === null ? null : { reason }
}

function anyLoaded(what: string, groups: unknown, key: string): string | null {
  if (!Array.isArray(groups)) return `the ${what}s could not be read`
  const isEmpty = (list: unknown): boolean => Array.isArray(list) && list.length === 0
  return groups.every((group) => isEmpty(fieldsOf(group)[key])) ? null : `a ${what} is loaded`
}

/** `kept`: the features that may be on. */
export function featureFault(features: unknown, kept: ReadonlySet<string>): Fault | null {
  const listed = namedIn(features)
  if (!Array.isArray(features) || listed.length < features.length) {
    return { reason: 'the features could not be read' }
  }
  const found = listed
    // A removed one does nothing, whatever it says.
    .filter(({ name, enabled, stage }) => enabled !== false && stage !== 'removed' && !kept.has(name))
    .map(({ name, displayName, description }) => ({
      name,
      label: featureText(displayName, LABEL_CHARS),
      description: featureText(description, DESCRIPTION_CHARS),
    }))
  return found.length > 0 ? { reason: 'a feature the studio does not keep is on', features: found } : null
}

/** The maker's words as one short line; null when they say nothing. */
export function featureText(value: unknown, most: number): string | null {
  const line = asLine(scrubHidden(value).text)
    .replace(/ ?[–—] ?/g, ', ')
    .trim()
  if (line === '') return null
  return line.length > most ? `${beginOf(line, most - 1).trimEnd()}…` : line
}

/** `folders`: the names of the one that the conversation works in. */
export function threadFault(
  answer: unknown,
  { folders, platform = process.platform }: { folders: readonly string[]; platform?: NodeJS.Platform },
): string | null {
  if (!isObject(answer)) return 'no answer to the thread start'
  const { cwd, approvalPolicy, approvalsReviewer } = answer
  const [sandbox, thread] = [fieldsOf(answer.sandbox), fieldsOf(answer.thread)]
  const isSame = (folder: string): boolean => (platform === 'win32' ? sameWindowsPath(cwd, folder) : cwd === folder)

  if (!folders.some(isSame)) return 'the thread is in another folder'
  if (approvalPolicy !== 'untrusted') return `approval policy is ${JSON.stringify(approvalPolicy)}`
  if (approvalsReviewer !== 'user') return `the approvals reviewer is ${textOf(approvalsReviewer)}`
  if (sandbox.type !== 'workspaceWrite') return `the sandbox is ${textOf(sandbox.type)}`
  if (sandbox.networkAccess !== false) return 'the sandbox has network access'
  if (!Array.isArray(sandbox.writableRoots) || sandbox.writableRoots.length > 0) {
    return 'the sandbox has extra writable folders'
  }
  if (sandbox.excludeTmpdirEnvVar !== true || sandbox.excludeSlashTmp !== true) {
    return 'the sandbox can write to the temp folders'
  }
  if (typeof thread.id !== 'string' || thread.id === '') return 'the thread has no id'
  return thread.ephemeral === true ? null : 'the thread would be kept on disk'
}
