// @vitest-environment happy-dom
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import ConsoleStandalone from './ConsoleStandalone.vue'
import { createConsoleLines } from './console-lines'
import { loggedValue, type ConsoleMessage } from '../../edits/history/console-message'
import { previewOf } from './value-texts'

const messages = (...data: unknown[]): ConsoleMessage[] => data.map((one) => ({ message: { date: 0, data: one } }))

test.each([
  ['the JSON of an object', '{"a":1}', { a: 1 }],
  ['a text that is no JSON', 'a < b', 'a < b'],
  ['coloured JSON', '<span class="x">{"a": <span>1</span>}</span>', { a: 1 }],
  ['markup that colours nothing', '<img src=x onerror=alert(1)>', '<img src=x onerror=alert(1)>'],
  ['markup behind a colour', '<span>hi</span><img src=x onerror=alert(1)>', 'hi'],
  ['an object', { a: '<b>' }, { a: '<b>' }],
  ['nothing', undefined, null],
])('what was logged is read: %s', (_, data, value) => {
  expect(loggedValue(data)).toEqual(value)
})

test('a console shows the newest hundred lines, the oldest first', () => {
  const { rows, add } = createConsoleLines({ previous: [], handedOver: messages(2, 1) })
  add(messages(3, 4))
  for (let i = 5; i <= 101; i++) add(messages(i))
  expect(rows.value.map(({ value }) => value)).toEqual(Array.from({ length: 100 }, (_, i) => i + 2))
})

test('dividers tell what came before the window was loaded, and while the operator looked away', () => {
  const { rows, add, lookAway, searchText, clear } = createConsoleLines({
    previous: messages('old 2', 'old 1'),
    handedOver: [],
  })
  const shown = () => rows.value.flatMap(({ value, divider }) => (divider ? [divider, value] : [value]))
  lookAway(0) // Nothing has come yet.
  expect(shown()).toEqual(['old 1', 'old 2'])

  add(messages('a', 'b'))
  lookAway(0)
  expect(shown()).toEqual(['old 1', 'old 2', 'Previous session', 'a', 'b'])
  add(messages('c'))
  expect(shown().slice(-3)).toEqual(['b', 'NEW', 'c'])
  lookAway(1)
  expect(shown().slice(-3)).toEqual(['b', expect.stringMatching(/^\d\d:\d\d:00$/), 'c'])
  add(messages('d'))
  expect(shown().slice(-2)).toEqual(['NEW', 'd'])

  searchText.value = 'OLD'
  expect(shown()).toEqual(['old 1', 'old 2'])
  searchText.value = ''
  clear()
  add(messages('e'))
  expect(shown()).toEqual(['e'])
})

test.each([
  [{ a: 1, b: 2 }, '', '{a: 1, b: 2}'],
  [{ a: [1, 2], b: { c: 1 }, d: null }, '', '{a: Array(2), b: {…}, d: null}'],
  [{ a: 'x'.repeat(28) }, '', `{a: "${'x'.repeat(28)}"}`],
  [{ a: 'x'.repeat(29) }, '', '{…}'],
  [{ a: 1, b: 2, c: 3, d: 4 }, '', '{…}'],
  [{ a: 1, b: 2, c: 3, d: 4 }, 'B', '{b…}'],
  [{ x1: 0, x2: 0, x3: 0, x4: 0, y: 'x5' }, 'x', '{x1, x2, x3, +2…}'],
  [{}, 'x', '{}'],
  [[1, 2, 3], '', 'Array(3)'],
])('%o, searched for "%s", is closed as %s', (value, searchText, preview) => {
  expect(
    previewOf(value, searchText)
      .map(({ text }) => text)
      .join(''),
  ).toBe(preview)
})

test('a window that loads again shows the newest ten lines of its blueprint, and the new ones below them', async () => {
  vi.spyOn(ClusterSocket, 'request').mockResolvedValue({ title: 'Orders', _meta: { guid: 'one' } })
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:guid', component: ConsoleStandalone }],
  })
  await router.push('/one')
  const box = document.createElement('div')
  const lines = () =>
    [...box.querySelectorAll('.console-scroll > li')].map((line) => line.textContent.trim().split(' ').at(-1))
  async function load() {
    const app = createApp(ConsoleStandalone).use(router)
    app.mount(box)
    await vi.waitFor(() => expect(box.textContent).toContain('Orders'))
    return app
  }
  const log = (data: number, blueprint = 'one', message: unknown = { date: 0, data }) =>
    eventhub.emit('broadcast', { channel_id: `blueprint:${blueprint}:console`, event: 'log', message })

  const first = await load()
  log(0, 'two')
  log(0, 'one', null)
  for (let line = 1; line <= 12; line++) log(line)
  await vi.waitFor(() => expect(lines()).toHaveLength(12))
  first.unmount()

  const second = await load()
  expect(lines()).toEqual(['3', '4', '5', '6', '7', '8', '9', '10', '11', '12'])
  log(13)
  await vi.waitFor(() => expect(lines().slice(-3)).toEqual(['12', 'session', '13']))
  second.unmount()
})
