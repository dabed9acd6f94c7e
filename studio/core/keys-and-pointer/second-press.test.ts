// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { openOnce } from './second-press'

test('the second press of a double click is not for the page that the first one has opened; all others count', async () => {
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
})
