// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest'
import { createApp, defineComponent, h, nextTick, shallowRef, type App } from 'vue'
import { useChoiceList, type ChoiceListOptions } from './choice-list'

let app: App
afterEach(() => app.unmount())

function show(first: readonly string[], options: Partial<ChoiceListOptions<string>> = {}) {
  const rows = shallowRef(first)
  const list = defineComponent(() => {
    const list = useChoiceList({ rows: () => rows.value, ...options })
    const elements = () => list.drawn.map(({ row, index }) => h('li', { key: row, ...list.option(index) }, row))
    return () => [h('input', { ...list.field, onKeydown: list.keydown }), h('ol', list.box, elements())]
  })
  document.body.innerHTML = '<div></div>'
  app = createApp(list)
  app.mount('div')
  const field = document.querySelector('input')!
  const row = (text: string) => [...document.querySelectorAll('li')].find((row) => row.textContent === text)!

  const steps: Record<string, () => unknown> = {
    down: () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown' })),
    up: () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowUp' })),
    type: () => field.dispatchEvent(new Event('input')),
  }
  return {
    async go(way: string): Promise<void> {
      for (const step of way.split(' ').filter(Boolean)) {
        if (step.startsWith('=')) rows.value = Array.from(step.slice(1))
        else if (steps[step]) steps[step]()
        else row(step).dispatchEvent(new PointerEvent('pointermove'))
        await nextTick()
      }
    },
    /** The marked row. A screen reader must hear of the same row that is drawn as marked. */
    marked(): string {
      const told = document.getElementById(field.getAttribute('aria-activedescendant') ?? '')
      const drawn = [...document.querySelectorAll('.is-active')]
      expect([...document.querySelectorAll('[aria-selected=true]')]).toEqual(drawn)
      expect(drawn).toEqual(told ? [told] : [])
      return told?.textContent ?? ''
    },
  }
}

test.each<[way: string, marked: string, first?: number]>([
  ['', 'a'],
  ['down', 'b'],
  ['up', 'c'],
  ['up down', 'a'],
  ['', '', -1],
  ['down', 'a', -1],
  ['up', 'c', -1],
  ['', 'c', 7],
  // Another text marks the first row again. When rows come or go, the mark stays on its row.
  ['down type', 'a'],
  ['down =xyabc', 'b'],
  ['down =xy', 'x'],
  ['=', ''],
  ['= down =ab', 'a'],
  // The pointer and the keys move one mark.
  ['c', 'c'],
  ['b down', 'c'],
])('of a, b and c, "%s" marks "%s"', async (way, marked, first = 0) => {
  const list = show([...'abc'], { first: () => first })
  await list.go(way)
  expect(list.marked()).toBe(marked)
})

test('of thousands only the rows around the marked one are drawn', async () => {
  const list = show(Array.from({ length: 2000 }, (_, at) => `row ${at}`))
  const drawn = () => document.querySelectorAll('li').length
  const seen = [drawn()]
  await list.go('up')
  expect(list.marked()).toBe('row 1999')
  seen.push(drawn())
  await list.go('down')
  expect(list.marked()).toBe('row 0')
  seen.push(drawn())
  expect(Math.max(...seen)).toBeLessThan(100)
})
