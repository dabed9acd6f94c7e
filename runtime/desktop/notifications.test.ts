import { expect, onTestFinished, test, vi } from 'vitest'
import type { RunningEngine } from '../browser/engine'
import { SIGNAL } from '../tray/bus-wire'
import { startBus } from '../tray/test-bus'
import { createNotifications } from './notifications'

const NAME = 'org.freedesktop.Notifications'
const call = vi.fn(async () => {})
const engine = { running: async () => ({ browser: { extension: { call } } }) } as unknown as RunningEngine
const show = (click = () => {}) => {
  const { notifications } = createNotifications({ engine, name: 'Kelm Studio', icon: '/icon.png', log: () => {} })
  return notifications.show({ title: 'Deployed', body: '3 < 4 & more', click })
}

test.runIf(process.platform === 'linux')("the desktop's own service shows them in the studio's name", async () => {
  const { env, heard, send } = await startBus({
    GetCapabilities: { signature: 'as', body: [['body-markup']] },
    Notify: { signature: 'u', body: [7] },
  })
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', env.DBUS_SESSION_BUS_ADDRESS)
  onTestFinished(() => void vi.unstubAllEnvs())
  const click = vi.fn()
  const banner = show(click)
  await expect.poll(() => heard.at(-1)?.member).toBe('Notify')
  const [name, , icon, title, body] = heard.at(-1)!.body!
  expect([name, icon, title, body]).toEqual(['Kelm Studio', 'file:///icon.png', 'Deployed', '3 &lt; 4 &amp; more'])

  const invoked = { kind: SIGNAL, path: '/', interface: NAME, member: 'ActionInvoked', signature: 'us' }
  send({ ...invoked, body: [8, 'default'] })
  send({ ...invoked, body: [7, 'default'] })
  await expect.poll(() => click.mock.calls.length).toBe(1)

  banner.close()
  await expect.poll(() => heard.at(-1)).toMatchObject({ member: 'CloseNotification', body: [7] })
})

test('without such a service the browser shows them', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Taken back before it could stand.
  show().close()
  await expect
    .poll(() => call.mock.calls)
    .toEqual([
      ['notify', 'kelm-1', 'Deployed', '3 < 4 & more'],
      ['closeNotification', 'kelm-1'],
    ])
})
