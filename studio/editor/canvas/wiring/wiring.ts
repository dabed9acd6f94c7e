import { ask } from '#core/dialogs/question'
import { html, type Markup } from '#core/text/html'
import type { Canvas } from '../canvas'
import type { Moment } from '../pointer'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { createListeners } from '../../ground/listeners'
import { pinColor } from '../../model/colors'
import type { ActionRecord, ActionTypeDefinition, PinEnd } from '../../model/records'
import { canAttachToPin, fullness, type Refusal } from '../../model/wire-rules'
import { createAddPin } from './add-pin'
import { createChainPins } from './chain-pins'
import { createComing } from './coming'
import { createConnectMode } from './connect-mode'
import { createCreateAction, type CreateOptions } from './create-action'
import { createDisconnect } from './disconnect'
import { createDragWire } from './drag-wire'
import { createHighlight } from './highlight'
import { createPinPress, type EndAt } from './pin-press'
import { createRemoveActions } from './remove-action'
import { placeOf } from './snap'

export interface WiringOptions
  extends
    Pick<Foundation, 'blocks' | 'shapes' | 'selection' | 'state' | 'hub' | 'colors' | 'username' | 'canEdit'>,
    Pick<Foundation, 'isEditor' | 'mayEdit' | 'notify' | 'setHelpText' | 'removeHelpText'> {
  types: Pick<Foundation['types'], 'types'> & Pick<CreateOptions, 'getType'>
  drafts: Pick<Drafts, 'updateActions' | 'storeAction'>
  canvas: Pick<Canvas, 'scene' | 'gestures' | 'overlays' | 'thinning' | 'layers'> & {
    stage: Pick<Canvas['stage'], 'redraw'>
  }
}

/** What the operator reads beside a pin that takes no wire. */
const REASONS: Readonly<Record<Refusal, Markup>> = {
  removed: html`This block has been removed.`,
  'same side': html`A wire leads from an out-pin to an in-pin.`,
  'same block': html`A block cannot be connected to itself.`,
  literal: html`This pin carries a value<br />Clear it (right-click the pin) before connecting.`,
  filled: html`Disconnect pin before reconnecting<br />You cannot provide multiple in-pins.`,
  flow: html`Disconnect pin before reconnecting<br />You cannot multi-connect flow pins.`,
  deprecated: html`This pin is deprecated: it takes no new wire.`,
  type: html`Only a wire of this type can be connected.`,
}

/** The room in which wires and blocks are made and removed. */
export function createWiring(options: WiringOptions) {
  const { blocks, shapes, hub, canvas, colors, drafts, types, setHelpText } = options
  const {
    scene,
    stage: { redraw },
  } = canvas
  const lifetime = createLifetime()
  const missed = createListeners<[dragged: PinEnd, at: Moment]>()
  const offered = createListeners<[dragged: PinEnd, guid: string]>()
  const created = createListeners<[block: ActionRecord, definition: ActionTypeDefinition]>()

  const endAt: EndAt = (mark) => {
    const action = mark && blocks.records.get(mark.guid)
    const pin = action && shapes.of(mark.guid)[mark.method].find(({ id }) => String(id) === mark.id)
    return pin ? { action, pin, method: mark.method, type: pin.type } : null
  }
  function refused(refusal: Refusal, end: PinEnd): void {
    const { type } = end.pin
    const block = scene.blocks.get(end.action._meta.guid)
    const text = html`<strong>${type}</strong><br />${REASONS[refusal]}`
    setHelpText(text, { ms: 2500, color: pinColor(type, colors()), at: block && placeOf(block, end) })
  }

  const chainPins = createChainPins({ ...options, refused })
  const disconnect = createDisconnect({ ...options, ask })
  const highlight = createHighlight({ ...options, scene, redraw })
  /** Makes a wire that the operator draws. */
  const join = (dragged: PinEnd, target: PinEnd): boolean =>
    [dragged, target].every(leavesRoom) && chainPins(dragged, target)
  const dragWire = createDragWire({
    ...options,
    scene,
    redraw,
    endAt,
    chainPins: join,
    offered: offered.tell,
    missed: missed.tell,
  })
  const connectMode = createConnectMode(options)
  const pinPress = createPinPress({
    ...options,
    ...disconnect,
    endAt,
    dragWire,
    connectMode,
    join,
    highlight: highlight.toggle,
    explain: (end) => (end ? hub.emit('bp-action-tooltip:open', end) : hub.emit('bp-action-tooltip:close')),
  })
  lifetime.own(pinPress.dispose)
  lifetime.listen(window, 'pointerup', pinPress.letGo)
  // The right button ends the mode wherever it is pressed, even if something else handles the press.
  lifetime.listen<PointerEvent>(window, 'pointerdown', ({ button }) => void (button === 2 && connectMode.end()), {
    capture: true,
  })
  canvas.gestures.unshift(pinPress.gesture)
  canvas.overlays.push(highlight.paint, dragWire.paint)
  canvas.thinning.push(highlight.isShown)

  const coming = createComing({ canvas, redraw, paintLoose: dragWire.paintLoose })
  /** Whether the pin isn't reserved for a block that is coming. If it is, the operator is told. */
  function leavesRoom(end: PinEnd): boolean {
    const refusal = coming.refusal(end)
    if (refusal) refused(refusal, end)
    return !refusal
  }
  const createAction = createCreateAction({
    ...options,
    ...drafts,
    ...types,
    scene,
    chainPins,
    coming,
    created: created.tell,
  })
  const removeActions = createRemoveActions(options)
  const { dragged, dragNearestActionGuid, resetDragging } = dragWire
  const { disconnectPin, disconnectPins, clearPin } = disconnect

  /** Joins pins by the keyboard: the first one waits for the second. */
  function connectByKey(end: PinEnd): void {
    const waiting = connectMode.take(end)
    if (waiting) join(waiting, end)
    else connectMode.beginByKey(end)
  }

  return {
    addPin: createAddPin({ ...options, endAt }),
    endAt,
    chainPins,
    connectByKey,
    disconnectPin,
    disconnectPins,
    clearPin,
    createAction,
    removeActions,
    dragged,
    dragNearestActionGuid,
    resetDragging,
    /** Draws a wire from a pin to a point, where it stays until somebody resets it. */
    drawLoose: dragWire.start,
    /** Whether a pin waits to be joined, and whether this one could be its other end. */
    isConnecting: (): boolean => connectMode.waiting() !== null,
    canConnect(end: PinEnd): boolean {
      const waiting = connectMode.waiting()
      return waiting !== null && canAttachToPin(end, waiting, options.username()) === null
    },
    stopConnecting: connectMode.end,
    /** Whether a pin can have another wire. If not, the operator is told why. */
    takesMore(end: PinEnd): boolean {
      const refusal = fullness({ ...end, action: blocks.records.get(end.action._meta.guid) ?? end.action })
      if (refusal) refused(refusal, end)
      return !refusal && leavesRoom(end)
    },
    removeAction: (guid: string): boolean => removeActions([guid]),
    /** Ends what a click on a pin has begun: the highlight and the wait for another pin. */
    clearHighlight(): void {
      highlight.clear()
      connectMode.end()
    },
    /** Hears of a wire that was let go where there is no pin. Whoever offers a block for it resets the drag. */
    onMissed: missed.add,
    /** Hears of a wire that was let go on the new pin that a block offers. */
    onOffered: offered.add,
    /** Hears of a new block that stands on the canvas with its wire, for instance to ask for its settings. */
    onCreated: created.add,
    dispose: lifetime.dispose,
  }
}

export type Wiring = ReturnType<typeof createWiring>
