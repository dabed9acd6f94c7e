// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { forceCloseDatabase, IDBDatabase, IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { locked, stubLocks } from '../../editor/ground/test-locks'
import { createKeptTexts } from './kept-texts'

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  stubLocks()
  let now = 0
  vi.spyOn(Date, 'now').mockImplementation(() => now++)
})

async function openWindow(user = 'me', username = '') {
  const others = new Set(locked)
  const texts = createKeptTexts({ host: 'c.example', user, username, page: () => 'a page' })
  const before = await texts.takeOver()
  const [lock] = [...locked].filter((name) => !others.has(name))
  return {
    ...texts,
    found: before.get('code'),
    async type(text: string): Promise<void> {
      texts.keep('code', () => text)
      window.dispatchEvent(new Event('pagehide'))
      await texts.places()
    },
    /** Ends the window as a crash does, with nothing closed in order. */
    kill: (): void => void locked.delete(lock!),
  }
}

test('a text of a killed window comes back to its user until it is dropped', async () => {
  const first = await openWindow()
  await first.type('typed')
  expect((await openWindow()).found).toBeUndefined()
  first.kill()
  expect((await openWindow('ines')).found).toBeUndefined()

  const next = await openWindow()
  expect(next.found).toBe('typed')
  next.kill()
  const last = await openWindow()
  expect(last.found).toBe('typed')
  last.drop('code')
  await last.close()
  expect((await openWindow()).found).toBeUndefined()
})

test('a text that was kept under the name of its user is found, and stays theirs when they are renamed', async () => {
  const first = await openWindow('ines')
  await first.type('typed')
  first.kill()
  const next = await openWindow('a guid', 'ines')
  expect(next.found).toBe('typed')
  next.kill()
  expect((await openWindow('a guid', 'renamed')).found).toBe('typed')
})

test('of two windows on the same text that were killed together none loses its own', async () => {
  const [one, two] = [await openWindow(), await openWindow()]
  await one.type('one')
  await two.type('two')
  locked.clear()
  // Two windows that open at the same moment get one text each.
  const back = await Promise.all([openWindow(), openWindow()])
  expect(back.map(({ found }) => found).toSorted()).toEqual(['one', 'two'])
  locked.clear()
  // Windows that open one after the other get the newest text first.
  const found = [await openWindow(), await openWindow(), await openWindow()].map((window) => window.found)
  expect(found).toEqual(['two', 'one', undefined])
})

test.each([
  ['a long text, which takes its time to write, is written less often', 10_000_000, 2000],
  ['a short one soon, however busy the machine is', 10, 250],
])('%s', async (_, letters, pause) => {
  const { keep } = await openWindow()
  let [time, reads] = [0, 0]
  vi.spyOn(performance, 'now').mockImplementation(() => time)
  const read = () => {
    reads++
    time += 100
    return 'a'.repeat(letters)
  }
  keep('code', read)
  await expect.poll(() => reads).toBe(1)
  const wait = vi.spyOn(globalThis, 'setTimeout')
  keep('code', read)
  expect(wait.mock.lastCall?.[1]).toBeCloseTo(pause, 0)
})

test('once a full disk has room again, texts are kept and dropped as before', async () => {
  const transaction = vi.spyOn(IDBDatabase.prototype, 'transaction')
  const fill = () =>
    new Promise((resolve) => {
      const db = transaction.mock.contexts.at(-1) as EventTarget
      db.addEventListener('close', resolve)
      forceCloseDatabase(db as never)
    })
  const first = await openWindow()
  await first.type('before')
  await fill()
  await first.type('after')
  first.kill()
  const second = await openWindow()
  expect(second.found).toBe('after')
  await fill()
  second.drop('code')
  await second.close()
  expect((await openWindow()).found).toBeUndefined()
})
