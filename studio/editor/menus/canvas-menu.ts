/*
 * Builds the menus that a right click opens on the canvas and sends them out through the hub as
 * 'contextmenu:open'. A gesture put before the canvas's others takes the press on one of several
 * selected blocks, while two listeners on the window pair press and release over empty canvas.
 * Either menu is put together at the release, so it shows the selection and the blocks as they are
 * then. Entries that add a block place it by the pointer's last point, and those for the layout
 * come only where the layout is allowed.
 */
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
import type { Canvas } from '../canvas/canvas'
import type { Foundation } from '../foundation'
import type { Layout } from '../layout/layout'
import { layoutMenuItems } from '../layout/menu-items'
import type { Pickers } from '../pickers/pickers'
import type { Presence } from '../presence/presence'
import type { Lifetime } from '../lifetime'
import type { Wiring } from '../wiring/wiring'
import type { MenuGroups, MenuItem } from './context-menu'

export interface CanvasMenuOptions extends Pick<Foundation, 'blocks' | 'hub' | 'selection'> {
  canvas: Pick<Canvas, 'gestures'> & {
    pointer: Pick<Canvas['pointer'], 'last'>
    view: Pick<Canvas['view'], 'goToCenter'>
    scene: Pick<Canvas['scene'], 'blockAt'>
    camera: Pick<Canvas['camera'], 'toCanvas'>
  }
  layout: Pick<Layout, 'layoutAllowed'>
  wiring: Pick<Wiring, 'createAction'>
  popups: Pick<Pickers, 'togglePopup'> & { addBlock: Pick<Pickers['addBlock'], 'requestFlow'> }
  presence: Pick<Presence, 'addMarker'>
  lifetime: Lifetime
  reload(): void
}

/** A press that goes further, in window pixels, draws a rubber band. */
const SLOP = 4
/** What lies on the canvas and has a right click of its own, or none. */
const OCCUPIED = '.item, [bp-action-header], .action-header-modal, a'

/** What a right click on empty canvas offers, or on one of several selected blocks. */
export function createCanvasMenu(options: CanvasMenuOptions) {
  const { blocks, hub, selection, canvas, layout, wiring, popups, presence, lifetime, reload } = options
  // Set while a block is being created. A second choice in that time is dropped, not queued, and a
  // failed creation frees it as well.
  let isAdding = false

  async function add(type: string): Promise<void> {
    if (isAdding) return
    isAdding = true
    const { x, y } = canvas.pointer.last?.point ?? { x: 0, y: 0 }
    // A position is top before left, so y comes first: a pointer at x 200, y 100 gives [110, 210].
    // Without any pointer so far the block goes to [10, 10].
    await wiring.createAction(null, [y + 10, x + 10], { type, fields: { event: '' } }).finally(() => (isAdding = false))
  }

  function addAny(): void {
    // Without a pointer there is no point to offer a block for, so nothing happens, whereas add
    // falls back to the origin.
    const point = canvas.pointer.last?.point
    if (point) popups.addBlock.requestFlow(null, point)
  }

  function canvasMenu(): MenuGroups {
    // The entry for the current request is offered only if the blueprint already holds a block
    // whose type begins this way.
    const hasRequest = [...blocks.records.values()].some(({ type }) => type.startsWith('httpconnection'))
    const request = { text: 'Current request', icon: Webhook, fn: add, args: ['httpconnection_current_request'] }
    const items: MenuItem[] = [
      { text: 'Add new block', icon: Plus, shortcut: 'Enter', fn: addAny },
      { text: 'Add function', icon: SquareFunction, fn: add, args: ['trigger_custom_function'] },
      ...(hasRequest ? [request] : []),
      { text: 'User guid', icon: User, fn: add, args: ['user_current'] },
      { text: 'Go to center', icon: Crosshair, fn: canvas.view.goToCenter },
      { text: 'Add marker', icon: MapPin, fn: presence.addMarker },
      { text: 'Add warning', icon: TriangleAlert, fn: add, args: ['comment_warning_icon'] },
      { text: 'Add comment', icon: MessagesSquare, fn: add, args: ['comment_chat'] },
      { text: 'Reload', icon: RefreshCw, fn: reload },
    ]
    if (!layout.layoutAllowed()) return [items]
    // With several blocks selected the layout of these comes first, and the other entries give up
    // the selection before they run.
    return hasSeveral() ? [layoutMenuItems(options), items.map(unselecting)] : [items, layoutMenuItems(options)]
  }

  const hasSeveral = () => selection.activeActions.size > 1

  /** The selection is what the entries above are about, not this one. */
  const unselecting = (item: MenuItem): MenuItem => ({
    ...item,
    fn(...args: never[]) {
      selection.select([])
      return item.fn?.(...args)
    },
  })

  // The layout entries are about the whole selection, the JSON only about the block that was
  // pressed.
  function selectionMenu(guid: string): MenuGroups {
    const fn = () => popups.togglePopup(guid, { type: 'actionJSON', open: true })
    return [layoutMenuItems(options), [{ text: 'Show JSON', icon: Braces, fn }]]
  }

  // Null leaves the press unclaimed. That goes for other buttons, a single selected block, a block
  // outside the selection, a forbidden layout and groups.
  canvas.gestures.unshift(({ event: { button }, head }) => {
    const isOneOfMany = button === 2 && head && hasSeveral() && selection.has(head) && layout.layoutAllowed()
    if (!isOneOfMany || blocks.records.get(head)?.type === 'group') return null
    // Moving does nothing here, and the menu waits for the release, however far the pointer went.
    return { move() {}, release: ({ event }) => hub.emit('contextmenu:open', event, selectionMenu(head), 0, 0) }
  })

  // The right press that waits for its release; a press of another button clears it. Capturing on
  // the window hears the press before the elements below can stop it.
  let pressed: PointerEvent | null = null
  lifetime.listen<PointerEvent>(window, 'pointerdown', (event) => void (pressed = event.button === 2 ? event : null), {
    capture: true,
  })
  lifetime.listen<PointerEvent>(window, 'pointerup', (event) => {
    const { target, clientX, clientY } = pressed ?? {}
    // Cleared before the checks, so one press opens one menu at most. Without a press the target
    // is undefined, and the return below comes before the coordinates are used.
    pressed = null
    const main = target instanceof Element && !target.closest(OCCUPIED) && target.closest('.main-print')
    // Each axis counts by itself: 4 pixels right and 4 down still open the menu, 5 in either
    // direction don't.
    if (!main || Math.max(Math.abs(event.clientX - clientX!), Math.abs(event.clientY - clientY!)) > SLOP) return
    const { left, top } = main.getBoundingClientRect()
    // Taken from the press, not the release, and measured from the corner of the print area.
    const point = canvas.camera.toCanvas({ x: clientX! - left, y: clientY! - top })
    // Far out the blocks are painted, and have no elements.
    const block = canvas.scene.blockAt(point)
    if (!block || block.record.type === 'group') hub.emit('contextmenu:open', event, canvasMenu(), 0, 0)
  })
}
