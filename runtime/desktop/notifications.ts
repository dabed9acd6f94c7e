import type { RunningEngine } from '../browser/engine'
import type { Extension } from '../browser/extension'
import type { Notifications } from '../types'

/** Shown by the desktop's own service; a click is remembered as long as the notification stands. */
export function createNotifications(engine: RunningEngine, log: (...parts: unknown[]) => void) {
  const clicks = new Map<string, () => void>()
  let lastId = 0
  const notifications: Notifications = {
    show({ title, body, click }) {
      const id = `kelm-${++lastId}`
      clicks.set(id, click)
      engine
        .running()
        .then(({ browser }) => browser.extension.call('notify', id, title, body))
        .catch((error: unknown) => log('a notification could not be shown:', error))
    },
  }
  return {
    notifications,
    watch(extension: Extension) {
      extension.on('notificationClicked', (id) => clicks.get(id)?.())
      extension.on('notificationClosed', (id) => clicks.delete(id))
    },
  }
}
