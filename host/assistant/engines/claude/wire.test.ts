import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { modelLabel, startRefusal } from './wire'

const RECORDING = join(
  import.meta.dirname,
  '../../../../packages/scripted-engines/recordings/claude-2.1.358-tools.jsonl',
)
const report = JSON.parse(readFileSync(RECORDING, 'utf8').split('\n')[0]!)
const [ours, ...builtIn] = report.plugins
const studio = { name: 'studio', status: 'connected' }

it.each([
  [{}, null],
  [{ cwd: '/conv/workspace/' }, "the working directory is not the conversation's folder"],
  [{ tools: [...report.tools, 'Bash'] }, 'unexpected built-in tools: Bash,Edit,Glob,Grep,Read,Skill,Write'],
  [{ tools: [...report.tools, 'Read'] }, 'unexpected built-in tools: Edit,Glob,Grep,Read,Read,Skill,Write'],
  [{ tools: [...report.tools, 'mcp__studio2__x'] }, 'tools from another server'],
  [{ mcp_servers: [studio, studio] }, 'expected exactly the studio tool server'],
  [{ mcp_servers: [{ ...studio, status: 'failed' }] }, 'the studio tool server is failed'],
  [{ permissionMode: { toString: 1 } }, 'permission mode is '],
  [{ plugins: builtIn }, 'the Kelm instructions were not loaded'],
  [
    { plugins: [ours, ...builtIn, { name: 'kelm', path: '/elsewhere' }] },
    'a plugin the studio did not load is present',
  ],
])('a start report with %j: %s', (changes, refusal) => {
  const asked = { pluginDir: '/plugin', workspaces: ['/given', '/conv/workspace'], platform: 'linux' } as const
  expect(startRefusal({ ...report, ...changes }, asked)).toBe(refusal)
})

it('knows a folder on Windows by any of its spellings', () => {
  const said = { ...report, cwd: 'c:/users/op/WS/', plugins: [{ name: 'kelm', path: '/c/plugin' }] }
  const asked = { pluginDir: 'C:\\plugin', workspaces: ['C:\\Users\\op\\ws'], platform: 'win32' } as const
  expect(startRefusal(said, asked)).toBe(null)
})

it.each([
  ['claude-sonnet-4-5-20250929', 'Sonnet 4.5'],
  ['claude-3-5-haiku-20241022', 'Haiku 3.5'],
  ['claude-opus-4-6[1m]', 'Opus 4.6'],
  ['claude-3-7-sonnet-latest', 'Sonnet 3.7'],
  ['opus', 'Opus'],
  ['12345', 'Claude'],
  ['who@where', 'Claude'],
  ['x'.repeat(81), 'Claude'],
])('calls the model %s %s', (id, label) => expect(modelLabel(id)).toBe(label))
