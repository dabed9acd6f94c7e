import { expect, test, vi } from 'vitest'
import { Logger } from './logger'

test('keeps the newest 500 lines as text, whatever was logged', () => {
  const log = new Logger('ws')
  const print = vi.spyOn(console, 'log').mockImplementation(() => {})
  const loop: { self?: unknown } = {}
  loop.self = loop
  log.debug('first')
  for (let i = 0; i < 497; i++) log.info('line', i)
  log.warn('Requesting', ['GET', 'on', 'info'])
  log.error(loop)
  log.error('failed', { code: 500 }, new Error('gone'), undefined)
  expect(print).not.toHaveBeenCalled()

  const lines = Logger.stringified()
  expect(lines).toHaveLength(500)
  expect(lines[0]).toMatch(/^\[\d\d:\d\d:\d\d\] \[ws\] - info: line 0$/)
  expect(lines.at(-3)).toMatch(/\[ws\] - warn: Requesting GET on info$/)
  expect(lines.at(-1)).toContain('error: failed {"code":500} Error: gone')

  ;(globalThis as unknown as { Logger: typeof Logger }).Logger.recent()
  expect(print).toHaveBeenCalledTimes(500)
  expect(print.mock.lastCall!.slice(0, 4)).toEqual([
    expect.stringMatching(/^%c\[.+\] \[ws\] - %cerror:$/),
    'font-weight: bold;',
    'color: #DC322F;',
    'failed',
  ])
})
