// @vitest-environment happy-dom
import { afterEach, expect, it } from 'vitest'
import { setPinColors } from './pin-colors'

const colorsFor = (style: string | null) => {
  if (style) localStorage.setItem('settings:blueprint:block', style)
  setPinColors()
  return { types: window.pin_draw_types, colors: window.type_colors }
}
const numbers = (color = '') => color.split(', ').map(Number)

afterEach(() => localStorage.clear())

it('mixes the new colours with dark grey, unrounded', () => {
  const { types, colors } = colorsFor(null)
  expect(types).toHaveLength(46)
  expect(types.slice(0, 3)).toEqual(['aggregation', 'anthropictool', 'anthropicschema'])
  expect(types).not.toContain('execute-function')
  const [main, half] = [numbers(colors.array_main), numbers(colors.array_50d)]
  for (const [at, value] of [164.06, 110.12, 18.98].entries()) expect(main[at]).toBeCloseTo(value, 9)
  for (const [at, value] of [117.2, 82.4, 23.6].entries()) expect(half[at]).toBeCloseTo(value, 9)
  expect(colors).toHaveProperty('execute-function_main')
})

it('mixes the old colours with black', () => {
  const { types, colors } = colorsFor('lower-contras')
  expect(types).toHaveLength(45)
  expect(types.at(-1)).toBe('iteratestate')
  expect(colors).not.toHaveProperty('trigger_main')
  expect(numbers(colors.condition_50d)).toEqual([0.4 * 255, 0.4 * 33, 0.4 * 68])
})
