import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Logger } from '../../lib/types'

// The Assistant's instructions for each kind of work are skills, which engines read when they need one. They lie in a
// folder laid out as a plugin of Claude Code, where no model can write.

const MANIFEST = {
  name: 'kelm',
  version: '1.0.0',
  description: 'Kelm operating instructions for the Kelm Studio assistant.',
}
export const SKILL_NAME = /^[a-z0-9][a-z0-9-]{0,63}$/
const DESCRIPTION_CHARS = 300

export const fileOf = (folder: string, name: string): string => join(folder, name, 'SKILL.md')

/** Makes the folder anew of the skills in others, of which the last has its way. Answers it. */
export function assemblePlugin(target: string, skillFolders: readonly string[], log: Logger): string {
  rmSync(target, { recursive: true, force: true })
  mkdirSync(join(target, '.claude-plugin'), { recursive: true, mode: 0o700 })
  writeFileSync(join(target, '.claude-plugin/plugin.json'), `${JSON.stringify(MANIFEST, null, 2)}\n`, { mode: 0o600 })
  let count = 0
  for (const folder of skillFolders) {
    for (const name of readdirSync(folder).toSorted()) {
      if (!existsSync(fileOf(folder, name))) continue
      const skill = join(target, 'skills', name)
      mkdirSync(skill, { recursive: true, mode: 0o700 })
      copyFileSync(fileOf(folder, name), join(skill, 'SKILL.md'))
      count++
    }
  }
  log.info('assistant instructions:', count, 'skills')
  return target
}

/** An empty list when it can't be read. */
function readable<T>(read: () => T[]): T[] {
  try {
    return read()
  } catch {
    return []
  }
}

function skillsIn(plugin: string): { name: string; text: string }[] {
  const folder = join(plugin, 'skills')
  return readable(() => readdirSync(folder).toSorted()).flatMap((name) =>
    readable(() => [{ name, text: readFileSync(fileOf(folder, name), 'utf8') }]),
  )
}

export const skillTexts = (plugin: string): string[] => skillsIn(plugin).map(({ text }) => text)

/** For an engine that can't look for skills itself. */
export const skillIndex = (plugin: string): { name: string; description: string }[] =>
  skillsIn(plugin)
    .filter(({ name }) => SKILL_NAME.test(name))
    .map(({ name, text }) => ({ name, description: descriptionOf(text) }))

/** From the lines between "---" at the top, where it can go on over several that are indented. */
function descriptionOf(text: string): string {
  const head = /^---\r?\n(.*?)\n---/s.exec(text)?.[1] ?? ''
  const [, first = '', more = ''] = /^description:(.*)((?:\r?\n\s+\S.*)*)/m.exec(head) ?? []
  const value = [/^\s*[>|][+-]?\s*$/.test(first) ? '' : first, more].join(' ').replace(/\s+/g, ' ').trim()
  return value
    .replace(/^(["'])(.*)\1$/, '$2')
    .trim()
    .slice(0, DESCRIPTION_CHARS)
}
