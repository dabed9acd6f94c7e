import type { Lifetime } from '#core/events/lifetime'
import { createListeners } from '../ground/listeners'
import { headHeight, pinAt } from '../model/block-shape'
import type { Side } from '../model/records'
import type { Point } from '../model/wire-path'
import type { Camera } from './camera'
import { holdStrayPresses } from './stray-presses'
import { frameTitledAt } from './frame-titles'
import { DETAILED, isFrame } from './paint-blocks'
import type { Scene } from './scene'

/** The pin under the pointer. */
export interface PinMark {
  readonly guid: string
  readonly method: Side
  readonly id: string
  readonly type: string
}

/** The pointer at one moment. */
export interface Moment {
  readonly event: PointerEvent
  /** The pointer's place in canvas pixels. */
  readonly point: Point
  /** The pointer's place in the canvas element, in window pixels. */
  readonly place: Point
}

/** What lies under the pointer, whether it has an element or is painted. */
interface Part {
  /** The guid of the block whose head lies there. */
  readonly head: string | null
  readonly pin: PinMark | null
}

export type Press = Moment & Part & { readonly target: Element }
export type Release = Moment & Pick<Part, 'pin'>

/** A press that a gesture has taken, until the button is released. */
export interface Hold {
  /** Keeps the wheel from zooming during the press. */
  readonly holdsView?: true
  /** Called at most once a frame. */
  move(at: Moment): void
  release(at: Release): void
}

/** Takes a press, or answers null for one that is none of its business. */
export type Gesture = (press: Press) => Hold | null

/** Elements on the canvas that handle their own presses. */
const OWN = 'input, textarea, select, option, button, a, .action-header-modal, .console-scroll, [draggable="true"]'

const NOTHING: Part = { head: null, pin: null }

export interface PointerOptions {
  camera: Pick<Camera, 'onMove' | 'toCanvas' | 'view'>
  scene: Pick<Scene, 'blockAt' | 'frames'>
  /** The block whose painted name lies at a point. `under` is the block that lies there itself. */
  nameAt(point: Point, under: string | null): string | null
  /** The first gesture that takes a press has it until the release. */
  gestures(): readonly Gesture[]
  /** Calls a function in the next frame, before that is painted. */
  moveSoon(move: () => void): void
}

