import { expect, test, vi } from 'vitest'
import type { OperationName } from '#libs/bridge'
import type { Sender } from '#runtime/types'
import { createHostBridge } from './bridge'
import { hostFromUrl, isAppSchemeUrl } from './request-host'
import { createFakeRuntime, senderOf } from './runtime-fake'

function setUp() {
  const fake = createFakeRuntime()
  const { page } = fake.runtime.windows.create({})
  const warnings: string[] = []
  const held = { host: null as string | null, isOfSavedUser: true }
  const bridge = createHostBridge({
    bridge: fake.runtime.bridge,
    isStudioUrl: isAppSchemeUrl,
    recordOf: () => ({ kind: 'studio', cluster: held.host }),
    logger: (scope) => ({
      info: vi.fn(),
      warn: (...parts) => void warnings.push([`${scope}:`, ...parts].join(' ')),
      error: vi.fn(),
    }),
  })
  bridge.identifyBy(() => held.isOfSavedUser)
  const ask = (url: string, name: OperationName, ...args: unknown[]) => fake.ask(senderOf(page, { url }), name, ...args)
  return { fake, page, warnings, held, bridge, ask }
}

const A = 'kelm-studio://app/a.example/home'

test.each([
  ['the studio on that cluster', { url: A }, 'A.Example', true],
  ['the same in mixed case', { url: 'kelm-studio://app/A.Example/home' }, 'a.example', true],
  ['the studio on another cluster', { url: 'kelm-studio://app/b.example/home' }, 'a.example', false],
  ['the sign-in screen', { url: 'kelm-studio://app/' }, 'a.example', false],
  ['a frame in the right page', { url: A, top: false }, 'a.example', false],
  ["the cluster's login page", { url: 'https://x.example/a.example/login' }, 'a.example', false],
  ['an encoded slash', { url: 'kelm-studio://app/a.example%2Fx/home' }, 'a.example/x', false],
  ['no text for a host', { url: A }, 7, false],
])("a cluster's cache for %s", async (_, frame, host, allowed) => {
  const { fake, page, bridge } = setUp()
  bridge.handle('cacheStats', () => ({ count: 7, bytes: 70 }))
  const answer = await fake.ask(senderOf(page, frame), 'cacheStats', host)
  expect(answer).toEqual(allowed ? { count: 7, bytes: 70 } : { count: 0, bytes: 0 })
})

test('saved sessions are for the studio alone, and the refusal tells no token', async () => {
  const { fake, page, bridge, ask, warnings } = setUp()
  bridge.handle('vaultGet', (_, host) => ({ host, username: 'demo', token: 'secret' }))
  expect(await ask('kelm-studio://app/', 'vaultGet', 'a.example')).toMatchObject({ token: 'secret' })
  expect(await ask('https://a.example/x/access_token/1-abc', 'vaultGet', 'a.example')).toBeNull()
  expect(await fake.ask({ page, frame: null }, 'vaultGet', 'a.example')).toBeNull()
  expect(warnings).toEqual([
    'vault: refused a saved-session read from https://a.example/x/access_token/…',
    'vault: refused a saved-session read from (no frame)',
  ])
})

test("the Assistant also asks for the host's own record of the window", async () => {
  const { bridge, ask, held, warnings } = setUp()
  const conversation = { id: 'conv-0a1b2c3d', title: 'Orders', createdAt: 1, updatedAt: 2 }
  const list = [{ ...conversation, live: false, busy: false, waiting: false }]
  bridge.handle('assistantList', () => list)
  expect(await ask(A, 'assistantList', 'a.example')).toEqual([])
  held.host = 'a.example'
  expect(await ask(A, 'assistantList', 'A.example')).toEqual(list)
  expect(warnings).toEqual(['assistant: refused an assistant call for a.example from a window main has on no cluster'])
})

test('a page of somebody else than the saved user has no tools and no Assistant', async () => {
  const { page, bridge, ask, held } = setUp()
  const event = { host: 'a.example' } as never
  bridge.handle('agentList', () => ['get_flow'])
  bridge.handle('assistantHistory', () => [event])
  held.host = 'a.example'
  await page.load(A)
  const seen: unknown[] = []
  for (held.isOfSavedUser of [false, true]) {
    const isTold = bridge.push(page, 'onAssistantEvent', event)
    const answers = [await ask(A, 'agentList', 'a.example'), await ask(A, 'assistantHistory', 'a.example', 'conv')]
    seen.push([...answers, page.pushes('onAssistantEvent'), isTold])
  }
  expect(seen).toEqual([
    [[], [], [], false],
    [['get_flow'], [event], [event], true],
  ])
})

test('an operation that nothing handles yet answers as if nothing were there', async () => {
  const { ask, warnings } = setUp()
  expect(await ask(A, 'syncStatus', 'a.example')).toMatchObject({ state: 'idle', host: null })
  await expect(ask(A, 'agentCall', 'a.example', 'x', {})).rejects.toThrow('agent is not available for this cluster')
  expect(warnings).toEqual([])
})

test.each([
  'data:text/html,kelm-studio://app/a.example',
  'about:blank',
  'file:///a.example/x',
  'kelm-studio://app/%E0%A4',
])('%s names no cluster', (address) => expect(hostFromUrl(address)).toBeNull())

test('a canvas command is answered by the page that was asked, and by no other', async () => {
  const { fake, page, bridge } = setUp()
  const other = fake.runtime.windows.create({}).page
  for (const each of [page, other]) await each.load(A)
  const answer = bridge.askCanvas(page, { kind: 'state' })
  const [command] = page.pushes('onCanvasCommand') as [{ id: number }]
  const reply = (from: Sender, result: string) =>
    fake.ask(from, 'replyCanvasCommand', { id: command.id, ok: true, result })
  await reply(senderOf(other), 'another window')
  await reply(senderOf(page, { top: false }), 'a frame in it')
  await reply(senderOf(page, { url: 'https://a.example/login' }), 'a login page')
  await reply(senderOf(page), 'the canvas')
  expect(await answer).toBe('the canvas')
})

test.each(['replaced', 'destroyed'])('a canvas command ends with the document that was asked: %s', async (event) => {
  const { page, bridge } = setUp()
  await page.load(A)
  const answer = bridge.askCanvas(page, { kind: 'state' })
  page.emit(event)
  await expect(answer).rejects.toThrow('that canvas was left')
})

test('a login page in a window hears no push', async () => {
  const { page, bridge } = setUp()
  await page.load('https://a.example/login')
  expect(bridge.push(page, 'onOpenClustersChanged', [])).toBe(false)
  expect(page.pushes('onOpenClustersChanged')).toEqual([])
})
