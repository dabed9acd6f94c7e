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
  /** As in the table of colours. */
  color?: string
  /** The field or pin that it speaks of. It goes when that loses the keyboard. */
  about?: Element | null
  /** Where it stands on the canvas, in canvas pixels, instead of in the window. */
  at?: Point | null
}

/** The line that tells the operator what to do next. A tip names itself, and is shown the first two times only. */
export function createHelpTexts(storage: Pick<Storage, 'getItem' | 'setItem'>) {
  const helptext = shallowRef<Markup | null>(null)
  /** Of the pin that it is about. */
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
      // Counted from the start again.
    }
    const times = Math.min(COUNTED_TO, (Number(counts[tip]) || 0) + 1)
    try {
      storage.setItem(TIPS_KEY, JSON.stringify({ ...counts, [tip]: times }))
    } catch {
      // A full storage: the tip comes once more.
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
    /** Without a time it stays until something removes it: a key does. */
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
