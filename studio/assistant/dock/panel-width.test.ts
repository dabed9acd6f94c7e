// @vitest-environment happy-dom
import { createLifetime } from '#core/events/lifetime'
import { panelWidth } from '#core/window/room'
import { ref } from 'vue'
import { afterEach, expect, test } from 'vitest'
import { createPanelWidth } from './panel-width'

const KEY = 'assistant_dock_width:a.example'
/**
 * A lifetime serves one test. Its end gives back the room that the panel took, which would
 * otherwise reach into the next test.
 */
let lifetime = createLifetime()
const open = (isOpen = ref(true)) => createPanelWidth({ cluster: 'a.example', isOpen, isWindowed: false, lifetime })
afterEach(() => {
  lifetime.dispose()
  lifetime = createLifetime()
  localStorage.clear()
})

// The limits themselves are allowed. A width beyond them is not moved to the nearest limit: 600
// gives the default of 420, not 560, as does text that is no number.
test.each([
  ['500', 500],
  ['360', 360],
  ['600', 420],
  ['wide', 420],
  [null, 420],
])('a stored width of %s makes the panel %i pixels wide', (stored, width) => {
  if (stored) localStorage.setItem(KEY, stored)
  expect(open().width.value).toBe(width)
})

test('the pages leave free what the panel takes, while it is open', () => {
  const isOpen = ref(false)
  const { press } = open(isOpen)
  const after = (key: string) => {
    press(new KeyboardEvent('keydown', { key }))
    return panelWidth()
  }
  expect(panelWidth()).toBe(0)
  isOpen.value = true
  expect(panelWidth()).toBe(420)
  // From 420 a step left gives 440 and End 560, where another step left changes nothing. A step
  // right gives 540, Home 360, which holds against a further step, and x is no key of the edge.
  expect(['ArrowLeft', 'End', 'ArrowLeft', 'ArrowRight', 'Home', 'ArrowRight', 'x'].map(after)).toEqual([
    440, 560, 560, 540, 360, 360, 360,
  ])
  expect(localStorage.getItem(KEY)).toBe('360')
  lifetime.dispose()
  expect(panelWidth()).toBe(0)
})

test('the pages follow the edge while it is dragged, and keep their place afterwards', () => {
  document.body.innerHTML = '<div id="app"></div><hr>'
  const [pages, edge] = document.body.children as unknown as [HTMLElement, HTMLElement]
  edge.setPointerCapture = () => {}
  const { drag } = open()
  // The right side lies at 1000 + 420 = 1420, so a pointer at 950 makes the panel 470 wide.
  drag({ currentTarget: edge, clientX: 1000, pointerId: 1 } as unknown as PointerEvent)
  edge.dispatchEvent(new PointerEvent('pointermove', { clientX: 950 }))
  expect([pages.style.marginRight, panelWidth()]).toEqual(['470px', 470])
  edge.dispatchEvent(new PointerEvent('lostpointercapture'))
  expect([pages.style.marginRight, panelWidth()]).toEqual(['', 470])
})
