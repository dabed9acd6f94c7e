import * as fc from 'fast-check'
import { expect, it, vi } from 'vitest'
import { createRpc } from './rpc'

function connect(onRequest: (method: string, params: object) => unknown = () => ({})) {
  const written: unknown[] = []
  const notified: unknown[] = []
  const rpc = createRpc({
    write: (line) => written.push(JSON.parse(line)) > 0,
    onNotification: (...said) => notified.push(said),
    onRequest,
  })
  return {
    ...rpc,
    written,
    notified,
    say: (...lines: unknown[]) => rpc.hear(lines.map((line) => JSON.stringify(line))),
  }
}

it('gives each answer to whoever asked, and tells why one was refused', async () => {
  const { request, notify, say, hear, written } = connect()
  const asked = [request('a'), request('b', { x: 1 }), request('c')]
  notify('d')
  expect(written).toEqual([
    { id: 1, method: 'a', params: {} },
    { id: 2, method: 'b', params: { x: 1 } },
    { id: 3, method: 'c', params: {} },
    { method: 'd' },
  ])
  hear(['', 'no JSON', '[]'])
  // An id is a number here, and an error counts more than a result.
  say({ id: '2', result: 'nobody asked' }, { id: 3, error: { code: 'x' }, result: 1 }, { id: 2, result: 'yes' })
  say({ id: 1, error: { code: -5, message: 'no' } })
  expect(await Promise.allSettled(asked)).toEqual([
    { status: 'rejected', reason: Object.assign(new Error('no'), { code: -5 }) },
    { status: 'fulfilled', value: 'yes' },
    { status: 'rejected', reason: new Error('the engine refused the request') },
  ])
})

it('answers what the program asks, and refuses what nobody answers', async () => {
  const { say, written, notified } = connect((method) => {
    if (method === 'known') return Promise.resolve({ decision: 'accept' })
    throw new Error('unknown')
  })
  say({ id: 0, method: 'known' }, { id: 'x', method: 'unknown', params: [] }, { method: 'told', params: { a: 1 } })
  await vi.waitFor(() => expect(written).toHaveLength(2))
  expect(written).toContainEqual({ id: 0, result: { decision: 'accept' } })
  expect(written).toContainEqual({ id: 'x', error: { code: -32601, message: 'not supported by this client' } })
  expect(notified).toEqual([['told', { a: 1 }]])
})

it('says and hears nothing more once it is closed', async () => {
  let decide = (_answer: object): void => {}
  const { request, notify, close, say, written, notified } = connect(() => new Promise((resolve) => (decide = resolve)))
  const waiting = request('a')
  say({ id: 1, method: 'ask' })
  close()
  decide({})
  say({ method: 'told' })
  await expect(waiting).rejects.toThrow('the connection to the engine is closed')
  await expect(request('b')).rejects.toThrow('the connection to the engine is closed')
  expect([notify('c'), written.length, notified]).toEqual([false, 1, []])
})

it('takes any line', () => {
  const { hear, request } = connect()
  request('a').catch(() => {})
  const fields = fc.record(
    { id: fc.constantFrom(1, null, 'x'), method: fc.jsonValue(), error: fc.jsonValue() },
    { requiredKeys: [] },
  )
  fc.assert(
    fc.property(
      fc.oneof(
        fc.string(),
        fields.map((line) => JSON.stringify(line)),
      ),
      (line) => hear([line]),
    ),
  )
})
