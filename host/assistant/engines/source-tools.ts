import { beginOf } from '#libs/letters'
import { fieldsOf, textOf } from '#libs/values'
import { lstat, readdir, readFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { resolveInside } from '../../agents/process/path-pins'
import type { ToolDefinition, ToolResult } from '../../agents/process/types'
import { textResult } from '../gate/runs'
import type { StudioToolSet } from '../gate/tool-sets'
import { fileOf, SKILL_NAME } from './skills'

// The reading tools of an engine whose program can't look at files itself: in the conversation's folder, and in that of
// the skills. They follow no link out of these, and say nothing of a file that they refuse.

const MAX_BYTES = 512 * 1024
const MAX_LINES = 2000
const MAX_MATCHES = 100
const MAX_FILES = 2000
const MAX_DEPTH = 8
const LINE_CHARS = 200

const OUTSIDE = 'You can read only files in your working directory.'
const NO_SUCH_FILE = 'That file does not exist. Use source_search to see which files there are.'
const NO_SUCH_SKILL = 'There are no instructions by that name.'

const define = (
  name: string,
  description: string,
  properties: Record<string, object>,
  required: string[] = [],
): ToolDefinition => ({
  name,
  description,
  inputSchema: { type: 'object', additionalProperties: false, required, properties },
})
const text = (description: string): object => ({ type: 'string', description })
const count = (description: string): object => ({ type: 'integer', minimum: 1, description })

const DEFINITIONS: ToolDefinition[] = [
  define(
    'source_read',
    'Read a text file in your working directory, such as a .blueprint source file that you pulled or a file that the operator attached. The path is relative to that directory. Read a long one in parts with offset and limit.',
    {
      path: text('The file, relative to your working directory.'),
      offset: count('The first line to return, counting from 1.'),
      limit: count('How many lines to return.'),
    },
    ['path'],
  ),
  define(
    'source_search',
    'Find files in your working directory, and text in them. Without arguments this lists every file. With name: the files whose path contains that text. With text: the lines that contain it, each with its file and line number. With both: only the lines of the files whose path matches.',
    {
      text: text('Text to look for inside files. Upper and lower case are the same.'),
      name: text('Part of a file path, for example ".blueprint".'),
    },
  ),
  define(
    'instructions_read',
    'Read one of the Kelm skills by its name, for example "kelm-blueprint-source". A skill is the instructions for a kind of work: read it before you start that work.',
    { name: text('The name of the skill.') },
    ['name'],
  ),
]

interface FoundFile {
  path: string
  size: number
}

/** The real file that a path names. Fails with a sentence that says why it can't be read. */
async function fileInside(value: string, root: string): Promise<FoundFile> {
  const path = resolveInside(value, [root])
  if (path === null) throw new Error(OUTSIDE)
  const facts = await lstat(path).catch(() => null)
  if (!facts) throw new Error(NO_SUCH_FILE)
  if (facts.isDirectory()) throw new Error('That is a folder, not a file. Use source_search to see what is in it.')
  // A second name may lie anywhere.
  if (!facts.isFile() || facts.nlink > 1) throw new Error(OUTSIDE)
  return { path, size: facts.size }
}

/** All files below a folder, by their names. What can't be read is passed over, and no link is followed. */
async function* filesBelow(folder: string, depth = 0): AsyncGenerator<FoundFile> {
  for (const name of (await readdir(folder).catch(() => [])).toSorted()) {
    const path = join(folder, name)
    const facts = await lstat(path).catch(() => null)
    if (facts?.isDirectory() && depth < MAX_DEPTH) yield* filesBelow(path, depth + 1)
    else if (facts?.isFile() && facts.nlink === 1) yield { path, size: facts.size }
  }
}

/** Null when it isn't one. */
async function textIn(path: string): Promise<string | null> {
  const bytes = await readFile(path)
  return bytes.includes(0) ? null : bytes.toString()
}

const linesOf = (content: string): string[] => content.replace(/\n$/, '').split('\n')

const wholeNumber = (value: unknown): number | null => (Number.isInteger(value) ? (value as number) : null)

export function createSourceTools({ workspace, pluginDir }: { workspace: string; pluginDir: string }): StudioToolSet {
  async function read({ path, offset, limit }: Record<string, unknown>): Promise<string> {
    if (typeof path !== 'string' || path === '') {
      throw new Error('source_read needs a path: the file to read, relative to your working directory.')
    }
    const file = await fileInside(path, workspace)
    if (file.size > MAX_BYTES) throw new Error('That file is too large to read here.')
    const content = await textIn(file.path)
    if (content === null) throw new Error('That is not a text file, so it cannot be read here.')
    const lines = linesOf(content)
    const [from, most] = [wholeNumber(offset), wholeNumber(limit)]
    if (from === null && most === null && lines.length <= MAX_LINES) return content
    const first = Math.min(Math.max(from ?? 1, 1), lines.length)
    const some = lines.slice(first - 1, first - 1 + Math.min(Math.max(most ?? MAX_LINES, 1), MAX_LINES))
    return `${some.join('\n')}\n(lines ${first} to ${first + some.length - 1} of ${lines.length})`
  }

  async function search(args: Record<string, unknown>): Promise<string> {
    const [name, wanted] = [args.name, args.text].map((value) => (typeof value === 'string' ? value.toLowerCase() : ''))
    const said: string[] = []
    let found = 0
    for await (const { path, size } of filesBelow(workspace)) {
      if (found++ === MAX_FILES) break
      const file = relative(workspace, path)
      if (!file.toLowerCase().includes(name!)) continue
      if (wanted === '') {
        said.push(`${file}  ${size} bytes`)
        continue
      }
      const content = size > MAX_BYTES ? null : await textIn(path).catch(() => null)
      if (!content?.toLowerCase().includes(wanted!)) continue
      for (const [at, line] of linesOf(content).entries()) {
        if (!line.toLowerCase().includes(wanted!)) continue
        if (said.length === MAX_MATCHES) {
          said.push(`(${MAX_MATCHES} matches shown, more matches were left out. Narrow the search.)`)
          return said.join('\n')
        }
        said.push(`${file}:${at + 1}: ${beginOf(line, LINE_CHARS)}`)
      }
    }
    return said.join('\n') || 'Nothing found.'
  }

  async function readSkill({ name }: Record<string, unknown>): Promise<string> {
    try {
      if (!SKILL_NAME.test(textOf(name))) throw new Error(NO_SUCH_SKILL)
      const { path } = await fileInside(fileOf(join(pluginDir, 'skills'), name as string), pluginDir)
      return await readFile(path, 'utf8')
    } catch {
      throw new Error(NO_SUCH_SKILL)
    }
  }

  const tools = new Map([
    ['source_read', read],
    ['source_search', search],
    ['instructions_read', readSkill],
  ])
  return {
    definitions: DEFINITIONS,
    has: (name) => tools.has(name),
    async call(name, args): Promise<ToolResult> {
      const tool = tools.get(name)
      if (!tool) throw new Error(`${name} is not a tool here.`)
      return textResult(await tool(fieldsOf(args)))
    },
  }
}
