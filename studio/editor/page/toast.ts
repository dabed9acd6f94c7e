import { plainText } from '#core/text/html'
import type { NotificationRequest } from '#core/notices/toasts'
import { shallowRef } from 'vue'

export interface Toast {
  readonly key: string | number
  readonly body: string
  /** The beginning of the text, which stands out. */
  readonly title: string
  readonly tone: Tone | undefined
  readonly click: NotificationRequest['click']
}

export type Tone = 'green' | 'red' | 'yellow' | 'blue'

const TONES: readonly (readonly [word: string, tone: Tone])[] = [
  ['green', 'green'],
  ['red', 'red'],
  ['deactivated', 'red'],
  ['yellow', 'yellow'],
  ['blue', 'blue'],
]

/** Shows notifications below each other, each for its own time. A repeated one replaces the first. */
export function createToasts() {
  const shown = shallowRef<readonly Toast[]>([])
  const timers = new Map<Toast['key'], ReturnType<typeof setTimeout>>()

  function close(key: Toast['key']): void {
    clearTimeout(timers.get(key))
    timers.delete(key)
    shown.value = shown.value.filter((toast) => toast.key !== key)
  }

  return {
    shown,
    closeNotification: ({ id = '' }: { id?: Toast['key'] }): void => close(id),
    setNotification({ id, timeout, body, classes = '', click }: NotificationRequest): void {
      if (id === undefined && !timeout) return
      const markup = String(body ?? '')
      const text = plainText(markup)
      const title = plainText(/^<strong>.*?<\/strong>/s.exec(markup)?.[0] ?? '')
      const tone = TONES.find(([word]) => classes.includes(word))?.[1]
      const toast = { key: id ?? text, body: text, title, tone, click }
      close(toast.key)
      shown.value = [...shown.value, toast]
      if (timeout)
        timers.set(
          toast.key,
          setTimeout(() => close(toast.key), timeout * 1000),
        )
    },
    dispose: () => timers.forEach((timer) => clearTimeout(timer)),
  }
}
