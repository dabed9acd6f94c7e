import type { Markup } from '#core/text/html'
import { isObject } from '#libs/values'
import { shallowRef } from 'vue'
import type { Point } from '../model/wire-path'

const TIPS_KEY = 'tips_counter_state'
const COUNTED_TO = 5
const SHOWN = 2
const TIP_MS = 5000

interface HelpOptions {
  tip?: string
  ms?: number
  /** Red, green and blue, as in the table of colours. */
  color?: string
  /** The field or pin that the text is about. The text disappears when this loses the keyboard. */
  about?: Element | null
  /** The place of the text in canvas pixels. Without one it stands in the window. */
  at?: Point | null
}

/** The line that tells the operator what to do next. A tip has a name, and is shown only the first two times. */
export function createHelpTexts(storage: Pick<Storage, 'getItem' | 'setItem'>) {
  const helptext = shallowRef<Markup | null>(null)
  /** The colour of the pin that the text is about. */
  const helpColor = shallowRef('')
  const helpAbout = shallowRef<Element | null>(null)
  const helpAt = shallowRef<Point | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined

  function count(tip: string): number {
    let counts: Record<string, unknown> = {}
    try {
      const stored: unknown = JSON.parse(storage.getItem(TIPS_KEY) ?? '{}')
      if (isObject(stored)) counts = stored
    } catch {
      // The stored counts can't be read: counting begins again.
    }
    const times = Math.min(COUNTED_TO, (Number(counts[tip]) || 0) + 1)
    try {
      storage.setItem(TIPS_KEY, JSON.stringify({ ...counts, [tip]: times }))
    } catch {
      // The storage is full: the tip is shown once more than it should.
    }
    return times
  }

  function removeHelpText(): void {
    clearTimeout(timer)
    helptext.value = null
    speakOf(null)
  }

  function speakOf(element: Element | null): void {
    helpAbout.value?.removeEventListener('focusout', removeHelpText)
    element?.addEventListener('focusout', removeHelpText)
    helpAbout.value = element
  }

  return {
    helptext,
    helpColor,
    helpAbout,
    helpAt,
    removeHelpText,
    /** Shows a text. Without a time it stays until something removes it, such as a key. */
    setHelpText(
      text: Markup,
      { tip, ms = tip ? TIP_MS : 0, color = '', about = null, at = null }: HelpOptions = {},
    ): void {
      if (tip && count(tip) > SHOWN) return
      clearTimeout(timer)
      helptext.value = text
      helpColor.value = color
      helpAt.value = at
      speakOf(about)
      if (ms) timer = setTimeout(removeHelpText, ms)
    },
  }
}
