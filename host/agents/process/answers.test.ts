import { expect, it, vi } from 'vitest'
import { createAnswers } from './answers'
import { createToolSets } from './conversation'
import type { AgentReply } from './types'

function setUp({ stateDir = '/state' } = {}) {
  const replies: Exclude<AgentReply, { kind: string }>[] = []
  const build = vi.fn((options: { traceSession?: string }) => [
    { name: 'get_flow', description: '', inputSchema: {}, of: options.traceSession ?? 'all', run: () => {} },
  ])
  type Tools = ReturnType<typeof build>
  const callTool = vi.fn(async (tools: readonly Tools[0][], name: string, args: object, signal: AbortSignal) => {
    if ('wait' in args) await new Promise((resolve) => signal.addEventListener('abort', resolve))
    return { content: [{ type: 'text' as const, text: tools[0]!.of }], ...('odd' in args ? { f: () => {} } : {}) }
  })
  const ask = createAnswers({
    toolSets: createToolSets({ build, stateDir }),
    callTool,
    post: (reply) => void replies.push(structuredClone(reply) as (typeof replies)[0]),
  })
  const call = async (conversation?: string, args?: object) => {
    await ask({ kind: 'call', id: replies.length, name: 'get_flow', args, conversation })
    const reply = replies.at(-1)!
    return reply.ok ? (reply.result!.content[0] as { text: string }).text : reply.error
  }
  return { ask, call, replies, build, callTool }
}

it('keeps the tools of each conversation apart, and lets go of the one that was used longest ago', async () => {
  const { ask, call, replies, build } = setUp()
  expect(await call()).toBe('all')
  const keys = Array.from({ length: 12 }, (_, i) => `talk-${1000 + i}`)
  for (const key of keys) expect(await call(key)).toBe(key)
  await call(keys[0])
  await call('talk-9999')
  build.mockClear()
  await call(keys[0])
  expect(build).not.toHaveBeenCalled()
  await call(keys[1])
  expect(build.mock.calls).toEqual([[expect.objectContaining({ undoDir: `/state/conversations/${keys[1]}/undo` })]])

  for (const forgotten of [true, false]) {
    await ask({ kind: 'forget', id: 0, conversation: keys[1] })
    expect(replies.at(-1)).toEqual({ id: 0, ok: true, forgotten })
  }
  for (const key of ['Talk-1000', 'talk-10', 'a'.repeat(65), '-talk-1000', 'talk.1000', '../talk-1000', ''])
    expect(await call(key)).toBe('not a conversation key')
})

it('has no place for a conversation without a state folder, and still serves the others', async () => {
  const { call } = setUp({ stateDir: '' })
  expect(await call('talk-1000')).toMatch(/no state directory/)
  expect(await call()).toBe('all')
})

it('runs no refused tool, by itself or in a batch', async () => {
  const { ask, replies, build } = setUp()
  await ask({ kind: 'call', id: 1, name: 'current_cluster' })
  await ask({ kind: 'call', id: 2, name: 'read_batch', args: { calls: [{ tool: 'list_clusters' }] } })
  expect(replies).toMatchObject([
    { id: 1, ok: false },
    { id: 2, ok: false, error: /^read_batch cannot run/ },
  ])
  expect(build).not.toHaveBeenCalled()
})

it('says of a tool that has done its work that it has, also when the result cannot be sent', async () => {
  const { ask, call, replies } = setUp()
  expect(await call(undefined, { odd: true })).toMatch(/^the tool ran and its effects landed, but .*clone/)
  await ask({ kind: 'list', id: 5 })
  expect(replies.at(-1)).toEqual({ id: 5, ok: true, tools: [{ name: 'get_flow', description: '', inputSchema: {} }] })
  await ask({ kind: 'else', id: 6 })
  expect(replies.at(-1)).toEqual({ id: 6, ok: false, error: 'unknown message kind: else' })
})

it('stops the one call that is named', async () => {
  const { ask, replies } = setUp()
  const calls = [1, 2].map((id) => ask({ kind: 'call', id, name: 'get_flow', args: { wait: true } }))
  await ask({ kind: 'cancel', target: 3 })
  await ask({ kind: 'cancel', target: 2 })
  await calls[1]
  expect(replies).toMatchObject([{ id: 2, ok: true }])
  await ask({ kind: 'cancel', target: 1 })
  await calls[0]
})
