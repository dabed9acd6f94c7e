import * as fc from 'fast-check'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { createCleaner } from '../../gate/tool-detail'
import { createClaudeStream } from './stream'

const RECORDINGS = join(import.meta.dirname, '../../../../packages/scripted-engines/recordings')
const linesOf = (recording: string) =>
  readFileSync(join(RECORDINGS, `claude-2.1.358-${recording}.jsonl`), 'utf8').split('\n')

const WORKSPACE = '/conv/workspace'
const streamOn = (roots = [WORKSPACE], platform: NodeJS.Platform = 'linux') =>
  createClaudeStream({ clean: createCleaner({ workspace: roots[0], home: '/home/op' }), roots, platform })
type Stream = ReturnType<typeof streamOn>

const readAll = (stream: Stream, lines: (string | object)[]) =>
  lines.flatMap((line) => stream.read(typeof line === 'string' ? line : JSON.stringify(line)))

/** A tool that was asked something and answered it. */
const call = (name: string, input: object, content: unknown = 'x', is_error = false) => [
  {
    type: 'stream_event',
    parent_tool_use_id: null,
    event: { type: 'content_block_start', content_block: { type: 'tool_use', id: 'a', name } },
  },
  { type: 'assistant', parent_tool_use_id: null, message: { content: [{ type: 'tool_use', id: 'a', name, input }] } },
  { type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: 'a', content, is_error }] } },
]
const failure = (fields: object) => ({ type: 'result', subtype: 'success', is_error: true, ...fields })

it('tells what was recorded of a conversation by few values', () => {
  const events = readAll(streamOn(), linesOf('tools')).filter(({ type }) => type !== 'init')
  expect(events.slice(0, 9)).toEqual([
    { type: 'context', used: 1200, window: 200_000 },
    { type: 'text', text: 'It has 3 blo' },
    { type: 'text', text: 'cks.' },
    { type: 'context', used: 1200, window: 200_000 },
    { type: 'turn-done', ok: true, stopped: false },
    { type: 'tool-started', id: 'toolu_6', tool: 'source_read' },
    {
      type: 'tool-input',
      id: 'toolu_6',
      subject: 'orders.blueprint',
      input: '{\n  "file_path": "orders.blueprint"\n}',
    },
    { type: 'context', used: 1200, window: 1_000_000 },
    { type: 'tool-finished', id: 'toolu_6', tool: 'source_read', ok: true, output: "(the program's own words)" },
  ])
  expect(events).toContainEqual({
    type: 'tool-input',
    id: 'toolu_8',
    subject: 'orders.blueprint',
    diff: [{ file: 'orders.blueprint', text: '-Orders\n+Bestellungen' }],
  })
  expect(events.some(({ type }) => type === 'reached-outside')).toBe(false)
})

it('knows a stop from a failure, and forgets one that came too late', () => {
  const stopped = { type: 'turn-done', ok: false, stopped: true }
  const stream = streamOn()
  // Pressed twice: the turn ends with the answer to the first.
  stream.interrupt()
  stream.interrupt()
  expect(readAll(stream, linesOf('stop')).find(({ type }) => type === 'turn-done')).toEqual(stopped)

  const answer = (id: string) => ({ type: 'control_response', response: { subtype: 'success', request_id: id } })
  // Its turn is over, and the answer comes before or after the next message.
  stream.interrupt()
  readAll(stream, [answer('stop-2')])
  stream.turn('And on')
  expect(readAll(stream, [answer('stop-2'), failure({ api_error_status: 500 })])).toEqual([
    { type: 'error', code: 'busy' },
    { type: 'turn-done', ok: false, stopped: false },
  ])
})

it('gives up after the third refusal of a turn, and says why', () => {
  const stream = streamOn()
  const retry = (error_status: number) => ({ type: 'system', subtype: 'api_retry', error_status })
  expect(readAll(stream, [retry(401), retry(529), retry(401)])).toEqual([])
  expect(readAll(stream, [retry(403), retry(401)])).toEqual([{ type: 'not-let-in' }])
  expect(readAll(stream, [{ type: 'result', subtype: 'error_during_execution' }])[0]).toEqual({
    type: 'error',
    code: 'signed-out',
  })
})