export function createPointer({ camera, scene, nameAt, gestures, moveSoon }: PointerOptions) {
  const moved = createListeners<[at: Moment]>()
  let last: Moment | null = null
  let pressed: Point | null = null
  let hold: Hold | null = null

  function momentOf(event: PointerEvent, main: Element): Moment {
    const { left, top } = main.getBoundingClientRect()
    const place = { x: event.clientX - left, y: event.clientY - top }
    return { event, place, point: camera.toCanvas(place) }
  }

  function partAt(target: Element | null, point: Point): Part {
    const head = target?.closest('[bp-action-header]')
    if (head) return { head: head.getAttribute('bp-action-guid'), pin: null }
    if (!target?.closest('.main-print')) return NOTHING
    const frame = frameTitledAt(scene.frames, point, camera.view.zoom)
    if (frame) return { head: frame.guid, pin: null }
    if (target.closest('[bp-action-guid]')) return { head: null, pin: pinOf(target) }
    // A painted block has no elements to press.
    const block = scene.blockAt(point)
    const named = nameAt(point, block && !isFrame(block) ? block.guid : null)
    if (named) return { head: named, pin: null }
    if (!block) return NOTHING
    if (point.y < block.y + headHeight(block.shape)) return { head: block.guid, pin: null }
    // Where no pins are painted, none can be pressed.
    const found =
      camera.view.zoom < DETAILED ? null : pinAt(block.shape, { x: point.x - block.x, y: point.y - block.y })
    if (!found) return NOTHING
    const { side, pin } = found
    return { head: null, pin: { guid: block.guid, method: side, id: String(pin.id), type: pin.type } }
  }

  /** The part under the pointer. The page is asked for the element: after a press all events name the canvas. */
  function partUnder({ clientX, clientY }: MouseEvent): Part {
    const at = lastNow()
    return at ? partAt(document.elementFromPoint(clientX, clientY), at.point) : NOTHING
  }

  /** The pointer's last place, with the canvas point that lies there now: the canvas may have moved below it. */
  const lastNow = (): Moment | null => last && { ...last, point: camera.toCanvas(last.place) }

  function tell(): void {
    const at = lastNow()
    if (!at) return
    if (hold) hold.move(at)
    else showGrip(at)
    moved.tell(at)
  }

  /** Marks the canvas with what lies under the pointer, so that painted blocks get the right cursor too. */
  function showGrip({ event: { target }, point }: Moment): void {
    if (!(target instanceof HTMLCanvasElement)) return
    const { head, pin } = partAt(target, point)
    const under = head ? 'head' : pin ? 'pin' : ''
    if (target.dataset.under !== under) target.dataset.under = under
  }

  return {
    /** Where the pointer was last over the canvas. */
    get last(): Moment | null {
      return lastNow()
    },
    /** The canvas point that was pressed last. */
    get pressed(): Point | null {
      return pressed
    },
    get isHeld(): boolean {
      return hold !== null
    },
    get holdsView(): boolean {
      return hold?.holdsView ?? false
    },
    onMove: moved.add,
    partUnder,

    listen(main: HTMLElement, lifetime: Lifetime): void {
      holdStrayPresses(main, OWN, lifetime)
      lifetime.listen<PointerEvent>(main, 'pointerdown', (event) => {
        const target = event.target as Element
        // With Ctrl the right button opens the browser's menu, which keeps the release to itself.
        if (hold || target.closest(OWN) || (event.button === 2 && event.ctrlKey)) return
        // The keyboard is fetched by hand: with `mousedown` prevented, the menu bar or a field would keep it.
        window.focus()
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
        const at = (last = momentOf(event, main))
        pressed = at.point
        const press = { ...at, target, ...partAt(target, at.point) }
        for (const gesture of gestures()) if ((hold = gesture(press))) break
        // With the pointer captured, the browser needn't look for what lies under it at every move.
        if (hold) main.setPointerCapture(event.pointerId)
      })
      // Prevented, or the browser would give the keyboard to the pin that was pressed.
      lifetime.listen(main, 'mousedown', (event) => (event.target as Element).closest(OWN) || event.preventDefault())
      lifetime.listen<PointerEvent>(main, 'pointermove', (event) => {
        last = momentOf(event, main)
        moveSoon(tell)
      })
      // A zoom moves the canvas below the pointer: what is dragged has to follow the pointer.
      lifetime.own(camera.onMove((_, how) => void (hold && how === 'zooming' && moveSoon(tell))))
      const release = (event: PointerEvent) => {
        if (!hold) return
        const ended = hold
        hold = null
        // The browser has taken the pointer away and doesn't say where it was, so its last place counts.
        const before = event.type === 'pointercancel' && lastNow()
        if (before) return ended.release({ ...before, event, pin: null })
        last = momentOf(event, main)
        ended.move(last)
        ended.release({ ...last, ...partUnder(event) })
      }
      lifetime.listen(main, 'pointerup', release)
      lifetime.listen(main, 'pointercancel', release)
      lifetime.listen<KeyboardEvent>(
        window,
        'keydown',
        (event) => {
          if (!hold || event.key !== 'Escape') return
          // Escape gives up what is dragged, and does nothing else.
          event.preventDefault()
          event.stopImmediatePropagation()
          release(new PointerEvent('pointercancel'))
        },
        { capture: true },
      )
    },
  }
}

export function pinOf(target: Element): PinMark | null {
  const pin = target.closest('[bp-pin-drag]')
  const read = (name: string) => pin?.getAttribute(name) ?? ''
  if (!pin) return null
  const method = read('bp-pin-drag') === 'in' ? 'in' : 'out'
  return { guid: read('bp-action-guid'), method, id: read('bp-pin-id'), type: read('bp-pin-type') }
}

declare module 'vue' {
  /** Marks on a block's elements by which the pointer knows them. */
  interface HTMLAttributes {
    'bp-action-guid'?: string
    'bp-action-header'?: 'true'
    'bp-pin-drag'?: Side
    'bp-pin-type'?: string
    'bp-pin-id'?: string
    'bp-pin-index'?: number
  }
}
