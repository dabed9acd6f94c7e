import {
  Braces,
  Crosshair,
  MapPin,
  MessagesSquare,
  Plus,
  RefreshCw,
  SquareFunction,
  TriangleAlert,
  User,
  Webhook,
} from '@lucide/vue'
import type { Canvas } from '../../canvas/canvas'
import { SLOP } from '../../canvas/gestures/rubber-band'
import type { Foundation } from '../../ground/foundation'
import type { Layout } from '../../tools/layout/layout'
import { layoutMenuItems } from './layout-items'
import { bringIntoView } from '../../pickers/pan-into-view'
import type { Pickers } from '../../pickers/pickers'
import type { Lifetime } from '#core/events/lifetime'
import { far, type Point } from '../../model/wire-path'
import type { Presence } from '../../together/presence/presence'
import { freePlace } from '../../canvas/wiring/free-place'
import type { MenuGroups, MenuItem } from './context-menu'

export interface CanvasMenuOptions extends Pick<Foundation, 'blocks' | 'canEdit' | 'hub' | 'selection' | 'state'> {
  canvas: Pick<Canvas, 'camera' | 'gestures' | 'pointer' | 'scene' | 'stage' | 'view'>
  layout: Pick<Layout, 'layoutAllowed'>
  popups: Pick<Pickers, 'togglePopup'> & { addBlock: Pick<Pickers['addBlock'], 'make' | 'requestFlow'> }
  presence: Pick<Presence, 'addMarker'>
  lifetime: Lifetime
  reload(): void
}

/** Elements on the canvas that handle a right click themselves, or have none. */
const OCCUPIED = '.item, [bp-action-header], .action-header-modal, a'
/** Elements for which the menu key opens the canvas's menu. Fields, links and popups have the browser's. */
const ON_CANVAS = 'body, .main-print :not(a, input, textarea, select, .action-header-modal, .action-header-modal *)'
/** The mouse button in the event of a menu that was opened by key. */
const NONE = -1

/** The menu at a right click on empty canvas, or on one of several selected blocks. */
export function createCanvasMenu(options: CanvasMenuOptions) {
  const { blocks, canEdit, hub, selection, state, canvas, layout, popups, presence, lifetime, reload } = options

  async function add(type: string, { x, y }: Point): Promise<void> {
    const block = await popups.addBlock.make(null, [y + 10, x + 10], { type, fields: { event: '' } })
    const drawn = canvas.scene.blocks.get(block?._meta.guid ?? '')
    if (drawn) bringIntoView(canvas, drawn)
  }

  /** The entries for a point of the canvas. New blocks are placed there. */
  function canvasMenu(point: Point): MenuGroups {
    const mayAdd = canEdit()
    const hasRequest = [...blocks.records.values()].some(({ type }) => type.startsWith('httpconnection'))
    let isChosen = false
    /** A double click on an entry adds one block. */
    const adds = (type: string) => () => {
      if (!isChosen) void add(type, point)
      isChosen = true
    }
    const addAny = () => popups.addBlock.requestFlow(null, point)
    const rows: readonly (readonly [isShown: boolean, item: MenuItem])[] = [
      [mayAdd, { text: 'Add new block', icon: Plus, shortcut: 'Enter', fn: addAny }],
      [mayAdd, { text: 'Add function', icon: SquareFunction, fn: adds('trigger_custom_function') }],
      [mayAdd && hasRequest, { text: 'Current request', icon: Webhook, fn: adds('httpconnection_current_request') }],
      [mayAdd, { text: 'User guid', icon: User, fn: adds('user_current') }],
      [true, { text: 'Go to center', icon: Crosshair, fn: canvas.view.goToCenter }],
      [true, { text: 'Add marker', icon: MapPin, fn: () => presence.addMarker(point) }],
      [mayAdd, { text: 'Add warning', icon: TriangleAlert, fn: adds('comment_warning_icon') }],
      [mayAdd, { text: 'Add comment', icon: MessagesSquare, fn: adds('comment_chat') }],
      [true, { text: 'Reload', icon: RefreshCw, fn: reload }],
    ]
    const items = rows.flatMap(([isShown, item]) => (isShown ? item : []))
    if (!layout.layoutAllowed()) return [items]
    return hasSeveral() ? [layoutMenuItems(options), items.map(unselecting)] : [items, layoutMenuItems(options)]
  }

  const hasSeveral = () => selection.activeActions.size > 1

  /** An entry that isn't about the selected blocks, unlike those above it. It clears the selection first. */
  const unselecting = (item: MenuItem): MenuItem => ({
    ...item,
    fn(...args: never[]) {
      selection.select([])
      return item.fn?.(...args)
    },
  })

  function selectionMenu(guid: string): MenuGroups {
    const fn = () => popups.togglePopup(guid, { type: 'actionJSON', open: true })
    return [layoutMenuItems(options), [{ text: 'Show JSON', icon: Braces, fn }]]
  }

  canvas.gestures.unshift(({ event: { button }, head }) => {
    const isOneOfMany = button === 2 && head && hasSeveral() && selection.has(head) && layout.layoutAllowed()
    if (!isOneOfMany || blocks.records.get(head)?.type === 'group') return null
    return { move() {}, release: ({ event }) => hub.emit('contextmenu:open', event, selectionMenu(head), 0, 0) }
  })

  /** The canvas point under the pointer. Null if something there handles a right click itself. */
  function emptyPoint(event: PointerEvent): Point | null {
    const { target } = event
    const isCanvas = target instanceof Element && !target.closest(OCCUPIED) && target.closest('.main-print')
    const at = canvas.pointer.last
    if (!isCanvas || !at || canvas.pointer.partUnder(event).head) return null
    // Far out blocks are painted and have no elements, so the scene is asked.
    const block = canvas.scene.blockAt(at.point)
    return !block || block.record.type === 'group' ? at.point : null
  }

  // The point is noted at the press: until the release the canvas may move to make room for a popup.
  let pressed: { event: PointerEvent; point: Point | null } | null = null
  lifetime.listen<PointerEvent>(window, 'pointerdown', (event) => {
    pressed = event.button === 2 ? { event, point: emptyPoint(event) } : null
  })
  lifetime.listen<PointerEvent>(window, 'pointerup', (event) => {
    const press = pressed
    pressed = null
    if (press?.point && far(event, press.event) <= SLOP)
      hub.emit('contextmenu:open', event, canvasMenu(press.point), 0, 0)
  })

  /** The place for a menu opened by key: below the last selected block, or in the middle if that is out of view. */
  function placeByKey(): Point {
    const { width, height } = canvas.stage.size
    const { x, y, zoom } = canvas.camera.view
    const block = canvas.scene.blocks.get([...selection.activeActions].at(-1) ?? '')
    const at = block && { x: x + block.x * zoom, y: y + (block.y + block.shape.height) * zoom }
    const isSeen = at && at.x >= 0 && at.x <= width && at.y >= 0 && at.y <= height
    return isSeen ? at : { x: width / 2, y: height / 2 }
  }

  lifetime.listen<PointerEvent>(window, 'contextmenu', (event) => {
    if (event.button !== NONE || !document.activeElement?.matches(ON_CANVAS)) return
    event.preventDefault()
    const { x, y } = placeByKey()
    const { left, top } = document.querySelector('.main-print')!.getBoundingClientRect()
    const menu = canvasMenu(freePlace(canvas.scene, canvas.camera.toCanvas({ x, y }), state.grid_size))
    hub.emit('contextmenu:open', event, menu, left + x - event.clientX, top + y - event.clientY)
  })
}
