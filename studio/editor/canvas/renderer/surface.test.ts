import { expect, test } from 'vitest'
import type { Brush } from '../paint'
import { fitText } from './surface'

test.each([
  ['Running low', 110, 'Running low'],
  ['Running low', 90, 'Running…'],
  ['Running low', 1, 'R…'],
  ['👩‍👩‍👧‍👦👩‍👩‍👧‍👦', 130, '👩‍👩‍👧‍👦…'],
  ['טקסט '.repeat(200_000), 70, 'טקסט ט…'],
])('a text is cut to its room, and little more than that is measured', (text, width, cut) => {
  let measured = 0
  const measureText = ({ length }: string) => ((measured += length), { width: length * 10 })
  expect(fitText({ measureText } as unknown as Brush, text, width)).toBe(cut)
  expect(measured).toBeLessThan(5000)
})
