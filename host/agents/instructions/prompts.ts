import { messageOf } from '#libs/values'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Logger } from '../../lib/types'
import { studioNote } from './instruction-notes'
import { isRefused, refusalFor, studioPreamble } from './prompt-policy'
import type { PromptSource } from '../mcp/protocol'

const SUMMARY_LENGTH = 160

/** An instruction of the AI core, with the studio's notes before it. */
export interface Instruction {
  name: string
  kind: 'command' | 'skill'
  /** The frontmatter of the file, as it was written. */
  meta: Record<string, string>
  body: string
}

export interface Prompts extends PromptSource<string> {
  /** All instructions, for a session on the cluster. */
  entries(cluster: string): Instruction[]
}

/** The lines of "key: value" between two lines of "---" at the start of a text, and the rest. */
export function parseFrontmatter(text: string): Pick<Instruction, 'meta' | 'body'> {
  const end = text.startsWith('---') ? text.indexOf('\n---', 3) : -1
  if (end < 0) return { meta: {}, body: text.trimStart() }
  const pairs = text
    .slice(3, end)
    .split('\n')
    .filter((line) => line.includes(':'))
    .map((line) => [line.slice(0, line.indexOf(':')).trim(), line.slice(line.indexOf(':') + 1).trim()] as const)
    .filter(([key]) => key)
  const rest = text.indexOf('\n', end + 1)
  return { meta: Object.fromEntries(pairs), body: rest < 0 ? '' : text.slice(rest).trimStart() }
}

/** The first sentence of the description, for a list to choose from. */
function summarise({ name, meta }: Instruction): string {
  const [first = name] = (meta.description || name).split(/(?<=\.)\s/)
  return first.length > SUMMARY_LENGTH ? `${first.slice(0, SUMMARY_LENGTH - 3)}...` : first
}

/**
 * The AI core's own instructions, which say in what order its tools are used. They are served as they were written,
 * after a word on what is different here.
 */
export function createPrompts({
  commandsDir,
  skillsDir,
  log,
}: {
  commandsDir: string
  skillsDir: string
  log: Logger
}): Prompts {
  let loaded: Instruction[] | null = null

  function namesIn(folder: string): string[] {
    try {
      return readdirSync(folder).toSorted()
    } catch (error) {
      log.warn('operator instructions unreadable at', `${folder}:`, messageOf(error))
      return []
    }
  }

  function read(kind: Instruction['kind'], name: string, file: string): Instruction[] {
    try {
      const parsed = parseFrontmatter(readFileSync(file, 'utf8'))
      return parsed.body ? [{ name, kind, ...parsed }] : []
    } catch {
      return []
    }
  }

  function load(): Instruction[] {
    const commands = namesIn(commandsDir)
      .filter((file) => file.endsWith('.md') && !isRefused(file.slice(0, -3)))
      .flatMap((file) => read('command', file.slice(0, -3), join(commandsDir, file)))
    const skills = namesIn(skillsDir)
      .filter((folder) => !folder.endsWith('.md'))
      .flatMap((folder) => read('skill', folder, join(skillsDir, folder, 'SKILL.md')))
    log.info('operator instructions:', commands.length, 'commands and', skills.length, 'skills')
    return [...commands, ...skills]
  }

  const all = (): Instruction[] => (loaded ??= load())
  const framed = (body: string, cluster: string): string =>
    `${studioPreamble(cluster)}\n${studioNote(body, 'external')}${body}`

  return {
    list: () => all().map((entry) => ({ name: entry.name, description: summarise(entry) })),
    get(name, cluster) {
      const entry = isRefused(name) ? undefined : all().find((known) => known.name === name)
      if (!entry) return null
      const text = framed(entry.body, cluster)
      return { description: summarise(entry), messages: [{ role: 'user', content: { type: 'text', text } }] }
    },
    refusalFor,
    entries: (cluster) => all().map((entry) => ({ ...entry, body: framed(entry.body, cluster) })),
  }
}
