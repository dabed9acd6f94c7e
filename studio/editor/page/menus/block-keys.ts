import { html } from '#core/text/html'
import type { Canvas } from '../../canvas/canvas'
import { pinOf } from '../../canvas/pointer'
import { NEAR } from '../../canvas/stage'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { PinEnd } from '../../model/records'
import { bringElementIntoView, bringIntoView } from '../../pickers/pan-into-view'
import { isKeyboardFree } from '../../ground/unseen-field'
import type { Wiring } from '../../canvas/wiring/wiring'

export interface BlockKeysOptions extends Pick<Foundation, 'hub' | 'selection' | 'setHelpText'> {
  canvas: Pick<Canvas, 'camera' | 'focusAction' | 'scene' | 'stage'>
  wiring: Pick<Wiring, 'canConnect' | 'endAt' | 'isConnecting'>
  lifetime: Lifetime
}

const PIN = '[bp-pin-drag]'
const SETTING = '.item.active button.setting'
/** The stops of the Tab key, and pins, which are stops once their block is selected. */
const STOPS = `:is(.item, .group) :is(button, input, textarea), [data-editable] ${PIN}`
const FIRST = [
  `${SETTING}:has(.need)`,
  '.item.active .disconnected[tabindex="0"]',
  `.item.active ${PIN}[tabindex="0"]`,
  ':is(.item, .group).active :is(button, input, textarea)',
  '.item :is(button, input, textarea)',
]
const TIP = html`<strong>TIP</strong> Press <kbd>enter</kbd> to add a block to this pin, <kbd>space</kbd> to connect it
  with another. From the canvas <kbd>shift tab</kbd> leads to the settings.`

/** Work on blocks without a mouse: the selection follows Tab, and the selected block's pins take the keyboard. */
export function createBlockKeys({ hub, selection, setHelpText, canvas, wiring, lifetime }: BlockKeysOptions) {
  const pinAt = (target: EventTarget | null): PinEnd | null =>
    target instanceof Element && target.matches(PIN) ? wiring.endAt(pinOf(target)) : null

  function follow({ key, target }: KeyboardEvent): void {
    const guid =
      key === 'Tab' && target instanceof Element && target.closest('.item, .group')?.getAttribute('bp-action-guid')
    const block = guid && canvas.scene.blocks.get(guid)
    if (!block) return
    selection.select([guid])
    // From afar neither pins nor fields are visible, so the canvas moves close to the block.
    if (canvas.camera.view.zoom < NEAR) canvas.focusAction(guid)
    // Of a frame only the focused part is brought into view, since its title may be wider than the window.
    else if (block.record.type === 'group') bringElementIntoView(target, canvas.camera)
    else bringIntoView(canvas, block)
    const end = pinAt(target)
    if (!end) return
    hub.emit('bp-action-tooltip:open', end)
    if (!wiring.isConnecting()) setHelpText(TIP, { tip: 'pin_keys', about: target as Element })
  }
  lifetime.listen(window, 'keyup', follow)

  /** The next pin for Tab while another pin waits to be connected: only those that fit are stops. */
  function nextFitting(by: 1 | -1): HTMLElement | undefined {
    const pins = [...document.querySelectorAll<HTMLElement>(PIN)]
    const fits = (end: PinEnd | null) => end !== null && wiring.canConnect(end)
    const fitting = pins.filter((pin) => pin === document.activeElement || fits(pinAt(pin)))
    return fitting.at((fitting.indexOf(document.activeElement as HTMLElement) + by) % fitting.length)
  }

  /**
   * The first stop of the Tab key: a setting or pin that the selected block lacks, or else its first pin, or anything
   * in a block that takes the keyboard. Backwards it is the settings.
   */
  function firstStop(isBack: boolean): HTMLElement | null {
    const found = (isBack ? [SETTING, ...FIRST] : FIRST).map((stop) => document.querySelector<HTMLElement>(stop))
    return found.find(Boolean) ?? null
  }

  /** The stop before the first one of a block. The browser would skip the pins of the block before. */
  function pinBefore(): HTMLElement | null {
    const isStop = (stop: HTMLElement) =>
      (stop.tabIndex >= 0 || stop.matches(PIN)) && !stop.matches(':disabled') && stop.checkVisibility()
    const stops = [...document.querySelectorAll<HTMLElement>(STOPS)].filter(isStop)
    const before = stops[stops.indexOf(document.activeElement as HTMLElement) - 1]
    return before?.matches(PIN) ? before : null
  }

  return {
    pinAt,
    /** Where Tab leads from here. Without an answer the browser decides. */
    nextPin({ shiftKey }: KeyboardEvent): HTMLElement | null | undefined {
      if (wiring.isConnecting()) return nextFitting(shiftKey ? -1 : 1)
      if (isKeyboardFree()) return firstStop(shiftKey)
      return shiftKey ? pinBefore() : null
    },
  }
}

export type BlockKeys = ReturnType<typeof createBlockKeys>
