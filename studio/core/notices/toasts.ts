import { computed, reactive } from 'vue'
import type { Markup } from '../text/html'
import { Logger } from '../events/logger'

export interface NotificationRequest {
  /** Names the toast, so that it can be replaced or closed. */
  id?: string | number
  /** Seconds. */
  timeout?: number
  /** Made by `html`: no text of a record can be markup. */
  body?: Markup
  /** The colour and, optionally, the place, as "notification-red bottom". */
  classes?: string
  click?: (event: Event) => void
}

export interface Toast {
  key: string | number
  classes: string
  body: string
  click?: (event: Event) => void
}

const EDGES = ['top', 'bottom'] as const
const SIDES = ['left', 'center', 'right', 'full'] as const
type Edge = (typeof EDGES)[number]
type Side = (typeof SIDES)[number]

const log = new Logger('Notifications')

/** The place that the last parts of the classes name. By default it is the top centre, away from pages' buttons. */
export function toastPlace(classes: string): { edge: Edge; side: Side } {
  const place: { edge: Edge; side: Side } = { edge: 'top', side: 'center' }
  for (const name of classes.split(' ')) {
    const last = name.slice(name.lastIndexOf('-') + 1)
    place.edge = EDGES.find((edge) => edge === last) ?? place.edge
    place.side = SIDES.find((side) => side === last) ?? place.side
  }
  return place
}

export function createToasts() {
  const slots = reactive(
    EDGES.flatMap((edge) => SIDES.map((side) => ({ edge, side, toasts: new Map<string, Toast>() }))),
  )
  const timers = new Set<ReturnType<typeof setTimeout>>()
  let count = 0

  return {
    /** The places that hold toasts. In each the toasts without an id come first. */
    shown: computed(() =>
      slots
        .filter(({ toasts }) => toasts.size > 0)
        .map(({ edge, side, toasts }) => {
          const [counted, named] = [[], []] as [Toast[], Toast[]]
          for (const toast of toasts.values()) (typeof toast.key === 'number' ? counted : named).push(toast)
          return { edge, side, toasts: [...counted, ...named] }
        }),
    ),

    setNotification({ id, timeout, body, classes = '', click }: NotificationRequest): void {
      if (!id && !timeout) return
      const key = id ? String(id) : count++
      const { edge, side } = toastPlace(classes)
      const { toasts } = slots.find((slot) => slot.edge === edge && slot.side === side)!
      toasts.set(String(key), {
        key,
        body: String(body ?? ''),
        click,
        classes: click ? `${classes} pointer`.trim() : classes,
      })
      if (!timeout) return
      const timer = setTimeout(() => {
        timers.delete(timer)
        toasts.delete(String(key))
      }, timeout * 1000)
      timers.add(timer)
    },

    closeNotification({ id }: { id?: string | number } = {}): void {
      if (id === undefined || id === '') return log.error('Could not find ID')
      for (const { toasts } of slots) toasts.delete(String(id))
    },

    dispose(): void {
      for (const timer of timers) clearTimeout(timer)
    },
  }
}
