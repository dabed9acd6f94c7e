import type { DesktopBridge } from '#libs/bridge'
import { createContext, runInContext } from 'node:vm'
import { describe, expect, test } from 'vitest'
import { bridgeScript, type BridgeKind } from './bridge-script'

/** A page as the browser makes it: the binding first, then the bridge script, then the page's own code. */
function openPage(kind?: BridgeKind) {
  const sent: { id?: number; ch: string; args: unknown[] }[] = []
  const errors: unknown[] = []
  const context = createContext({
    reportError: (error: unknown) => errors.push(error),
    rawBinding: (text: string) => sent.push(JSON.parse(text)),
  })
  const run = (code: string) => runInContext(code, context)
  // Browsers have this method, this Node does not.
  run('Uint8Array').prototype.toBase64 = function (this: Uint8Array) {
    return Buffer.from(this).toString('base64')
  }
  const script = bridgeScript({ binding: 'rawBinding', receiver: 'fromHost' }, kind)
  run(script)
  const hand = run('fromHost') as (text: string) => void
  return {
    sent,
    errors,
    run,
    script,
    bridge: run('globalThis.kelmDesktop') as DesktopBridge,
    hostSays: (message: object) => hand(JSON.stringify(message)),
  }
}

describe('the page', () => {
  test('sees the bridge, never the way to the host process, and can change neither', () => {
    const { run } = openPage()
    expect(run('typeof rawBinding')).toBe('undefined')
    expect(run('Object.keys(globalThis)')).not.toContain('fromHost')
    run('kelmDesktop.vaultGet = 1; kelmDesktop.more = 1; kelmDesktop = 1; fromHost = 1')
    expect(run('[fromHost, kelmDesktop.vaultGet, kelmDesktop.more].map((value) => typeof value).join()')).toBe(
      'function,function,undefined',
    )
  })

  test('keeps the first bridge when its globals serve a second document', () => {
    const { run, script, bridge } = openPage()
    run('globalThis.rawBinding = () => {}')
    run(script)
    expect(run('typeof rawBinding')).toBe('undefined')
    expect(run('kelmDesktop')).toBe(bridge)
  })

  test('cannot break the bridge, or steer it to another channel, by replacing what it is made of', async () => {
    const { run, sent, hostSays } = openPage()
    run(`
      const bad = () => { throw new Error('replaced') }
      for (const name of ['JSON', 'Promise', 'String', 'Number', 'Error', 'Uint8Array', 'Reflect']) {
        globalThis[name] = bad
      }
      for (const proto of [Array.prototype, Map.prototype, Function.prototype]) {
        for (const name of ['map', 'push', 'forEach', 'get', 'set', 'call', 'apply', 'bind']) {
          if (name in proto) proto[name] = bad
        }
      }
      Array.prototype[Symbol.iterator] = bad
      Object.prototype.id = 99
      Object.prototype.toJSON = () => '"],"ch":"kelm:vaultGet'
    `)
    const answer = run(`kelmDesktop.cachePut('here', { guid: 'a' })`)
    let pushed: unknown
    run('kelmDesktop.onWindowNavigate')((to: unknown) => (pushed = to))
    expect(sent[0]).toMatchObject({ id: 1, ch: 'kelm:cachePut' })
    expect(sent[0]!.args).toHaveLength(2)
    hostSays({ id: 1, ok: true })
    hostSays({ ch: 'kelm:onWindowNavigate', data: { route: '/here/home' } })
    await expect(answer).resolves.toBe(true)
    expect(pushed).toMatchObject({ route: '/here/home' })
  })
})

test('answers reach the call that asked, in any order', async () => {
  const { bridge, hostSays } = openPage()
  const first = bridge.lastRoute('a')
  const second = bridge.agentCall('b', 'tool', {})
  const third = bridge.saveRoute('c', '/c/home')
  hostSays({ id: 3 })
  hostSays({ id: 2, err: 'agent is not available for this cluster' })
  hostSays({ id: 1, ok: '/a/home' })
  hostSays({ id: 1, ok: 'too late' })
  await expect(first).resolves.toBe('/a/home')
  await expect(second).rejects.toThrow('agent is not available for this cluster')
  await expect(third).resolves.toBeUndefined()
})

