import type { AgentWorkspace } from '#libs/records'
import { isSafeHost } from '#libs/safe-host'
import { messageOf } from '#libs/values'
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmdirSync, unlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../lib/replace-file'
import type { Logger } from '../../lib/types'
import { parseFrontmatter } from './prompts'
import type { Instruction, Prompts } from './prompts'

const MANAGED_MARKER = '<!-- Managed by Kelm Studio'
/** Only the top of a file counts: a document may quote the marker further down. */
const MARKER_WINDOW = 400

const managedHeader = (appVersion: string): string =>
  `${MANAGED_MARKER} ${appVersion}. Rewritten whenever the workspace is refreshed; put your own notes in a file without this line. -->`

/** Was the file made here? A skill says so below its frontmatter, which has to come first. */
const isManaged = (text: string): boolean =>
  parseFrontmatter(text).body.slice(0, MARKER_WINDOW).includes(MANAGED_MARKER)

export interface Workspace {
  /** The cluster's folder, which may not exist yet. Null: no folder can have that name. */
  pathFor(host: unknown): string | null
  /** Writes the instructions into the cluster's folder. Never throws: a failure is part of the answer. */
  ensure(host: unknown): AgentWorkspace | null
}

/**
 * A folder for each cluster in which an outside agent can be started: it finds its instructions there by itself, and
 * works on blueprint files beside them. It holds no secret. What the operator keeps there stays.
 */
export function createWorkspace({
  rootDir,
  prompts,
  appVersion,
  log,
}: {
  rootDir: string
  prompts: Pick<Prompts, 'entries'>
  appVersion: string
  log: Logger
}): Workspace {
  const header = managedHeader(appVersion)

  function fileOf({ meta, body }: Instruction): string {
    const keys = Object.entries(meta).map(([key, value]) => `${key}: ${value}\n`)
    return `${keys.length ? `---\n${keys.join('')}---\n\n` : ''}${header}\n\n${body}`
  }

  /** Removes the files that an earlier version wrote and this one doesn't. */
  function prune(folder: string, written: ReadonlySet<string>): void {
    for (const name of namesIn(folder)) {
      const file = join(folder, name)
      try {
        if (written.has(file) || !lstatSync(file).isFile() || !isManaged(readFileSync(file, 'utf8'))) continue
        unlinkSync(file)
        log.info('workspace: removed', name, 'which the bundled instructions no longer contain')
      } catch {
        // A file that can't be read or removed stays.
      }
    }
  }

  function refresh(folder: string, cluster: string): void {
    const [commands, skills] = ['commands', 'skills'].map((kind) => join(folder, '.claude', kind)) as [string, string]
    for (const each of [folder, join(folder, '.claude'), commands, skills]) makeFolder(each)
    replaceFile(join(folder, 'CLAUDE.md'), claudeMdFor(cluster, header))

    const written = new Set<string>()
    for (const entry of prompts.entries(cluster)) {
      const { kind, name } = entry
      const file = kind === 'skill' ? join(skills, name, 'SKILL.md') : join(commands, `${name}.md`)
      makeFolder(dirname(file))
      replaceFile(file, fileOf(entry))
      written.add(file)
    }

    prune(commands, written)
    for (const name of namesIn(skills)) {
      const skill = join(skills, name)
      if (written.has(join(skill, 'SKILL.md'))) continue
      prune(skill, written)
      try {
        // An agent would take an empty folder for a skill that does nothing.
        rmdirSync(skill)
      } catch {
        // The operator keeps something in it.
      }
    }
  }

  const pathFor = (host: unknown): string | null => (isSafeHost(host) ? join(rootDir, host.toLowerCase()) : null)
  return {
    pathFor,
    ensure(host) {
      const path = pathFor(host)
      if (path === null) return null
      const cluster = String(host).toLowerCase()
      // The folder alone proves nothing: an agent's first file can have made it.
      const created = !existsSync(join(path, 'CLAUDE.md'))
      try {
        refresh(path, cluster)
        log.info('workspace for', cluster, 'refreshed at', path)
        return { path, created }
      } catch (error) {
        log.error('could not write the workspace for', `${cluster}:`, messageOf(error))
        return { path, created: false, error: messageOf(error) }
      }
    },
  }
}

/** The names in a folder. A link counts as empty: what lies behind it isn't the workspace's. */
function namesIn(folder: string): string[] {
  try {
    return lstatSync(folder).isSymbolicLink() ? [] : readdirSync(folder)
  } catch {
    return []
  }
}

function makeFolder(path: string): void {
  mkdirSync(path, { recursive: true })
  if (lstatSync(path).isSymbolicLink()) throw new Error(`${path} is a link to another place`)
}

const claudeMdFor = (cluster: string, header: string): string => `${header}

# ${cluster}

This folder is a working directory for the Kelm cluster \`${cluster}\`. It holds no code and no credentials, only the operating instructions for Kelm's tools, so that a Claude session started here knows how to use them.

## Connecting

The tools arrive over MCP from Kelm Studio, which holds the signed-in session for this cluster. If \`search_flows\` and the other tools are missing:

1. In Kelm Studio, open **External Agent Access** and turn it on.
2. Under \`${cluster}\`, tick **Share this cluster with agents**.
3. Choose **Copy Connection Details** and run the \`claude mcp add\` command it puts on the clipboard. That is needed once per machine.

Credentials stay in Kelm Studio. Nothing here holds a token, and no tool will ever ask for one. If a call reports no session for this cluster, sign in again in the studio rather than trying to authenticate from here.

## What is here

- \`.claude/skills/\` holds how to author, edit, debug and document Kelm flows. It loads itself when a session needs it.
- \`.claude/commands/\` holds slash commands. \`/kelm-tour\` is the one to try first.

Both are Kelm's own instructions, copied from the Kelm Studio version that wrote this file and rewritten when the studio updates them. Files of your own beside them are kept.

## Blueprint source files

\`bp_pull\` writes a blueprint as a \`.blueprint\` file into this folder, and \`bp_push\` accepts files from this folder only. Leave \`dir\` out, or give a path inside this folder; Kelm Studio refuses any other location.

## Working here

Writes go through the same gates as in the studio: stage first, verify with \`staged_status\`, then publish. Never leave staged work behind at the end of a session.
`
