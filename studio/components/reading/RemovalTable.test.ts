// @vitest-environment happy-dom
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, type App } from 'vue'
import RemovalTable from './RemovalTable.vue'
import { useList, type ListReading } from './use-list'

let app: App
let list: ListReading<string>
/** The list on the cluster. */
let stored: string[]
const read = vi.fn<() => Promise<string[]>>()
const remove = vi.fn<(entry: string) => Promise<unknown>>()

const settle = () => new Promise((resolve) => setTimeout(resolve))
const rows = () => [...document.querySelectorAll('tr')].map(({ textContent }) => textContent!.trim())
const text = () => document.getElementById('app')!.textContent
/** Presses the button of a row: by keyboard, unless `detail` counts the clicks. */
async function press(row: number, detail = 0): Promise<void> {
  document.querySelectorAll('button')[row]!.dispatchEvent(new MouseEvent('click', { detail }))
  await settle()
}

beforeEach(async () => {
  stored = ['ines', 'otto', 'mira']
  read.mockReset().mockImplementation(async () => [...stored])
  remove.mockReset().mockImplementation(async (entry) => (stored = stored.filter((one) => one !== entry)))
  class Observer {
    observe() {}
    disconnect() {}
  }
  vi.stubGlobal('IntersectionObserver', Observer)
  document.body.innerHTML = '<div id="app"></div>'
  app = createApp({
    setup() {
      list = useList({ path: () => 'members', read })
      const own = (entry: string) => entry
      const fixed = { list, remove, keyOf: own, textOf: own, label: 'Remove', failed: 'Not loaded' }
      const slots = {
        row: ({ entry }: { entry: string }) => h('td', entry),
        waiting: () => 'Loading',
        empty: () => 'Nobody',
      }
      return () => h(RemovalTable<string>, fixed, slots as never)
    },
  })
  app.mount('#app')
  await settle()
})
afterEach(() => app.unmount())

test('a press removes one, and the second of a double click nobody else', async () => {
  await press(0, 1)
  await press(0, 2)
  expect([rows(), remove.mock.calls]).toEqual([['otto', 'mira'], [['ines', 'members']]])
})

test('a click on a row that has only just moved under the pointer removes nobody', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  stored = ['otto', 'mira']
  await list.load()
  await settle()
  await press(0, 1)
  expect(remove).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  await press(0, 1)
  expect(rows()).toEqual(['mira'])
  vi.useRealTimers()
})

test('a long list can be searched, by words in any order, and a removal there takes the one that is seen', async () => {
  const field = () => document.querySelector('input')
  expect(field()).toBe(null)
  stored = [...Array.from({ length: 20 }, (_, at) => `user ${at}`), 'mira okafor', 'otto brandt']
  await list.load()
  await settle()
  field()!.value = 'OKA mi'
  field()!.dispatchEvent(new Event('input'))
  await settle()
  expect(rows()).toEqual(['mira okafor'])
  await press(0)
  expect([remove.mock.calls, text()]).toEqual([[['mira okafor', 'members']], expect.stringContaining('No matches.')])
})

test('until the list was read again no other button acts', async () => {
  let answer: (entries: string[]) => void = () => {}
  read.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await press(0)
  await press(1)
  answer(['otto', 'mira'])
  await settle()
  expect([rows(), remove.mock.calls.length]).toEqual([['otto', 'mira'], 1])
})

test('who was removed is gone also when the list cannot be read again; a refused one stays, and says why', async () => {
  read.mockRejectedValueOnce(new NoAnswerError())
  await press(0)
  expect(rows()).toEqual(['otto', 'mira'])
  remove.mockRejectedValueOnce(new Error('INSUFFICIENT_PERMISSIONS'))
  await press(0)
  expect([rows(), text()]).toEqual([['otto', 'mira'], expect.stringContaining('INSUFFICIENT_PERMISSIONS')])
})

test('whoever closed the list before the answer hears that nobody was removed', async () => {
  const told = vi.fn<(notice: { body: unknown }) => void>()
  eventhub.on('notifications:open', told as never)
  let refuse: (error: Error) => void = () => {}
  remove.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)))
  await press(0)
  app.unmount()
  refuse(new Error('INSUFFICIENT_PERMISSIONS'))
  await settle()
  expect(String(told.mock.calls[0]?.[0].body)).toMatch(/ines was not removed.*INSUFFICIENT_PERMISSIONS/)
})

test('only the cluster says that there is nobody', async () => {
  read.mockRejectedValueOnce(new Error('INTERNAL_ERROR'))
  list.reset()
  await list.load()
  await settle()
  expect(text()).toMatch(/^Not loaded.*INTERNAL_ERROR/)
  stored = []
  await list.load()
  await settle()
  expect(text()).toBe('Nobody')
})

test('changes made at once wait for each other, so that the last list is the newest', async () => {
  const add = (name: string) => async () => void (stored = [...stored, name])
  await Promise.all(['lena', 'piet'].map((name) => list.change(name, add(name), (all) => all)))
  expect(list.value).toEqual(['ines', 'otto', 'mira', 'lena', 'piet'])
})
