import { html, type Markup } from '#core/text/html'
import type { Foundation } from '../../ground/foundation'
import { pinColor } from '../../model/colors'
import type { PinEnd } from '../../model/records'

const DOUBLE_MS = 800

const isSame = (one: PinEnd | null, other: PinEnd): boolean =>
  one?.action._meta.guid === other.action._meta.guid && one.method === other.method && one.pin.id === other.pin.id

const CLICK = html`click to connect.<br />Right-click to stop.`
const KEY = html`press <kbd>space</kbd> on another to connect.<br /><kbd>Esc</kbd> to stop.`

/** After a double tap on a pin, the next pin that is clicked is joined with it: for operators who can't drag well. */
export function createConnectMode(
  { colors, setHelpText, removeHelpText }: Pick<Foundation, 'colors' | 'setHelpText' | 'removeHelpText'>,
  clock: () => number = () => performance.now(),
) {
  let tapped: PinEnd | null = null
  let tappedAt = 0
  let joining: PinEnd | null = null

  function end(): void {
    if (joining) removeHelpText()
    tapped = joining = null
  }

  function begin(pin: PinEnd, next: Markup): void {
    joining = pin
    const { id, type } = pin.pin
    setHelpText(html`You are connecting pin ${id}, ${next}`, { color: pinColor(type, colors()) })
  }

  return {
    end,

    press(pin: PinEnd): void {
      if (isSame(tapped, pin) && clock() - tappedAt <= DOUBLE_MS) begin(pin, CLICK)
      tapped = pin
      tappedAt = clock()
    },

    waiting: (): PinEnd | null => joining,
    beginByKey: (pin: PinEnd): void => begin(pin, KEY),

    /** Ends the mode, and answers the waiting pin that is to be joined with the clicked one. */
    take(clicked: PinEnd): PinEnd | null {
      const waiting = joining
      if (!waiting || waiting.action._meta.guid === clicked.action._meta.guid) return null
      end()
      return waiting
    },
  }
}

export type ConnectMode = ReturnType<typeof createConnectMode>
