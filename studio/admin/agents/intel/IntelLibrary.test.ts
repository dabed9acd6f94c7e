// @vitest-environment happy-dom
import { valueAt } from '#components/format/row'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { textOf } from '#libs/values'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import IntelLibrary from './IntelLibrary.vue'

let app: App
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  app.unmount()
  document.body.replaceChildren()
  vi.useRealTimers()
})

const LATE = { _meta: { guid: 'late' }, title: 'Late orders', kind: 'a "b', observed_at: 2 }
const HELD = { _meta: { guid: 'held' }, title: 'Held orders', kind: 'domain_rule', observed_at: 1 }

/** The page before a cluster whose answers to searches and removals the test gives. */
async function open(address = '/library') {
  ClusterRest.customHost = 'a.example'
  const asked: { query: string; answer(results: object[]): void; refuse(code: string): void }[] = []
  vi.spyOn(ClusterSocket, 'request').mockImplementation((method, path, options) => {
    if (path.endsWith('/status')) return Promise.resolve({ initialized: true, entries: 2 })
    return new Promise((resolve, reject) => {
      asked.push({
        query: method === 'DELETE' ? path : textOf(valueAt(options, 'body.query')),
        answer: (results) => resolve({ results, total: results.length }),
        refuse: (code) => reject(new Error(code)),
      })
    })
  })
  const component = IntelLibrary
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:path(.*)*', component }] })
  await router.push(address)
  app = createApp(IntelLibrary).use(router)
  app.mount(document.body.appendChild(document.createElement('div')))
  const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
  await pass()
  asked[0]!.answer([HELD, LATE])
  await pass()

  const box = document.querySelector('input')!
  return {
    asked,
    pass,
    box,
    text: () => document.body.textContent!,
    press: async (name: string, within: ParentNode = document) => {
      const buttons = [...within.querySelectorAll<HTMLElement>('button, tr')]
      buttons.find((one) => one.textContent!.trim().startsWith(name))!.click()
      await pass()
    },
    async type(text: string) {
      box.value = text
      box.dispatchEvent(new Event('input'))
      await pass()
    },
    /** Whether the key does what it does everywhere. */
    isFree: (key: string) => box.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true, bubbles: true })),
  }
}

test.each(['answer', 'refuse'] as const)('a search that typing overtook changes nothing by its %s', async (end) => {
  const { asked, pass, type, text } = await open()
  await type('lat')
  await pass(350)
  await type('late')
  if (end === 'answer') asked[1]!.answer([])
  else asked[1]!.refuse('SHARD_FAILED')
  await pass(300)
  expect(text()).toContain('Held orders')
  expect(text()).not.toContain('SHARD_FAILED')
  await pass(50)
  expect(asked.slice(1).map(({ query }) => query)).toEqual(['lat', 'late'])
  asked[2]!.answer([LATE])
  await pass()
  expect(text()).toContain('1 result')
  expect(text()).not.toContain('Held orders')
})

test('a store that was taken back offers to begin anew, in place of the search that failed', async () => {
  const { asked, pass, press, type, text } = await open()
  await type('late')
  await pass(350)
  asked.at(-1)!.refuse('INTEL_NOT_INITIALIZED')
  await pass()
  vi.mocked(ClusterSocket.request).mockResolvedValue({ initialized: false })
  await press('Try again')
  expect(text()).toContain('Initialize intel')
})

test('a search that fails leaves the box to whoever is typing in it', async () => {
  const { asked, pass, type, box, text } = await open()
  box.focus()
  await type('lat')
  await pass(350)
  asked.at(-1)!.refuse('SHARD_FAILED')
  await pass()
  expect([document.activeElement, text()]).toEqual([box, expect.stringContaining('Try again')])
  expect(text()).not.toContain('Held orders')
  await type('late')
  await pass(350)
  asked.at(-1)!.answer([LATE])
  await pass()
  expect(text()).toContain('Late orders')
})

test('a learning that was opened by its address gives the keyboard to its row', async () => {
  const { pass } = await open('/library?record=held')
  document.querySelector<HTMLElement>('[aria-label="Close intel details"]')!.click()
  await pass()
  expect(document.activeElement).toBe(document.querySelector('tbody tr:nth-child(2)'))
})

test('Tab completes and stays in the box, until Escape', async () => {
  const { isFree, type, box, pass } = await open()
  await type('ta')
  expect(isFree('Tab')).toBe(false)
  await pass()
  expect(box.value).toBe('tags:')
  await type('invoice')
  expect(isFree('Tab')).toBe(false)
  isFree('Escape')
  expect(isFree('Tab')).toBe(true)
})

test('filters become chips, whatever an agent wrote and whether their field is known or not', async () => {
  const { asked, press, type, isFree, pass, box, text } = await open()
  await press('a "b')
  expect(document.querySelector('[role="dialog"]')).toBeNull()
  await type('status:"on hold')
  isFree('Enter')
  await pass()
  await type('conf=verified soon ')
  isFree('Enter')
  await pass()
  expect([...document.querySelectorAll('.chip')].map((chip) => chip.getAttribute('title'))).toEqual([
    'kind="a \\"b"',
    'status:"on hold"',
    'conf=verified',
  ])
  expect(box.value).toBe('soon')
  expect(asked.at(-1)!.query).toBe('status:"on hold" soon')
  asked.at(-1)!.answer([LATE])
  await pass()
  expect(text()).toContain('0 of 1 results')
})

test('a learning that could not be removed stays open and says why; a removed one is gone at once', async () => {
  const { asked, press, pass, text } = await open('/library?record=held')
  const panel = () => document.querySelector('[role="dialog"]')
  await press('Remove stale intel')
  await press('Remove record')
  asked.at(-1)!.refuse('INSUFFICIENT_PERMISSIONS')
  await pass()
  expect(panel()!.textContent).toContain('Your account may not change this.')

  await press('Remove record')
  expect(asked.at(-1)!.query).toBe('blueprintactions/intel/held')
  asked.at(-1)!.answer([])
  await pass()
  expect(panel()).toBeNull()
  expect(text()).toContain('Late orders')
  expect(text()).not.toContain('Held orders')
})
