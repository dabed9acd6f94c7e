import type { Eventhub } from '#core/eventhub'
import { escapeHtml } from '#components/format/escape-html'

type Hub = Pick<Eventhub, 'emit'>

/** A bold title and a line below it. Both may hold any text. */
export function showToast(hub: Hub, title: string, detail: string, classes: string, timeout = 5): void {
  const body = `<strong>${escapeHtml(title)}</strong>${detail && `<br />${escapeHtml(detail)}`}`
  hub.emit('notifications:open', { timeout, body, classes })
}

/** What became of a save or a reset. */
export const createNotices = (hub: Hub) => {
  const plain = (tone: string) => (text: string) =>
    hub.emit('notifications:open', { timeout: 4, body: escapeHtml(text), classes: `notification-${tone}` })
  const titled = (title: string) => (text: string) => showToast(hub, title, text, 'notification-red', 4)
  return {
    done: plain('green'),
    info: plain('yellow'),
    failed: titled('Error'),
    forbidden: titled('Insufficient permissions'),
  }
}

export type Notices = ReturnType<typeof createNotices>