it.each([
  [{ api_error_status: 401, result: 'rate limit' }, 'signed-out'],
  [{ result: 'Please run /login' }, 'signed-out'],
  [{ api_error_status: 429 }, 'limit'],
  [{ result: 'Overloaded' }, 'busy'],
  [{ api_error_status: 400, result: { toString: 1 } }, 'engine'],
])('a turn that failed with %j: %s', (fields, code) => {
  const resets = {
    type: 'rate_limit_event',
    rate_limit_info: { resetsAt: 5, unifiedWindows: { five_hour: { utilization: 1.5 } } },
  }
  const [limit, error] = readAll(streamOn(), [resets, failure(fields)])
  expect(limit).toEqual({ type: 'limit', percent: 100 })
  expect(error).toEqual({ type: 'error', code, ...(code === 'limit' && { resetsAt: 5 }) })
})

it('passes on nothing of other agents, of thoughts and of tools that are announced elsewhere', () => {
  const delta = (fields: object, delta: object) => ({
    type: 'stream_event',
    event: { type: 'content_block_delta', delta },
    ...fields,
  })
  const said = [
    delta({}, { type: 'text_delta', text: 'a' }),
    delta({ parent_tool_use_id: 'b' }, { type: 'text_delta', text: 'c' }),
    delta({ parent_tool_use_id: null }, { type: 'thinking_delta', thinking: 'd' }),
    ...call('mcp__studio__studio_look', { title: 'e' }),
  ]
  expect(readAll(streamOn(), said)).toEqual([])
})

describe('a file tool that was answered', () => {
  const hasReachedOutside = (stream: Stream, lines: object[]) =>
    readAll(stream, lines).some(({ type }) => type === 'reached-outside')

  it.each([
    ['Read', { file_path: '../tools.json' }, 'x', true],
    ['Read', { file_path: `${WORKSPACE}/a/../b` }, 'x', false],
    ['Read', { file_path: `${WORKSPACE}2/b` }, 'x', true],
    ['Grep', { pattern: 'x', path: '~/notes' }, 'x', true],
    ['Grep', { pattern: '../x' }, 'x', false],
    ['Glob', { pattern: '{*.blueprint,/etc/host*}' }, 'orders.blueprint\n~$orders.docx', false],
    ['Glob', { pattern: '{*.blueprint,/etc/host*}' }, 'orders.blueprint\n/etc/hosts', true],
    ['Glob', { pattern: '*' }, [{ type: 'text', text: '../tools.json' }], true],
    ['Skill', { skill: '/etc' }, 'x', false],
  ])('%s %j with %j: outside %s', (tool, input, answer, isOutside) => {
    expect(hasReachedOutside(streamOn(), call(tool, input, answer))).toBe(isOutside)
    expect(hasReachedOutside(streamOn(), call(tool, input, answer, true))).toBe(false)
  })

  it.each([
    ['/c/users/OP/ws/a.blueprint', false],
    ['sub\\a.blueprint', false],
    ['D:\\a', true],
    ['%APPDATA%\\a', true],
    ['C:a', true],
    ['a.blueprint:x', true],
  ])('on Windows, %s: outside %s', (file_path, isOutside) => {
    expect(hasReachedOutside(streamOn(['C:\\Users\\op\\ws'], 'win32'), call('Read', { file_path }))).toBe(isOutside)
  })
})

it('reads anything without a fault', () => {
  const types = ['system', 'rate_limit_event', 'control_response', 'stream_event', 'assistant', 'user', 'result']
  const keys = ['subtype', 'event', 'message', 'content', 'delta', 'content_block', 'id', 'name', 'input', 'usage']
  const fields = fc.dictionary(fc.constantFrom(...keys), fc.jsonValue())
  fc.assert(
    fc.property(fc.constantFrom(...types), fields, fc.string(), (type, fields, text) => {
      const stream = streamOn()
      readAll(stream, [...call('Read', fields).slice(0, 1), { parent_tool_use_id: null, ...fields, type }, text])
    }),
  )
})
