import * as fc from 'fast-check'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { createCleaner } from '../../gate/tool-detail'
import { BUNDLED } from '../tool-list'
import { createCodexStream } from './stream'

const RECORDINGS = join(import.meta.dirname, '../../../../packages/scripted-engines/recordings')
const items = BUNDLED.engines.codex!.items!

const newStream = () =>
  createCodexStream({
    clean: createCleaner({ workspace: '/conv/workspace', home: '/home/op' }),
    isKnownItem: (type) => items.includes(type as string),
  })
type Stream = ReturnType<typeof newStream>
const readAll = (stream: Stream, said: [method: string, params: object][]) =>
  said.flatMap(([method, params]) => stream.read(method, { ...params }))

/** What a recording's turns told. */
function eventsOf(recording: string) {
  const stream = newStream()
  stream.setThread('id-1')
  return readFileSync(join(RECORDINGS, `codex-${recording}.jsonl`), 'utf8')
    .split('\n')
    .filter((line) => line.startsWith('< '))
    .map((line) => JSON.parse(line.slice(2)))
    .flatMap(({ id, method, params }) => (method && id === undefined ? stream.read(method, params) : []))
    .filter(({ type }) => type !== 'context')
}

const done = { type: 'turn-done', ok: true, stopped: false }
const started = (id: string, type = 'agentMessage', more = {}): [string, object] => [
  'item/started',
  { item: { id, type, ...more } },
]
const delta = (itemId: string, text: string): [string, object] => ['item/agentMessage/delta', { itemId, delta: text }]
const failed = (codexErrorInfo?: unknown): [string, object] => [
  'turn/completed',
  { turn: { status: 'failed', error: codexErrorInfo === undefined ? null : { codexErrorInfo } } },
]

it('tells what was recorded of a conversation by few values', () => {
  expect(eventsOf('0.155.1-tools').slice(-4)).toEqual([
    {
      type: 'tool-started',
      id: 'exec-id-7',
      tool: 'source_edit',
      subject: 'orders.blueprint',
      diff: [{ file: 'orders.blueprint', text: '@@ -1 +1 @@\n-title = "Orders"\n+title = "Bestellungen"' }],
    },
    { type: 'tool-finished', id: 'exec-id-7', tool: 'source_edit', ok: true },
    { type: 'text', text: 'Patched.' },
    done,
  ])
  expect(eventsOf('0.177.4-stop').slice(0, 2)).toEqual([
    { type: 'text', text: 'I begin' },
    { type: 'turn-done', ok: false, stopped: true },
  ])
})

it('shows what comes whole, such as a question to the operator, apart from what follows', () => {
  expect(eventsOf('0.177.4-asks').slice(0, 4)).toEqual([
    { type: 'text', text: 'Half done.' },
    { type: 'text', text: '\n\n' },
    { type: 'text', text: 'ok' },
    done,
  ])
})

it("notices another agent that the model has started, and doesn't hear it", () => {
  const events = eventsOf('0.177.4-subagent')
  expect(events[0]).toEqual({ type: 'unknown-item', item: 'subAgentActivity' })
  expect(events).not.toContainEqual({ type: 'text', text: 'A script ans' })
})

it('collects what a change of files names until it ends', () => {
  const stream = newStream()
  const add = { path: '/conv/workspace/a/b.blueprint', kind: { type: 'add' }, diff: 'x\ny\n' }
  const remove = { path: '/home/op/c', kind: { type: 'delete' }, diff: 'z' }
  const [shown] = readAll(stream, [started('p', 'fileChange', { changes: [add, remove] })])
  expect(shown).toMatchObject({
    subject: 'b.blueprint and 1 more',
    diff: [
      { file: 'a/b.blueprint', text: '+x\n+y' },
      { file: '~/c', text: '-z' },
    ],
  })
  const update = (itemId: string): [string, object] => ['item/fileChange/patchUpdated', { itemId, changes: ['more'] }]
  readAll(stream, [update('p'), update('q')])
  expect([stream.changesOf('p'), stream.changesOf('q')]).toEqual([[add, remove, 'more'], null])
  readAll(stream, [['item/completed', { item: { id: 'p', type: 'fileChange', status: 'declined' } }]])
  expect(stream.changesOf('p')).toBe(null)
})

it('parts two messages in a row, and hears none whose start it missed', () => {
  const stream = newStream()
  const texts = [started('a'), delta('a', 'one'), delta('b', 'lost'), started('c'), delta('c', 'two')]
  const read = readAll(stream, [...texts, started('p', 'fileChange'), started('d'), delta('d', 'three')])
  expect(read.map((event) => ('text' in event ? event.text : event.type))).toEqual([
    'one',
    '\n\n',
    'two',
    'tool-started',
    'three',
  ])
})

const error = (codexErrorInfo: unknown, willRetry = false): [string, object] => [
  'error',
  { error: { codexErrorInfo }, willRetry },
]
const limits = { rateLimits: { primary: { usedPercent: 130, resetsAt: 5, windowDurationMins: 300 } } }

it.each([
  ['unauthorized', [error('usageLimitExceeded')], 'signed-out'],
  ['somethingNew', [error('usageLimitExceeded')], 'limit'],
  ['somethingNew', [error('serverOverloaded', true)], 'engine'],
  [{ httpConnectionFailed: { httpStatusCode: 401 } }, [], 'signed-out'],
  [{ responseTooManyFailedAttempts: { httpStatusCode: 429 } }, [], 'limit'],
  [{ httpConnectionFailed: { httpStatusCode: 502 } }, [], 'busy'],
  // As 0.155.1 says it.
  ['other', [error({ responseStreamDisconnected: { httpStatusCode: 401 } }, true), error('other')], 'signed-out'],
  [undefined, [], 'engine'],
])('a turn that failed with %j after %j: %s', (info, before, code) => {
  const stream = newStream()
  expect(readAll(stream, [['account/rateLimits/updated', limits]])).toEqual([
    { type: 'limit', percent: 100, resetsAt: 5, windowMins: 300 },
  ])
  const read = readAll(stream, [...before, failed(info)]).slice(1)
  expect(read).toEqual([
    { type: 'error', code, ...(code === 'limit' && { resetsAt: 5 }) },
    { type: 'turn-done', ok: false, stopped: false },
  ])
  // The next turn has nothing of it.
  expect(readAll(stream, [failed()])[1]).toEqual({ type: 'error', code: 'engine' })
})

it('reads anything without a fault', () => {
  const methods = [
    'turn/started',
    'item/started',
    'item/completed',
    'item/agentMessage/delta',
    'error',
    'turn/completed',
  ]
  const others = ['item/fileChange/patchUpdated', 'thread/tokenUsage/updated', 'account/rateLimits/updated']
  const keys = ['item', 'itemId', 'turn', 'id', 'type', 'changes', 'error', 'codexErrorInfo', 'rateLimits', 'primary']
  const params = fc.dictionary(fc.constantFrom(...keys), fc.jsonValue())
  const item = fc.record({ id: fc.constant('a'), type: fc.constantFrom(...items), changes: fc.jsonValue() })
  fc.assert(
    fc.property(fc.constantFrom(...methods, ...others), params, item, (method, params, item) => {
      readAll(newStream(), [
        ['item/started', { item }],
        [method, params],
        [method, { ...params, item }],
      ])
    }),
  )
})
