import { expect, test, vi } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createCanvasFlush } from './canvas-flush'

test('a write waits until each canvas of its cluster has answered once, and never for long', async () => {
  vi.useFakeTimers()
  const log = recordingLog()
  let sent = ''
  const canvases = createCanvasFlush({ log, send: (_, { id }) => ((sent = id), [1, 2]) })
  const settled = vi.fn()
  void canvases.flush('a', 'x').then(settled)
  expect([canvases.ready('b', sent, 1), canvases.ready('a', sent, 1), canvases.ready('a', sent, 1)]).toEqual([
    false,
    true,
    false,
  ])
  await vi.advanceTimersByTimeAsync(1000)
  expect(settled).not.toHaveBeenCalled()
  canvases.ready('a', sent, 2)
  await vi.advanceTimersByTimeAsync(0)
  expect(settled).toHaveBeenCalledOnce()
  void canvases.flush('a', 'x').then(settled)
  await vi.advanceTimersByTimeAsync(1500)
  expect([settled.mock.calls.length, canvases.ready('a', sent, 1)]).toEqual([2, false])
  const broken = createCanvasFlush({
    log,
    send() {
      throw new Error('gone')
    },
  })
  await broken.flush('a', 'x')
  expect(log.lines).toEqual([
    'warn: wrote to a blueprint on a without hearing from every window',
    'warn: could not ask the canvases to flush: gone',
  ])
  vi.useRealTimers()
})
