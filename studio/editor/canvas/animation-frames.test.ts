import { afterEach, expect, test, vi } from 'vitest'
import { createAnimationFrames } from './animation-frames'

afterEach(() => void vi.unstubAllGlobals())

test('a frame is painted once, after all that moves in it, also when a move fails', () => {
  const asked: (() => void)[] = []
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => asked.push(run))
  const pass = () => asked.splice(0).forEach((run) => run())
  const done: string[] = []
  const frames = createAnimationFrames(() => void done.push('paint'))
  const drag = () => {
    done.push('drag')
    frames.paintSoon()
  }

  frames.paintSoon()
  frames.moveSoon(drag)
  frames.moveSoon(drag)
  pass()
  pass()
  expect(done).toEqual(['drag', 'paint'])

  frames.moveSoon(() => {
    frames.paintSoon()
    throw new Error('failed')
  })
  expect(pass).toThrow('failed')
  expect(done).toEqual(['drag', 'paint', 'paint'])
})
