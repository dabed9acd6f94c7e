// @vitest-environment happy-dom
import { afterEach, beforeAll, expect, test } from 'vitest'
import { createApp, h, nextTick, shallowRef, withDirectives, type Directive, type VNode } from 'vue'
import { directives } from './directives'
import { TapEvents } from './tap-events'

beforeAll(() => TapEvents.bind())

const apps: ReturnType<typeof createApp>[] = []
function mount(render: () => VNode) {
  const app = createApp({ render })
  app.mount(document.body.appendChild(document.createElement('div')))
  apps.push(app)
  return app
}
afterEach(() => {
  for (const app of apps.splice(0)) app.unmount()
  document.body.replaceChildren()
})

const bind = (node: VNode, directive: Directive, value: unknown) => withDirectives(node, [[directive, value]])

test('a press reaches the nearest element that has a binding for the held keys', () => {
  const ran: string[] = []
  const run = (name: string) => ({ fn: (...args: unknown[]) => void ran.push(`${name}:${args.length}`) })
  mount(() => {
    const inner = bind(h('button', [h('b', 'x')]), directives.tap, [run('inner'), { ...run('more'), args: [1, 2] }])
    const middle = bind(bind(h('p', [inner]), directives.tapShift, run('shift')), directives.tapAlt, run('alt'))
    return bind(h('div', [middle]), directives.tap, run('outer'))
  })
  const press = (keys: MouseEventInit) => {
    ran.length = 0
    document.querySelector('b')!.dispatchEvent(new MouseEvent('click', { bubbles: true, ...keys }))
    return ran.join(' ')
  }
  expect(press({})).toBe('inner:1 more:3')
  expect(press({ metaKey: true })).toBe('inner:1 more:3')
  expect(press({ shiftKey: true })).toBe('shift:1')
  expect(press({ altKey: true })).toBe('alt:1')
  expect(press({ altKey: true, metaKey: true })).toBe('')
  expect(press({ ctrlKey: true })).toBe('')
})

test("the browser's own menu stays where it is needed", () => {
  let opened = 0
  mount(() =>
    bind(h('div', [h('input'), h('a', [h('i')]), h('b')]), directives.contextmenu, { fn: () => void opened++ }),
  )
  const kept = (selector: string, keys: MouseEventInit = {}) =>
    document
      .querySelector(selector)!
      .dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, ...keys }))
  expect([kept('input'), kept('i'), opened]).toEqual([true, true, 0])
  expect([kept('b'), opened]).toEqual([false, 1])
  expect([kept('b', { ctrlKey: true }), opened]).toEqual([true, 1])
})

function pressKey(key: string, options: KeyboardEventInit = {}, target: EventTarget = document.body) {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options })
  target.dispatchEvent(event)
  return event.defaultPrevented
}

test('only the newest dialog gets the keys, with the handlers that it has now', async () => {
  const ran: string[] = []
  const dialogWith = (name: () => string) =>
    mount(() => {
      const now = name()
      return bind(h('div', now), directives.keys, { esc: () => ran.push(now) })
    })
  const name = shallowRef('page')
  dialogWith(() => name.value)
  mount(() => bind(h('div'), directives.keys, undefined)) // has no handlers, takes no keys
  const dialog = dialogWith(() => 'dialog')
  pressKey('Escape')
  dialog.unmount()
  apps.splice(apps.indexOf(dialog), 1)
  pressKey('Escape')
  name.value = 'changed page'
  await nextTick()
  pressKey('Escape')
  expect(ran).toEqual(['dialog', 'page', 'changed page'])
})

test('keys run their handlers in order and are taken from the browser only where that does no harm', () => {
  const ran: string[] = []
  const names = ['space', 'enter', 'ctrlenter', 'ctrls', 'up', 'afterupdown', 'left', 'anykeypressed'] as const
  const handlers = Object.fromEntries(names.map((name) => [name, () => ran.push(name)]))
  mount(() => bind(h('div', [h('input')]), directives.keys, handlers))
  const press = (...args: Parameters<typeof pressKey>) => {
    ran.length = 0
    const taken = pressKey(...args)
    return `${ran.slice(0, -1).join(' ')}${taken ? ', taken' : ''}`
  }
  expect(press('Enter', { ctrlKey: true })).toBe('ctrlenter enter')
  expect(press('Enter', { metaKey: true })).toBe('enter')
  expect(press('S', { ctrlKey: true })).toBe('ctrls, taken')
  expect(press('s')).toBe('')
  expect(press('ArrowUp')).toBe('up afterupdown, taken')
  expect(press('ArrowLeft')).toBe('left, taken')
  expect(press('ArrowRight')).toBe('')
  expect(press(' ')).toBe('space, taken')
  expect(press(' ', {}, document.querySelector('input')!)).toBe('space')
})
