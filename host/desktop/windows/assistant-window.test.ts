import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isAppSchemeUrl } from '../../lib/request-host'
import { createFakeRuntime, type FakePage } from '../../lib/runtime-fake'
import { recordingLog } from '../../lib/test-tools'
import { createAssistantWindow } from './assistant-window'

const [A, B, C] = ['a.example', 'b.example', 'c.example']

function setUp() {
  const { runtime, windows, opened } = createFakeRuntime()
  const made = new Map<string, FakePage>()
  const led: string[] = []
  const ownWindows: string[] = []
  let front: unknown
  const assistant = createAssistantWindow({
    windows: runtime.windows,
    dialogs: runtime.dialogs,
    createView({ cluster }) {
      const view = runtime.views.create({ bridge: 'studio', store: cluster! })
      made.set(cluster!, view.page as FakePage)
      return view
    },
    isStudioUrl: isAppSchemeUrl,
    load: ({ page }, route) => void page.load(`kelm-studio://app${route}`),
    navigate: (_, route) => void led.push(route),
    decorate: () => {},
    openCluster: (host) => void ownWindows.push(host),
    onShown: (page, isShown) => isShown && (front = page),
    openExternal: runtime.shell.openExternal,
    openLink: () => {},
    onStayed: () => {},
    log: recordingLog(),
  })
  return {
    assistant,
    windows,
    opened,
    led,
    ownWindows,
    page: (cluster: string) => made.get(cluster)!,
    front: () => [...made].find(([, page]) => page === front)?.[0],
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a page comes forward once it has drawn itself, unless another cluster was asked for since', () => {
  const { assistant, page, front } = setUp()
  assistant.open(A)
  expect(front()).toBe(A)
  assistant.switchTo(B, null)
  expect(front()).toBe(A)
  assistant.switchTo(C, null)
  assistant.ready(page(B))
  expect(front()).toBe(A)
  assistant.ready(page(C))
  expect(front()).toBe(C)
})

test('a page that says nothing, as it waits for a sign-in, comes forward after eight seconds', () => {
  const { assistant, front } = setUp()
  assistant.open(A)
  assistant.switchTo(B, null)
  vi.advanceTimersByTime(7999)
  expect(front()).toBe(A)
  vi.advanceTimersByTime(1)
  expect(front()).toBe(B)
})

test('who goes back while another page is loading stays there', () => {
  const { assistant, page, front } = setUp()
  assistant.open(A)
  assistant.switchTo(B, null)
  assistant.open(A)
  assistant.ready(page(B))
  vi.advanceTimersByTime(10_000)
  expect(front()).toBe(A)
})

test('a conversation is shown without a load, but a page that still loads is sent there anew', () => {
  const { assistant, page, led } = setUp()
  assistant.open(A)
  assistant.open(A, 'conv-11112222')
  expect([led, page(A).url()]).toEqual([[], expect.stringContaining('&c=conv-11112222')])
  assistant.ready(page(A))
  assistant.open(A, 'conv-33334444')
  assistant.open(A)
  assistant.switchTo(A, null)
  expect(led).toEqual([
    `/${A}/assistant?hidesidebar=true&c=conv-33334444`,
    expect.stringMatching(/^\/a\.example\/assistant\?hidesidebar=true&new=\d+$/),
  ])
})

test.each<[string, Partial<{ stays: boolean; outside: string[]; ownWindows: string[] }>]>([
  [`kelm-studio://app/${A}/assistant?c=conv-11112222`, { stays: false }],
  [`kelm-studio://app/${B}/assistant`, {}],
  [`kelm-studio://app/${A}/access_token/1-x`, {}],
  ['https://docs.example/', { outside: ['https://docs.example/'] }],
  ['file:///etc/passwd', {}],
  [`https://${A}/login?redirect=studio&studio=login`, { ownWindows: [A] }],
  // Another cluster's login page is an address like any other.
  [`https://${B}/login?redirect=studio`, { outside: [`https://${B}/login?redirect=studio`] }],
])('from the page of a cluster %s leads to %j', async (address, expected) => {
  const { assistant, page, opened, ownWindows } = setUp()
  assistant.open(A)
  page(A).presses = 1
  const stays = !page(A).goTo(address)
  // One press opens one address.
  if (stays) page(A).goTo(address)
  await vi.advanceTimersByTimeAsync(0)
  const found = { stays, outside: opened, ownWindows: [...new Set(ownWindows)] }
  expect(found).toEqual({ stays: true, outside: [], ownWindows: [], ...expected })
})

test('a window that was closed is built anew', () => {
  const { assistant, windows, page, front } = setUp()
  assistant.open(A)
  assistant.switchTo(B, null)
  const before = page(A)
  windows[0]!.destroy()
  vi.advanceTimersByTime(10_000)
  expect([assistant.switchTo(A, null), front()]).toEqual([false, A])
  assistant.open(A)
  expect(page(A)).not.toBe(before)
})
