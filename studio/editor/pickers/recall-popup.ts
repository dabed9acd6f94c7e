import { takeFocus } from '#core/dialogs/dialog-focus'

/** Gives the keyboard back to a popup that was open already when it was asked for. */
export function recallPopup(guid: string, type: string): void {
  const frame = document.querySelector<HTMLElement>(
    `.block-popups[bp-action-guid="${CSS.escape(guid)}"] [data-popup="${CSS.escape(type)}"]`,
  )
  if (frame) takeFocus(frame)
}
