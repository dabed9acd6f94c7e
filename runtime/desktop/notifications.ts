import { pathToFileURL } from 'node:url'
import type { RunningEngine } from '../browser/engine'
import type { Extension } from '../browser/extension'
import { connectBus } from '../tray/bus'
import { variant } from '../tray/bus-wire'
import type { Notifications } from '../types'

const NAME = 'org.freedesktop.Notifications'
const SERVICE = { destination: NAME, interface: NAME, path: '/org/freedesktop/Notifications' }
/** A notification that stands, by its name where it does. */
interface Shown {
  id: unknown
  takeBack(): Promise<unknown>
}
/** The desktop's choice of how long one stands. */
const AS_USUAL = -1

/**
 * On Linux the desktop's own service shows them under the application's name. The browser does where there is none, in
 * its own name. A click is remembered as long as the notification stands.
 */
export function createNotifications({
  engine,
  name,
  icon,
  log,
}: {
  engine: RunningEngine
  name: string
  /** A picture file. */
  icon: string
  log: (...parts: unknown[]) => void
}) {
  const clicks = new Map<unknown, () => void>()
  const clicked = (id: unknown) => clicks.get(id)?.()
  const closed = (id: unknown) => void clicks.delete(id)
  let lastId = 0

  const connectService = async () => {
    if (process.platform !== 'linux') throw new Error('there is no such service here')
    const bus = await connectBus()
    const call = (message: Omit<Parameters<typeof bus.call>[0], keyof typeof SERVICE>) =>
      bus.call({ ...SERVICE, ...message }).catch((error: unknown) => {
        bus.close()
        throw error
      })
    await bus.hear(NAME, 'ActionInvoked', clicked)
    await bus.hear(NAME, 'NotificationClosed', closed)
    const [abilities] = await call({ member: 'GetCapabilities' })
    const hasMarkup = (abilities as string[]).includes('body-markup')
    return async (title: string, text: string): Promise<Shown> => {
      const body = hasMarkup ? text.replaceAll('&', '&amp;').replaceAll('<', '&lt;') : text
      const hints = { 'desktop-entry': variant('s', 'kelm-studio') }
      // A press on the notification itself; some desktops also make a button of it.
      const actions = ['default', 'Show']
      const [id] = await call({
        member: 'Notify',
        signature: 'susssasa{sv}i',
        body: [name, 0, pathToFileURL(icon).href, title, body, actions, hints, AS_USUAL],
      })
      const message = { ...SERVICE, member: 'CloseNotification', signature: 'u', body: [id] }
      return { id, takeBack: () => bus.call(message) }
    }
  }
  let service: ReturnType<typeof connectService> | null = null

  const showInBrowser = async (title: string, body: string): Promise<Shown> => {
    const id = `kelm-${++lastId}`
    const { browser } = await engine.running()
    await browser.extension.call('notify', id, title, body)
    return { id, takeBack: () => browser.extension.call('closeNotification', id) }
  }

  const notifications: Notifications = {
    show({ title, body, click }) {
      service ??= connectService()
      const shown = service
        .then((notify) => notify(title, body))
        .catch(() => {
          // It may come later, or anew.
          service = null
          return showInBrowser(title, body)
        })
      shown.then(
        ({ id }) => clicks.set(id, click),
        (error: unknown) => log('a notification could not be shown:', error),
      )
      return {
        close: () => void shown.then(({ id, takeBack }) => clicks.delete(id) && takeBack()).catch(() => {}),
      }
    },
  }
  return {
    notifications,
    watch(extension: Extension) {
      extension.on('notificationClicked', clicked)
      extension.on('notificationClosed', closed)
    },
  }
}
