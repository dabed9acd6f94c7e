// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import DialogFrame from '../dialogs/DialogFrame.vue'
import { followPresses, isFurtherPress, openOnce } from './second-press'

const PRESSES: readonly [what: string, isFurther: boolean, detail: number, at: number, x: number][] = [
  ['the first one', false, 1, 0, 50],
  ['the second', true, 2, 200, 50],
  ['the third', true, 3, 400, 51],
  ['the fourth, which the browser counts as one', true, 1, 600, 51],
  ['the fifth', true, 2, 800, 51],
  ['one at another place', false, 1, 1000, 90],
  ['one there that the browser counts as one, as the hand has moved', true, 1, 1100, 93],
  ['a second one', true, 2, 1300, 90],
  ['a key', false, 0, 1400, 90],
  ['one right after a key, which the browser counts as the third', false, 3, 1450, 90],
  ['the next one', true, 4, 1600, 90],
  ['one after a while', false, 1, 2200, 90],
]
test('however long a quick series at one place is, all its presses but the first are further ones', () => {
  followPresses(window)
  const judged = PRESSES.map(([what, , detail, timeStamp, x]) => {
    const down = new PointerEvent('pointerdown')
    for (const [name, value] of Object.entries({ timeStamp, x, y: 0 })) Object.defineProperty(down, name, { value })
    window.dispatchEvent(detail ? down : new KeyboardEvent('keydown'))
    const click = new MouseEvent('click', { detail })
    window.dispatchEvent(click)
    return [what, isFurtherPress(click)]
  })
  expect(judged).toEqual(PRESSES.map(([what, isFurther]) => [what, isFurther]))
})

test('the second press of a double click is not for the page or dialog that the first one has opened; all others count', async () => {
  const page = { template: '' }
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:name', component: page }] })
  openOnce(window, router)
  const heard: string[] = []
  const types = ['pointerdown', 'mousedown', 'click']
  for (const type of types) document.body.addEventListener(type, () => heard.push(type))
  const press = (detail: number, x: number) => {
    heard.length = 0
    const down = Object.assign(new PointerEvent('pointerdown', { bubbles: true }), { x, y: 0 })
    document.body.dispatchEvent(down)
    for (const type of ['mousedown', 'click'])
      document.body.dispatchEvent(new MouseEvent(type, { detail, bubbles: true }))
    return [...heard]
  }

  await router.push('/list')
  expect(press(1, 50)).toEqual(types)
  await router.push('/record')
  expect(press(2, 51)).toEqual([])
  document.body.click()
  expect(heard).toEqual(['click'])
  expect(press(1, 90)).toEqual(types)
  expect(press(2, 90)).toEqual(types)
  await router.push('/record?tab=2')
  expect(press(2, 90)).toEqual(types)
  createApp(DialogFrame, { label: 'Next step' }).mount(document.createElement('div'))
  expect(press(2, 90)).toEqual([])
})
