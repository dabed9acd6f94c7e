import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { askOpener } from './ask-opener'
import { cutText } from './cut-text'
import { simulationValueRelay, type WindowMessage } from './relay'
import { summaryOf, textOfValue } from './value-summary'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const ORIGIN = 'kelm-studio://app'

/** Two windows that post messages to each other, as in a browser. */
function openWindows(fetchValue: (session: string, key: string) => Promise<unknown>) {
  const nobody: (message: WindowMessage) => void = () => {}
  const handlers = { canvas: nobody, value: nobody }
  const windowOf = (name: 'canvas' | 'value') => ({
    closed: false,
    postMessage: (data: unknown, origin: string) =>
      origin === ORIGIN && handlers[name]({ data, origin, source: name === 'canvas' ? value : canvas } as never),
  })
  const canvas = windowOf('canvas')
  const value = windowOf('value')
  const relay = simulationValueRelay({ fetchValue, origin: ORIGIN, listen: (handler) => (handlers.canvas = handler) })
  const shown: unknown[] = []
  const ask = (opener: typeof canvas | null = canvas) =>
    askOpener({
      opener: opener as never,
      origin: ORIGIN,
      show: (answer) => void shown.push(answer),
      listen(handler) {
        handlers.value = handler
        return () => void (handlers.value = () => {})
      },
    })
  return { relay, canvas, value, shown, ask, handlers }
}

test.each([
  ['a value', async () => ({ a: '<b>' }), { state: 'ready', value: { a: '<b>' } }],
  ['no value any more', async () => null, { state: 'missing' }],
  ['an empty text', async () => '', { state: 'missing' }],
  ['a failure', async () => Promise.reject(new Error('GONE')), { state: 'error', error: 'GONE' }],
])('a window gets %s', async (_, fetchValue, answer) => {
  const { relay, value, shown, ask } = openWindows(fetchValue)
  relay.register(value as never, 's', 'k')
  ask()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(shown).toEqual([answer])
})

test('a window says why there is nothing to show', async () => {
  const { ask, canvas, shown, handlers } = openWindows(async () => 1)
  ask() // The canvas was reloaded, so no window is registered.
  ask(null)
  handlers.canvas = () => {}
  ask()
  await vi.advanceTimersByTimeAsync(30_000)
  canvas.closed = true
  ask()
  expect(shown).toMatchObject(
    ['reloaded since', 'is closed', 'did not answer', 'is closed'].map((error) => ({
      state: 'error',
      error: expect.stringContaining(error),
    })),
  )
})

test('strangers are not heard, on either side', async () => {
  const fetchValue = vi.fn(async () => 1)
  const { relay, value, canvas, shown, ask, handlers } = openWindows(fetchValue)
  relay.register(value as never, 's', 'k')
  const question = { type: 'kelm:simulation-value:ready' }
  handlers.canvas({ data: question, origin: 'https://else.example', source: value } as never)
  expect(fetchValue).not.toHaveBeenCalled()

  fetchValue.mockReturnValue(new Promise(() => {}))
  ask()
  const data = { type: 'kelm:simulation-value', state: 'ready', value: 'forged' }
  handlers.value({ data, origin: ORIGIN, source: {} } as never)
  handlers.value({ data, origin: 'https://else.example', source: canvas } as never)
  expect(shown).toEqual([])
})

test('a value that arrives after its window was opened for another one is dropped', async () => {
  const waiting: ((value: unknown) => void)[] = []
  const { relay, value, shown, ask } = openWindows(() => new Promise((resolve) => waiting.push(resolve)))
  relay.register(value as never, 's', 'old')
  ask()
  relay.register(value as never, 's', 'new')
  ask()
  waiting[1]!('new')
  waiting[0]!('old')
  await vi.advanceTimersByTimeAsync(0)
  expect(shown).toEqual([{ state: 'ready', value: 'new' }])
  value.closed = true
  expect(relay.size()).toBe(0)
})

test.each([
  ['abc', 'abc', '1 KB'],
  [{ a: 1 }, '{\n  "a": 1\n}', '1 field, 1 KB'],
  [['x'.repeat(2_999_990)], expect.any(String), '1 item, 2.9 MB'],
  [null, 'null', '1 KB'],
])('a value is shown with its size', (value, text, summary) => {
  expect(textOfValue(value)).toEqual(text)
  expect(summaryOf(value, textOfValue(value))).toBe(summary)
})

test.each([
  ['short', 'a\nb'],
  ['with many lines', 'a line\n'.repeat(5_000)],
  ['of one line', 'x'.repeat(25_000)],
  ['with a long line', `${'x'.repeat(25_000)}\n${'y\n'.repeat(9_000)}\n\n`],
])('nothing of a text %s is lost in its pieces', (_, text) => {
  const pieces = cutText(text).map((piece) => piece.text)
  expect(pieces.join('').replaceAll('\n', '')).toBe(text.replaceAll('\n', ''))
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThanOrEqual(10_000)
})
