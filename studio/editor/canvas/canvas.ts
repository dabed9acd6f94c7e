import { isInField } from '#core/keys-and-pointer/typing-pause'
import { html } from '#core/text/html'
import { shallowReactive, type Component } from 'vue'
import type { BlockChange } from '../ground/blocks'
import type { Drafts } from '../edits/drafts/drafts'
import type { Foundation } from '../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { isTakenBack } from '../model/wire-rules'
import { nameInAddress } from './selected-in-address'
import { createCamera, type View } from './camera'
import { createElements } from './elements'
import { preFocusElementCheck } from './focus-field'
import { createMoveBlocks } from './gestures/move-blocks'
import { createPan } from './gestures/pan'
import { createRubberBand } from './gestures/rubber-band'
import { mapCorner } from './map-size'
import type { Brush } from './paint'
import { createPointer, type Gesture } from './pointer'
import { createRememberedView } from './remembered-view'
import { createScene, type Box } from './scene'
import { createSettled } from './settled'
import { createStage, type StageElements } from './stage'
import { fitTitles } from './title-letters'
import { listenToPinch } from './touch'
import { listenToWheel } from './wheel'

interface CanvasOptions
  extends
    Pick<Foundation, 'blocks' | 'shapes' | 'selection' | 'state' | 'colors'>,
    Pick<Foundation, 'canEdit' | 'isReadOnly' | 'setHelpText' | 'username'> {
  drafts: Pick<Drafts, 'tellGone' | 'updateActionPositionBulk'>
}

const TITLE = { width: 300, height: 100 }
const DELETE = html`<strong>TIP</strong> Press <kbd>backspace</kbd> to delete this block.`

/** The room of everything that is seen and moved. Other rooms add gestures, overlays and layers to what it returns. */
export function createCanvas(options: CanvasOptions) {
  const { blocks, shapes, selection, state, colors, canEdit, drafts } = options
  const lifetime = createLifetime()
  const camera = createCamera()
  const elements = createElements({
    isKept: selection.isAlone,
    orderOf: (guid) => scene.blocks.get(guid)?.order ?? 0,
  })
  const scene = createScene({
    blocks,
    shapes,
    changed: () => stage.changed(),
    moved: (block) => stage.noteMoved(block),
    isGone: isTakenBack,
    isRaised: selection.has,
  })
  const wires: ((brush: Brush, view: View, seen: Box) => void)[] = []
  const overlays: typeof wires = []
  const thinning: (() => boolean)[] = []
  const layers = shallowReactive<Component[]>([])
  const stage = createStage({
    camera,
    scene,
    elements,
    colors,
    selected: selection.activeActions,
    paintWires: (...seen) => wires.forEach((paint) => paint(...seen)),
    paintOver: (...seen) => overlays.forEach((paint) => paint(...seen)),
    isThin: () => thinning.some((isShowingWires) => isShowingWires()),
  })
  const rubberBand = createRubberBand(scene, options)
  const gestures: Gesture[] = [
    createMoveBlocks({ camera, scene, selection, canEdit, ...drafts }),
    rubberBand.gesture,
    createPan({ ...options, camera }),
  ]
  const pointer = createPointer({
    camera,
    scene,
    nameAt: stage.nameAt,
    gestures: () => gestures,
    moveSoon: stage.moveSoon,
  })

  const view = createRememberedView({
    camera,
    scene,
    size: () => stage.size,
    mapSize: () => (state.embedPreview || state.is_canvas ? { width: 0, height: 0 } : mapCorner(localStorage)),
    storage: localStorage,
    query: () => new URLSearchParams(location.search),
  })

  /** Shows one block in the middle, at full size, and selects it alone. */
  function focusAction(guid: string): void {
    const block = scene.blocks.get(guid)
    if (!block) return
    selection.select([guid])
    const { width, height } = stage.size
    // Of a frame its title is shown: its middle may be empty, and its edges beyond the window.
    const shown = block.record.type === 'group' ? TITLE : block.shape
    const middle = { x: block.x + shown.width / 2, y: block.y + shown.height / 2 }
    camera.show(middle, { x: width / 2, y: height / 2 })
  }

  function noteSelected(): void {
    const [guid, ...more] = selection.activeActions
    if (!guid || more.length || !options.state.blueprint) return
    nameInAddress(guid)
    // In a field the key deletes letters, not blocks.
    if (canEdit() && !isInField()) options.setHelpText(DELETE, { tip: 'backspace_to_delete' })
  }

  function forget(changes: readonly BlockChange[]): void {
    const gone = new Set(changes.flatMap(({ guid, after }) => (after && !isTakenBack(after) ? [] : guid)))
    elements.drop(gone)
    selection.renderActionsInactive(gone)
  }

  lifetime.own(blocks.onChange(forget))
  lifetime.own(scene.dispose)
  lifetime.own(stage.dispose)
  lifetime.own(selection.onChange(stage.redraw))
  lifetime.own(selection.onChange(noteSelected))

  return {
    camera,
    elements,
    scene,
    stage,
    pointer,
    view,
    focusAction,
    preFocusElementCheck,
    canvasSettled: createSettled({ camera, elements, scene, stage }),
    band: rubberBand.band,
    recentSelectionGrid: rubberBand.recentSelectionGrid,
    /** What a press may become. The first gesture that takes a press has it, so rooms put theirs in front. */
    gestures,
    /** Painters of wires that stand out: over the other wires and under the blocks, in every frame. */
    wires,
    /** Painters that draw over wires and blocks in every frame. */
    overlays,
    /** While one of these answers true, all wires are thin: those that an overlay paints in full then stand out. */
    thinning,
    /** Components above the blocks, placed in canvas pixels. */
    layers,

    mount(page: StageElements): void {
      lifetime.own(stage.mount(page))
      lifetime.own(fitTitles(camera))
      listenToPinch(page.main, camera, lifetime)
      pointer.listen(page.main, lifetime)
      listenToWheel(page.main, camera, () => pointer.holdsView, lifetime)
    },
    dispose: lifetime.dispose,
  }
}

export type Canvas = ReturnType<typeof createCanvas>
