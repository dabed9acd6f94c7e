import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { BUNDLED } from '../tool-list'
import { featureFault, featureText, loadFault, threadFault } from './start-check'

const RECORDINGS = join(import.meta.dirname, '../../../../packages/scripted-engines/recordings')

/** The answers of a real start, by the number of the request. */
const answersOf = (recording: string) => {
  const lines = readFileSync(join(RECORDINGS, `${recording}.jsonl`), 'utf8').split('\n')
  const said = lines.filter((line) => line.startsWith('< ')).map((line) => JSON.parse(line.slice(2)))
  return (id: number) => said.find((line) => line.id === id && line.result).result
}
const answers = answersOf('codex-0.177.4-tools')
const [studio] = answers(3).data
const loaded = { servers: [studio], hooks: answers(5), plugins: answers(6) }
const off = new Set(['docs'])

it.each(['codex-0.155.1-tools', 'codex-0.177.4-tools'])('finds no fault with what was recorded: %s', (recording) => {
  const recorded = answersOf(recording)
  const start = { servers: recorded(3).data, hooks: recorded(5), plugins: recorded(6) }
  const kept = new Set(BUNDLED.engines.codex!.features)
  const thread = threadFault(recorded(8), { folders: ['/given', '/conv/workspace'], platform: 'linux' })
  expect([loadFault(start, new Set()), featureFault(recorded(4).data, kept), thread]).toEqual([null, null, null])
})

it.each([
  [{ servers: [studio, { name: 'docs', tools: {} }] }, null],
  [{ servers: [studio, { name: 'docs', resources: [{}] }] }, 'a tool server could not be switched off'],
  [{ servers: [studio, { name: 'docs', toolsError: 'late' }] }, 'a tool server could not be switched off'],
  [{ servers: [studio, { name: 'more' }] }, 'a tool server the studio did not start is on'],
  [{ servers: null }, 'the tool servers could not be read'],
  [{ servers: [studio, studio] }, 'the studio tool server is missing'],
  [{ servers: [{ name: 'studio', tools: {} }] }, 'the studio tool server did not load'],
  [{ hooks: {} }, 'the hooks could not be read'],
  [{ hooks: { data: [{ hooks: [{}] }] } }, 'a hook is loaded'],
  [{ hooks: { data: [{}] } }, 'a hook is loaded'],
  [{ plugins: { marketplaces: [{ plugins: ['x'] }] } }, 'a plugin is loaded'],
])('what it has loaded, with %j: %s', (changes, reason) => {
  expect(loadFault({ ...loaded, ...changes }, off)?.reason ?? null).toBe(reason)
})

it('finds the features that nobody keeps, in words fit for the operator', () => {
  const listed = [
    { name: 'kept' },
    { name: 'off', enabled: false },
    { name: 'gone', enabled: true, stage: 'removed' },
    { name: 'pets', displayName: 'Pets \u202e– and\nmore', description: ' \u200b ' },
  ]
  expect(featureFault(listed, new Set(['kept']))?.features).toEqual([
    { name: 'pets', label: 'Pets, and more', description: null },
  ])
  expect(featureFault([{}], new Set())).toEqual({ reason: 'the features could not be read' })
  expect(featureText('word '.repeat(20), 11)).toBe('word word…')
})

it.each([
  [{ cwd: '/conv' }, 'the thread is in another folder'],
  [{ approvalPolicy: { x: 1 } }, 'approval policy is {"x":1}'],
  [{ approvalsReviewer: 'model' }, 'the approvals reviewer is model'],
  [{ sandbox: { type: 'dangerFullAccess' } }, 'the sandbox is dangerFullAccess'],
  [{ sandbox: { ...answers(8).sandbox, writableRoots: ['/'] } }, 'the sandbox has extra writable folders'],
  [{ sandbox: { ...answers(8).sandbox, excludeSlashTmp: undefined } }, 'the sandbox can write to the temp folders'],
  [{ thread: { id: 'x' } }, 'the thread would be kept on disk'],
])('a thread with %j: %s', (changes, reason) => {
  const answer = { ...answers(8), ...changes }
  expect(threadFault(answer, { folders: ['/conv/workspace'], platform: 'linux' })).toBe(reason)
})
