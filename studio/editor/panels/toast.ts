import { unescapeHtml } from '#components/format/escape-html'
import { shallowRef } from 'vue'

export interface NotificationRequest {
  id?: string | number
  /** Seconds; without it the toast stays until the next one. */
  timeout?: number
  body?: unknown
  classes?: string
  click?: () => void
}

export interface Toast {
  readonly key: string | number
  readonly body: string
  readonly tone: Tone | undefined
  readonly click: (() => void) | undefined
}

export type Tone = 'green' | 'red' | 'yellow' | 'blue'

const TONES: readonly (readonly [word: string, tone: Tone])[] = [
  ['green', 'green'],
  ['red', 'red'],
  ['deactivated', 'red'],
  ['yellow', 'yellow'],
  ['orange', 'yellow'],
  ['blue', 'blue'],
]

const HIDING_MS = 250

/** A notification's markup as a text of one line. */
export const plainText = (body: unknown): string =>
  unescapeHtml(
    String(body ?? '')
      .replace(/<br\s*\/?>/gi, ' ')
      .replace(/<[^>]*>/g, ''),
  )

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
      shown.value = { key: id ?? counter++, body: plainText(body), tone, click }
      if (timeout) timer = setTimeout(hideNotification, timeout * 1000)
    },
    dispose: () => clearTimeout(timer),
  }
}
