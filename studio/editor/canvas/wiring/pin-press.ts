import { html } from '#core/text/html'
import { SLOP } from '../gestures/move-blocks'
import type { Gesture, Moment, PinMark, Release } from '../pointer'
import type { Foundation } from '../../ground/foundation'
import type { PinEnd } from '../../model/records'
import { far } from '../../model/wire-path'
import type { ConnectMode } from './connect-mode'
import type { DragWire } from './drag-wire'

/** The pin that lies under the pointer. */
export type EndAt = (mark: PinMark | null) => PinEnd | null

export interface PinPressOptions extends Pick<Foundation, 'canEdit' | 'isEditor' | 'setHelpText'> {
  endAt: EndAt
  dragWire: Pick<DragWire, 'start' | 'follow' | 'drop' | 'resetDragging'>
  connectMode: ConnectMode
  /** Joins two pins without a drag between them. */
  join(dragged: PinEnd, target: PinEnd): void
  clearPin(pin: PinEnd): void
  highlight(pin: PinEnd): void
  /** Explains a pin to the operator; null ends that. */
  explain(pin: PinEnd | null): void
}

/** A press becomes a drag when it lasts this long, or goes this far on either axis. */
const DRAG_MS = 500
const DRAG_REACH = 20
/** Types of pins from which a wire dragged with the right button makes a usual block at once. */
const WITH_DEFAULT = ['value', 'array', 'number', 'object']

/** Tells whether a press on a pin is a click or begins a wire. */
export function createPinPress(options: PinPressOptions) {
  const { canEdit, isEditor, setHelpText, endAt, dragWire, connectMode, join, clearPin, highlight, explain } = options
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The press on a pin in a view where nothing can be changed. */
  let seen: { readonly end: PinEnd; readonly event: PointerEvent } | null = null

  function click(pressed: PinEnd, { event, pin }: Release): void {
    const clicked = endAt(pin)
    if (event.button === 2) return void (clicked && clearPin(clicked))
    const waiting = clicked && connectMode.take(clicked)
    if (waiting) join(waiting, clicked)
    else highlight(pressed)
  }

  const gesture: Gesture = ({ event, pin, point: from }) => {
    const { button } = event
    const pressed = isEditor() && button !== 1 ? endAt(pin) : null
    seen = pressed && button === 0 && !canEdit() ? { end: pressed, event } : null
    if (!pressed || !canEdit()) return null
    if (event.ctrlKey || event.metaKey) return { move() {}, release() {} }
    if (button === 0) connectMode.press(pressed)
    let isDrag = false

    function drag(): void {
      clearTimeout(timer)
      isDrag = true
      explain(pressed)
      if (pressed!.pin.deprecated) return
      dragWire.start(pressed!, from)
      const { type } = pressed!.pin
      if (button !== 0 || !WITH_DEFAULT.includes(type)) return
      const tip = html`<strong>TIP</strong> Right-click &amp; drag to auto-select default ${type}.`
      setHelpText(tip, { tip: 'right_click_auto_select' })
    }
    timer = setTimeout(drag, DRAG_MS)

    return {
      move(at: Moment) {
        if (!isDrag && far(at.point, from) > DRAG_REACH) drag()
        if (isDrag) dragWire.follow(at)
      },
      release(at: Release) {
        clearTimeout(timer)
        if (at.event.type === 'pointercancel') {
          explain(null)
          return dragWire.resetDragging()
        }
        if (!isDrag) {
          explain(pressed)
          return click(pressed, at)
        }
        if (far(at.point, from) > DRAG_REACH) explain(null)
        const target = button === 2 ? endAt(at.pin) : null
        if (!target) return dragWire.drop(at)
        dragWire.resetDragging()
        clearPin(target)
      },
    }
  }

  return {
    gesture,
    /** Ends a press in a view without edits. It is panned from its pins too, so only a click is about the pin. */
    letGo(event: PointerEvent): void {
      if (seen && far(event, seen.event) <= SLOP) {
        explain(seen.end)
        highlight(seen.end)
      }
      seen = null
    },
    dispose: () => clearTimeout(timer),
  }
}
