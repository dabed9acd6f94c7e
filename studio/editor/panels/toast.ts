import { plainText } from '#core/html'
import type { NotificationRequest } from '#core/toasts'
import { shallowRef } from 'vue'

export interface Toast {
  readonly key: string | number
  readonly body: string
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

const HIDING_MS = 250

/** The editor shows one notification at a time: the newest. */
export function createToast() {
  const shown = shallowRef<Toast | null>(null)
  const isHiding = shallowRef(false)
  let counter = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function hideNotification(): void {
    isHiding.value = true
    timer = setTimeout(() => {
      shown.value = null
      isHiding.value = false
    }, HIDING_MS)
  }

  return {
    shown,
    isHiding,
    hideNotification,
    setNotification({ id, timeout, body, classes = '', click }: NotificationRequest): void {
      if (id === undefined && !timeout) return
      clearTimeout(timer)
      isHiding.value = false
      const tone = TONES.find(([word]) => classes.includes(word))?.[1]
      shown.value = { key: id ?? counter++, body: plainText(String(body ?? '')), tone, click }
      if (timeout) timer = setTimeout(hideNotification, timeout * 1000)
    },
    dispose: () => clearTimeout(timer),
  }
}
