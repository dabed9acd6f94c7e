import type { NotificationEvent, NotificationResult } from '#libs/records'
import { isObject, messageOf, textOf } from '#libs/values'
import type { Notifications as Banners, Windows } from '#runtime/types'
import { hostFromUrl } from '../lib/request-host'
import type { HostBridge, Logger } from '../lib/types'

const EVENT_TYPES = ['deploy', 'conflicts', 'health', 'blueprint-changed']
/** Events that come in streams. Each type shows one banner per cluster and span of time. */
const THROTTLED_TYPES = ['blueprint-changed', 'health']
export const THROTTLE_MS = 300_000

export interface Notifications {
  notify(event: NotificationEvent): NotificationResult
  /** Sets the badge again and answers its number: the conflicts waiting on all clusters. */
  pendingConflicts(): number
}

const answer = (what: Partial<NotificationResult>): NotificationResult => ({
  delivered: false,
  suppressed: false,
  throttled: false,
  ...what,
})

/** Decides what an event on a cluster becomes: a banner of the system, a notice in the window in front, or nothing. */
export function createNotifications(options: {
  banners: Banners
  windows: Pick<Windows, 'all'>
  focusCluster(host: string): unknown
  setBadge(count: number): void
  /** Only where the system has a dock. */
  bounce?(): void
  log: Logger
  /** A clock in milliseconds that never goes back, as the computer's own time can. */
  now?(): number
}): Notifications {
  const { banners, windows, focusCluster, setBadge, bounce, log, now = () => performance.now() } = options
  const conflicts = new Map<string, number>()
  const lastShown = new Map<string, number>()
  const reported = new Set<string>()

  /** A system without a badge or a dock is one warning, not one for every event. */
  const attempt = (action: () => void, failure: string): void => {
    try {
      action()
    } catch (error) {
      if (!reported.has(failure)) log.warn(failure, messageOf(error))
      reported.add(failure)
    }
  }

  const pendingConflicts = (): number => {
    const total = [...conflicts.values()].reduce((sum, count) => sum + count, 0)
    attempt(() => setBadge(total), 'could not set the badge count:')
    return total
  }

  const inFront = (host: string): boolean =>
    windows.all().some((win) => win.focused() && !win.minimized() && hostFromUrl(win.page.url()) === host)

  return {
    pendingConflicts,

    notify({ type, host: named, title, body, count, critical }) {
      if (!EVENT_TYPES.includes(type)) return answer({ error: 'unknown event type' })
      if (!named) return answer({ error: 'missing host' })
      const host = named.toLowerCase()
      if (type === 'conflicts') {
        conflicts.set(host, Number.isInteger(count) && count > 0 ? count : 0)
        pendingConflicts()
      }
      if (inFront(host)) return answer({ suppressed: true })

      const key = `${host}:${type}`
      const last = lastShown.get(key)
      if (THROTTLED_TYPES.includes(type) && last !== undefined && now() - last < THROTTLE_MS) {
        return answer({ throttled: true })
      }
      try {
        banners.show({ title: title || host, body, click: () => void focusCluster(host) })
      } catch (error) {
        log.warn('could not show a notification:', messageOf(error))
        return answer({ error: messageOf(error) })
      }
      lastShown.set(key, now())
      if (critical && bounce) attempt(bounce, 'could not bounce the dock:')
      return answer({ delivered: true })
    },
  }
}

/** Any page may report an event, so nothing but the known fields passes, each as what it has to be. */
export function registerNotifications(bridge: HostBridge, { notify }: Notifications): void {
  bridge.handle('notifyEvent', (_, event: unknown) => {
    if (!isObject(event)) return answer({ error: 'unusable payload' })
    return notify({
      type: textOf(event.type),
      host: textOf(event.host),
      title: textOf(event.title),
      body: textOf(event.body),
      count: Number.isInteger(event.count) ? (event.count as number) : 0,
      critical: event.critical === true,
    })
  })
}
