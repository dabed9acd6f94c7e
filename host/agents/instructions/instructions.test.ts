import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import { studioNote } from './instruction-notes'
import { createKnowledge } from './knowledge'
import { createPrompts, parseFrontmatter } from './prompts'
import { createWorkspace } from './workspace'

function folderOf(files: Record<string, string>): string {
  const folder = temporaryFolder()
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  return folder
}
const LONG = 'Use this whenever '.repeat(30).trim()

const promptsOf = (files: Record<string, string>) => {
  const folder = folderOf(files)
  return createPrompts({
    commandsDir: join(folder, 'commands'),
    skillsDir: join(folder, 'skills'),
    log: recordingLog(),
  })
}
const INSTRUCTIONS = {
  'commands/build.md': '---\ndescription: Builds v1.2 of it. In steps.\n---\n\nStage it, then `preview_flow`.',
  'commands/kelm-login.md': 'Log in.',
  'commands/empty.md': '---\nx: y\n---\n \n',
  'commands/notes.txt': 'no prompt',
  'skills/author/SKILL.md': `---\ndescription: ${LONG}\n---\nWrite: \`kelm_preview_screenshot\``,
  'skills/nothing/README.md': 'no skill',
}

test.each([
  ['---\na: 1\nA b : x: "y"\na: 2\n: no key\nno value\n---\n\n Text', { a: '2', 'A b': 'x: "y"' }, 'Text'],
  ['---\na: 1\nnever closed', {}, '---\na: 1\nnever closed'],
  ['---\r\na: 1\r\n---\r\nText', { a: '1' }, 'Text'],
  ['---\na: 1\n---', { a: '1' }, ''],
])('the head of %j', (text, meta, body) => expect(parseFrontmatter(text)).toEqual({ meta, body }))

test('instructions are served as written, after what is different here', () => {
  const prompts = promptsOf(INSTRUCTIONS)
  expect(prompts.list()).toEqual([
    { name: 'build', description: 'Builds v1.2 of it.' },
    { name: 'author', description: `${LONG.slice(0, 157)}...` },
  ])
  const textFor = (name: string, cluster: string) => prompts.get(name, cluster)!.messages[0]!.content.text
  const [one, other] = ['a.test', 'b.test'].map((cluster) => textFor('build', cluster).split('\n'))
  expect(one!.filter((line, at) => line !== other![at])).toEqual([expect.stringContaining('The cluster is a.test and')])
  expect(one!.at(-1)).toBe('Stage it, then `preview_flow`.')
  expect(one!.filter((line) => line.startsWith('- `preview_flow` is not available.'))).toHaveLength(1)
  expect(textFor('author', 'a.test')).not.toContain('`preview_flow` is not')

  expect([prompts.get('kelm-login', 'a.test'), prompts.get(7, 'a.test')]).toEqual([null, null])
  expect([prompts.refusalFor('kelm-login'), prompts.refusalFor('build')]).toEqual([expect.any(String), null])
})

test('notes hold for the surface that serves the text', () => {
  const text = 'Run SCRIPTS/auth-login.mjs, then scripts/auth-login.mjs, then record_intel.'
  const lines = (surface: 'chat' | 'external') => studioNote(text, surface).match(/^- .*/gm)
  expect(lines('external')).toEqual([expect.stringContaining('Signing in happens in Kelm Studio')])
  expect(lines('chat')).toHaveLength(2)
  expect(studioNote('Nothing of that.', 'chat')).toBe('')
})

test('documents are read by their listed address alone', () => {
  const folder = folderOf({
    'docs/b/wires.md': '## No\n# Wires  \n',
    'docs/a.md': 'no heading',
    'docs/entity/customer.md': '# Secret',
    'docs/b/open-questions/x.md': '# Guess',
    'docs/picture.png': '',
    'outside.md': '# Secret',
  })
  const log = recordingLog()
  const knowledge = createKnowledge({ docsRoot: join(folder, 'docs'), log })
  expect(knowledge.list().map(({ uri, name }) => [uri, name])).toEqual([
    ['kelm-knowledge://a.md', 'a.md'],
    ['kelm-knowledge://b/wires.md', 'Wires'],
  ])
  expect(knowledge.read('kelm-knowledge://b/wires.md')?.text).toContain('# Wires')
  for (const path of [
    'entity/customer.md',
    '../outside.md',
    'b/../entity/customer.md',
    'b\\wires.md',
    `${folder}/outside.md`,
    '',
  ])
    expect(knowledge.read(`kelm-knowledge://${path}`), path).toBeNull()
  expect(createKnowledge({ docsRoot: join(folder, 'gone'), log }).list()).toEqual([])
})

