// @vitest-environment happy-dom
import { createApp, defineComponent, onMounted } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createEventhub, useEvent } from '../events/eventhub'
import { onFirst } from './late-dialog'

test.each([{ isSoon: false }, { isSoon: true }])(
  'a press opens the dialog once, however late its code: %o',
  async (how) => {
    vi.stubGlobal('requestIdleCallback', (run: IdleRequestCallback) =>
      run({ didTimeout: true, timeRemaining: () => 50 }),
    )
    vi.stubGlobal('cancelIdleCallback', () => {})
    const hub = createEventhub()
    const opened: string[] = []
    const Dialog = defineComponent(() => {
      useEvent('user-settings:open', () => void opened.push('opened'), hub)
      return () => null
    })
    let arrive = () => {}
    const arrived = new Promise<void>((resolve) => (arrive = resolve))
    const app = createApp(
      onFirst('user-settings:open', () => arrived.then(() => ({ default: Dialog })), { ...how, hub }),
    )
    onTestFinished(() => {
      app.unmount()
      vi.unstubAllGlobals()
    })
    app.mount(document.createElement('div'))
    hub.emit('user-settings:open')
    hub.emit('user-settings:open')
    arrive()
    await vi.waitFor(() => expect(opened).toEqual(['opened']))
    hub.emit('user-settings:open')
    expect(opened).toHaveLength(2)
  },
)

test('the keys of a dialog whose code is still on its way are pressed once that is there', async () => {
  const pressed: string[] = []
  const Dialog = defineComponent(() => {
    onMounted(() => window.addEventListener('keydown', ({ key, ctrlKey }) => pressed.push(`${ctrlKey} ${key}`)))
    return () => null
  })
  const answers = ({ key }: KeyboardEvent) => key === 'k'
  const app = createApp(onFirst('user-settings:open', async () => ({ default: Dialog }), { answers }))
  onTestFinished(() => app.unmount())
  app.mount(document.createElement('div'))
  for (const key of ['j', 'k']) window.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true }))
  await vi.waitFor(() => expect(pressed).toEqual(['true k']))
})
