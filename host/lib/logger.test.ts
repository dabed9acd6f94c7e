import { expect, onTestFinished, test } from 'vitest'
import { attachSink, createLogger } from './logger'
import type { Sink } from './logger'

function streams() {
  const written = { out: '', err: '' }
  return {
    written,
    out: { write: (text: string) => (written.out += text) },
    err: { write: (text: string) => (written.err += text) },
  }
}

const listSink =
  (into: unknown[]): Sink =>
  (...line) =>
    void into.push(line)

test('a line goes to its stream with its scope, and to the sink without', () => {
  const to = streams()
  const seen: unknown[] = []
  const log = createLogger('vault', { ...to, sink: listSink(seen) })
  log.info('status:', '{"available":true}')
  log.warn('no answer from', 3, new TypeError('gone'))
  expect(to.written).toEqual({
    out: '[vault:info] status: {"available":true}\n',
    err: '[vault:warn] no answer from 3 TypeError: gone\n',
  })
  expect(seen).toEqual([
    ['vault', 'info', 'status: {"available":true}'],
    ['vault', 'warn', 'no answer from 3 TypeError: gone'],
  ])
})

test('loggers older than the sink reach it; an older sink can not detach a newer one', () => {
  const to = streams()
  const [first, second, own]: unknown[][] = [[], [], []]
  const log = createLogger('cache', to)
  const detachFirst = attachSink(listSink(first!))
  log.info('one')
  const detachSecond = attachSink(listSink(second!))
  onTestFinished(detachSecond)
  detachFirst()
  log.info('two')
  createLogger('renderer', { ...to, sink: listSink(own!) }).info('mine')
  detachSecond()
  log.info('three')
  expect([first, second, own].map((lines) => lines!.length)).toEqual([1, 1, 1])
})

test('a throwing sink costs neither the line nor its caller', () => {
  const to = streams()
  onTestFinished(
    attachSink(() => {
      throw new Error('full')
    }),
  )
  createLogger('menu', to).error('kept')
  expect(to.written.err).toBe('[menu:error] kept\n')
})