function workspaceWith(files: Record<string, string>, rootDir = temporaryFolder()) {
  const log = recordingLog()
  const workspace = createWorkspace({ rootDir, prompts: promptsOf(files), appVersion: '1', log })
  const path = join(rootDir, 'a.test')
  const written = () =>
    (readdirSync(path, { recursive: true }) as string[]).filter((file) => file.endsWith('.md')).toSorted()
  return { workspace, path, rootDir, files: written, log }
}

test('a workspace follows the instructions and leaves what the operator keeps there', () => {
  const { workspace, path, rootDir, files } = workspaceWith(INSTRUCTIONS)
  // An agent that pulls a blueprint first makes the folder itself.
  mkdirSync(path)
  expect(workspace.ensure('A.Test')).toEqual({ path, created: true })
  expect(files()).toEqual(['.claude/commands/build.md', '.claude/skills/author/SKILL.md', 'CLAUDE.md'])
  const skill = readFileSync(join(path, '.claude/skills/author/SKILL.md'), 'utf8')
  expect(parseFrontmatter(skill).meta).toEqual({ description: LONG })

  writeFileSync(join(path, '.claude/commands/mine.md'), `${'My notes. '.repeat(50)}<!-- Managed by Kelm Studio`)
  writeFileSync(join(path, '.claude/skills/author/mine.md'), 'Mine')
  writeFileSync(join(path, 'CLAUDE.md'), 'changed')
  const later = workspaceWith({ 'commands/tour.md': 'Look around.' }, rootDir)
  expect(later.workspace.ensure('a.test')).toEqual({ path, created: false })
  expect(files()).toEqual([
    '.claude/commands/mine.md',
    '.claude/commands/tour.md',
    '.claude/skills/author/mine.md',
    'CLAUDE.md',
  ])
  expect(readFileSync(join(path, 'CLAUDE.md'), 'utf8')).toContain('# a.test')
})

test('a workspace writes and removes nothing behind a link', () => {
  const { workspace, path, rootDir } = workspaceWith(INSTRUCTIONS)
  const other = workspaceWith({ 'skills/gone/SKILL.md': 'Of another cluster.' })
  other.workspace.ensure('a.test')
  const notes = join(rootDir, 'notes')
  writeFileSync(notes, 'mine')
  mkdirSync(join(path, '.claude/skills'), { recursive: true })
  symlinkSync(notes, join(path, 'CLAUDE.md'))
  symlinkSync(join(other.path, '.claude/skills/gone'), join(path, '.claude/skills/gone'))
  expect(workspace.ensure('a.test')).toEqual({ path, created: false })
  expect(readFileSync(notes, 'utf8')).toBe('mine')
  expect(other.files()).toContain('.claude/skills/gone/SKILL.md')

  const linked = workspaceWith(INSTRUCTIONS)
  mkdirSync(linked.path)
  symlinkSync(other.path, join(linked.path, '.claude'))
  expect(linked.workspace.ensure('a.test')).toMatchObject({ error: expect.stringContaining('is a link') })
  expect(existsSync(join(other.path, 'commands'))).toBe(false)

  const moved = workspaceWith(INSTRUCTIONS)
  symlinkSync(rootDir, moved.path)
  expect(moved.workspace.ensure('a.test')).toMatchObject({ error: expect.stringContaining('is a link') })
  expect(existsSync(join(rootDir, 'CLAUDE.md'))).toBe(false)
})

test.each(['..', 'a/b', 'a\\b', '', 7])('%j is no workspace', (host) => {
  const { workspace } = workspaceWith(INSTRUCTIONS)
  expect([workspace.pathFor(host), workspace.ensure(host)]).toEqual([null, null])
})