// Callers in a page are not held to the types.
const calls: [name: keyof DesktopBridge, given: unknown[], sent: unknown[]][] = [
  ['rememberCluster', [7, 'soon', 5], ['7', 0, null]],
  ['rememberCluster', ['a', '12', '#ffffff'], ['a', 12, '#ffffff']],
  ['openCluster', ['a', { path: '/a' }], ['a']],
  ['openCluster', ['a', '/a/home'], ['a', '/a/home']],
  ['vaultSave', [{ host: 'a', token: 't', more: 1 }], [{ host: 'a', username: '', token: 't' }]],
  ['vaultSave', [null], [{ host: '', username: '', token: '' }]],
  ['cachePut', ['a', { guid: 'g', actions: [{ x: 1 }] }], ['a', { guid: 'g', actions: [{ x: 1 }] }]],
  ['agentsSetShared', ['a', 1], ['a', 1]],
  [
    'notifyEvent',
    [{ type: 'health', host: 'a', count: 'x', critical: 'yes', more: 1 }],
    [{ type: 'health', host: 'a', title: '', body: '', count: 0, critical: false }],
  ],
  ['assistantSend', ['a', null, 5, { blueprint: 'g' }], ['a', '', '5', { blueprint: 'g' }, '']],
  ['agentCall', ['a', 'tool'], ['a', 'tool']],
  ['assistantSend', ['a', 'c', 'text', undefined, 'i'], ['a', 'c', 'text', null, 'i']],
  ['assistantPublishLanes', ['a', 'lead', 'helper'], ['a', 'lead', []]],
  ['assistantPublishLanes', ['a', 'lead', [1, 'b']], ['a', 'lead', ['1', 'b']]],
  ['assistantAttachData', ['a', 'n', new Uint8Array([0, 1, 254, 255]).subarray(1)], ['a', 'n', { $bytes: 'Af7/' }]],
  ['assistantApprovalSlot', ['a', 'c', 'i', null], ['a', 'c', 'i', null]],
  [
    'assistantApprovalSlot',
    ['a', 'c', 'i', { x: '1', bottom: 2, width: 3, room: '4', covered: 1, top: 5 }],
    ['a', 'c', 'i', { x: 1, bottom: 2, width: 3 }],
  ],
  [
    'assistantApprovalSlot',
    ['a', 'c', 'i', { x: 1, bottom: 2, width: 3, room: 4, covered: true, mayNotPublish: true }],
    ['a', 'c', 'i', { x: 1, bottom: 2, width: 3, room: 4, covered: true, mayNotPublish: true }],
  ],
  ['replyCanvasCommand', [{ id: 4, ok: true, result: null }], [{ id: 4, ok: true, result: null }]],
]
test.each(calls)('%s(%j) sends %j', (name, given, args) => {
  const { bridge, sent } = openPage()
  void (bridge[name] as (...given: unknown[]) => unknown)(...given)
  expect(sent).toEqual([{ ...(name === 'replyCanvasCommand' ? {} : { id: 1 }), ch: `kelm:${name}`, args }])
})

test('an event that is no record is answered without asking the host process', async () => {
  const { bridge, sent } = openPage()
  await expect(bridge.notifyEvent('health' as never)).resolves.toBeNull()
  expect(sent).toEqual([])
})

test('a subscription ends alone, and a failing listener costs the others nothing', () => {
  const { bridge, hostSays, errors } = openPage()
  const heard: unknown[][] = []
  const stop = bridge.onAssistantOverviewChanged((...payload) => heard.push(['first', ...payload]))
  bridge.onAssistantOverviewChanged(() => {
    throw new Error('broken listener')
  })
  bridge.onAssistantOverviewChanged((...payload) => heard.push(['last', ...payload]))
  hostSays({ ch: 'kelm:onAssistantOverviewChanged' })
  expect(heard).toEqual([['first'], ['last']])
  expect(errors).toHaveLength(1)

  stop()
  stop()
  hostSays({ ch: 'kelm:onAssistantOverviewChanged' })
  hostSays({ ch: 'kelm:onMenuAction', data: { action: 'find' } })
  expect(heard).toEqual([['first'], ['last'], ['last']])
})

test("a card's page has the card's operations alone, and only what they know leaves it", () => {
  const { run, sent } = openPage('card')
  expect([run('typeof kelmDesktop'), run('Object.keys(kelmApproval).length')]).toEqual(['undefined', 7])
  run(`
    kelmApproval.answer('yes', { dontAsk: 1, publishWhenReady: true, features: ['web', 7], digest: 'x' })
    kelmApproval.answer(true)
    kelmApproval.size('tall')
  `)
  expect(sent.map(({ ch, args }) => [ch, ...args])).toEqual([
    ['kelm:approval:answer', false, { dontAsk: false, publishWhenReady: true, features: ['web', '7'] }],
    ['kelm:approval:answer', true, { dontAsk: false, publishWhenReady: false }],
    ['kelm:approval:size', 0],
  ])
})
