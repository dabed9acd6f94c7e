import { takeFocus } from '#core/dialogs/dialog-focus'
import type { Canvas } from '../canvas/canvas'
import { far, type Point } from '../model/wire-path'

/** A hand that presses twice moves less than this between the two, in window pixels. */
const SAME_PLACE = 5

function recallPopup(guid: string, type: string): void {
  const frame = document.querySelector<HTMLElement>(
    `.block-popups[bp-action-guid="${CSS.escape(guid)}"] [data-popup="${CSS.escape(type)}"]`,
  )
  if (frame) takeFocus(frame)
}

/**
 * Gives the keyboard back to an open popup when its row is pressed again. The canvas may have moved to make room for
 * the popup, so a press on free ground at the same place is meant for the row too.
 */
export function createRecall({ gestures, pointer }: Pick<Canvas, 'gestures' | 'pointer'>) {
  let asked: { guid: string; type: string; place: Point } | null = null

  gestures.unshift(({ head, pin, place, target }) => {
    if (asked && far(asked.place, place) >= SAME_PLACE) asked = null
    if (asked && !head && !pin && !target.closest('[bp-action-guid]')) recallPopup(asked.guid, asked.type)
    return null
  })

  return function recall(guid: string, type: string): void {
    const place = pointer.last?.place
    asked = place ? { guid, type, place } : null
    recallPopup(guid, type)
  }
}
