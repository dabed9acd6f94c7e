// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { createState } from '../../ground/state'
import { applyCanvasSettings } from './canvas-settings'

beforeEach(() => {
  localStorage.clear()
  document.body.innerHTML = '<main class="main-print C700"></main>'
})

it.each<[stored: Record<string, string>, looks: unknown[]]>([
  [{}, ['C800', 32, true, false]],
  [{ background: 'C900', snapping: '1', urltooltip: 'off', blur: 'off' }, ['C900', 1, false, true]],
  [{ background: 'pink', snapping: 'abc', urltooltip: '', blur: 'maybe' }, ['C800', 32, true, false]],
])('a canvas with %o', (stored, looks) => {
  for (const [name, value] of Object.entries(stored)) localStorage.setItem(`settings:blueprint:${name}`, value)
  const { state } = createState(false)
  const restyle = vi.fn()
  applyCanvasSettings({ state, canvas: { stage: { restyle } } })
  const { className } = document.querySelector('main')!
  const isBare = document.body.classList.contains('no-blur')
  expect([className.replace('main-print ', ''), state.grid_size, state.showUrlTooltip, isBare]).toEqual(looks)
  expect(restyle).toHaveBeenCalledOnce()
})
