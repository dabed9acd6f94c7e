// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computed, createApp, defineComponent, h, nextTick, provide, shallowRef, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { createScriptedBridge, refusals } from '../../../tests/support/scripted-bridge'
import { stubLocks } from '../../editor/ground/test-locks'
import Composer from './Composer.vue'
import { createDock } from './create-dock'
import { DOCK, type Dock } from './dock'

let app: App
beforeEach(stubLocks)
// `open` mounts a new app for each test. Unmounting comes before the globals are restored, so that
// what the app does as it ends still finds the stubs.
afterEach(() => {
  app.unmount()
  document.body.replaceChildren()
  vi.unstubAllGlobals()
})

/** The box, in a conversation whose turns don't end by themselves. */
function open(manners = {}) {
  const { bridge, calls } = createScriptedBridge({ refusals, script: { turn: [], pace: 0, manners } })
  vi.stubGlobal('kelmDesktop', bridge)
  let dock!: Dock
  const isOpen = shallowRef(true)
  const none = computed(() => null)
  const Panel = defineComponent(() => {
    // The dock is made inside `setup`, where `provide` works. Mounting runs `setup` at once, so
    // `dock` is set by the time `open` returns.
    const made = createDock({ cluster: 'a.example', isWindowed: false, accent: none, blueprint: none, isOpen })
    provide(DOCK, (dock = made))
    return () => h(Composer)
  })
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/', component: Panel }] })
  app = createApp(Panel).use(router)
  app.mount(document.body.appendChild(document.createElement('div')))
  const field = document.querySelector('textarea')!
  return {
    isOpen,
    field,
    button: document.querySelector<HTMLElement>('.send')!,
    count: (name: string) => calls.filter((call) => call.name === name).length,
    // Writes to the composer's text directly, then waits a tick until the field and the button are
    // drawn anew.
    async type(text: string): Promise<void> {
      dock.composer.text.value = text
      await nextTick()
    },
    // True if the panel took the key: `dispatchEvent` answers false once a handler has called
    // `preventDefault`, which needs `cancelable`.
    press: (key: string, more: KeyboardEventInit = {}) =>
      !field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more })),
  }
}

test('Enter sends, Escape stops and then closes, and the up arrow brings the last message back', async () => {
  const { count, field, isOpen, press, type } = open()
  await type('hello')
  // Shift and Enter are left to the browser, which starts a new line.
  expect([press('Enter', { shiftKey: true }), count('assistantSend')]).toEqual([false, 0])
  expect(press('Enter')).toBe(true)
  // The other placeholder shows that the turn is running, so the next Escape has something to
  // stop.
  await vi.waitFor(() => expect(field.placeholder).toBe('Add a message for when this is done'))
  press('Escape')
  expect([count('assistantStopTurn'), isOpen.value]).toEqual([1, true])
  await vi.waitFor(() => expect(field.placeholder).toBe('Ask, or say what to change'))

  press('ArrowUp')
  await nextTick()
  expect(field.value).toBe('hello')
  // The box has text again, so this time the arrow is left to the caret.
  expect(press('ArrowUp')).toBe(false)
  // Nothing is at work any more, so the second Escape closes the panel, even with words in the
  // box.
  press('Escape')
  expect([count('assistantSend'), isOpen.value]).toEqual([1, false])
})

test('a text that is too long to send stays in the box whole, and says so', async () => {
  const { button, count, field, press, type } = open()
  const status = () => Array.from(document.querySelectorAll('[role=status]'), ({ textContent }) => textContent).join('')
  // These are 25,000 characters, and 24,999 once the last space is trimmed, which is the number
  // that the status names.
  const text = 'word '.repeat(5000)
  await type(text)
  press('Enter')
  button.click()
  // A `maxLength` of -1 means that the field has no limit of its own, which would cut a pasted
  // text without a word.
  expect([count('assistantSend'), field.value, field.maxLength]).toEqual([0, text, -1])
  expect(status()).toMatch(/^This is too long to send: it has 24,999 characters/)
  // Trimmed, this leaves 19,999 characters, which may be sent.
  await type(text.slice(0, 20_000))
  expect(status()).toBe('')
  press('Enter')
  await vi.waitFor(() => expect(count('assistantSend')).toBe(1))
})

test('a double click on "Send" sends a message and does not stop it', async () => {
  const { button, count, type } = open()
  // `detail` is the browser's count of clicks in a row, so the second half of a double click
  // carries 2.
  const click = (detail: number) => button.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
  await type('hello')
  click(1)
  await vi.waitFor(() => expect(button.getAttribute('aria-label')).toBe('Stop'))
  // The button has turned into "Stop" under the pointer, yet this click still belongs to the one
  // that sent.
  click(2)
  expect([count('assistantSend'), count('assistantStopTurn')]).toEqual([1, 0])
  click(1)
  expect(count('assistantStopTurn')).toBe(1)
})

test('a Stop waits until a new conversation has its name', async () => {
  const { count, isOpen, press, type } = open({ assistantSend: 20 })
  await type('hello')
  press('Enter')
  // Before anything of it is drawn.
  press('Escape')
  // The panel stays open, so the key was taken as a Stop, which is held back until the
  // conversation can be named.
  expect([count('assistantStopTurn'), isOpen.value]).toEqual([0, true])
  await vi.waitFor(() => expect(count('assistantStopTurn')).toBe(1))
})
