// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computed, createApp, defineComponent, h, provide, shallowRef, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { createScriptedBridge, refusals } from '../../../../tests/support/scripted-bridge'
import { stubLocks } from '../../../editor/ground/test-locks'
import { createDock } from '../create-dock'
import { DOCK, type Dock } from '../dock'
import ConversationSidebar from './ConversationSidebar.vue'

let app: App
beforeEach(stubLocks)
afterEach(() => {
  app.unmount()
  document.body.replaceChildren()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * The id is also what the title stands beside in the row's labels, such as `Delete Orders`.
 */
const talk = { id: 'talk', title: 'Orders', createdAt: 0, updatedAt: 0, live: false, busy: false, waiting: false }

/** The conversations of a test cluster, which has one, and of a live one below it. */
async function open() {
  // Only `Date` is faked. Real timers go on running, which `vi.waitFor` and the scripted answers
  // can rely on.
  vi.useFakeTimers({ toFake: ['Date'], now: 10_000 })
  const { bridge, calls, script } = createScriptedBridge({
    refusals,
    script: {
      conversations: [{ ...talk, history: [] }],
      answers: {
        assistantOverview: ['test.example', 'live.example'].map((host) => ({
          host,
          name: '',
          color: '',
          conversations: [],
        })),
      },
    },
  })
  // Stands before the mount, because the dock is created while the panel is being set up.
  vi.stubGlobal('kelmDesktop', bridge)
  let dock!: Dock
  const none = computed(() => null)
  const place = { cluster: 'test.example', isWindowed: true, accent: none, blueprint: none, isOpen: shallowRef(true) }
  const Panel = defineComponent(() => {
    // `createDock` needs a setup for `useRoute`, so it is called here and handed out to the test
    // through `dock`.
    provide(DOCK, (dock = createDock(place)))
    return () => h(ConversationSidebar)
  })
  // The panel is mounted directly; the router is installed so that `useRoute` finds one.
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/', component: Panel }] })
  app = createApp(Panel).use(router)
  app.mount(document.body.appendChild(document.createElement('div')))
  await dock.conversations.reload()
  vi.setSystemTime(20_000)
  // Despite the `!` this gives null once the row is gone, and the first test waits for just that.
  const button = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`)!
  return {
    script,
    button,
    // `detail` is the browser's click count: 1 for a single click, 2 for the second of a double
    // click, 0 for a press by keyboard.
    press: (name: string, detail = 1) =>
      button(name).dispatchEvent(new MouseEvent('click', { detail, bubbles: true, cancelable: true })),
    switches: () => calls.filter(({ name }) => name === 'assistantSwitch').map(({ args }) => args[0]),
  }
}

test('a press that was meant for a deleted row doesn’t lead to the cluster that took its place', async () => {
  const { script, button, press, switches } = await open()
  press('Delete Orders')
  // Waits until the conversation is gone from the script and its row from the page, since only
  // then has the next cluster moved up.
  await vi.waitFor(() => expect([script.conversations, button('Delete Orders')]).toEqual([[], null]))
  press('New conversation on live.example', 2)
  // The clock hasn't moved since the deletion, so even a single click is still ignored. A second
  // later the same click counts.
  press('New conversation on live.example')
  expect(switches()).toEqual([])
  vi.setSystemTime(21_000)
  press('New conversation on live.example')
  expect(switches()).toEqual(['live.example'])
})

test('who types on after a press for another cluster doesn’t press again, and can go back before it has come', async () => {
  const { button, press, switches } = await open()
  button('New conversation on live.example').focus()
  press('New conversation on live.example', 0)
  // The button gives up the focus, so further typing doesn't reach it.
  expect(document.activeElement).toBe(document.body)
  // Sent to the button directly, past the focus, to show that a repeated press for the same
  // cluster adds no second switch.
  press('New conversation on live.example', 0)
  expect(switches()).toEqual(['live.example'])
  // The page's own cluster can be pressed while the other is still awaited, and that is a switch
  // of its own.
  press('New conversation on test.example')
  expect(switches()).toEqual(['live.example', 'test.example'])
})
