import { shallowRef } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Band } from '../../canvas/gestures/rubber-band'
import { boxOf, unionRect, type Box } from '../../canvas/scene'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { pinPlace } from '../../model/block-shape'
import type { ActionRecord, Position } from '../../model/records'
import { alignHorizontally, alignVertically, type Positions, type WireDrop } from './align'
import { createSpacing, type SpacingOptions } from './spacing'

export type Alignment = 'horizontal' | 'vertical'

export interface ArrangingOptions extends Pick<Foundation, 'blocks' | 'selection' | 'state' | 'canEdit' | 'mayEdit'> {
  canvas: SpacingOptions['canvas'] & Pick<Canvas, 'recentSelectionGrid'>
  drafts: Pick<Drafts, 'storeAction' | 'updateActionPositionBulk'>
}

/** More blocks are aligned only after a question. */
const MANY = 10
/** A frame's title has its place above what the frame was drawn around. */
const TITLE = 50
/** Between blocks and the frame around them. */
const MARGIN = 32

const holds = ({ x, y, width, height }: Band, { left, top, right, bottom }: Box): boolean =>
  x <= left && y <= top && x + width >= right && y + height >= bottom

/** The hand tools for a selection: a frame around it, columns and rows, and moves along one axis. */
export function createArranging(options: ArrangingOptions) {
  const { blocks, selection, state, canEdit, mayEdit, canvas, drafts } = options
  const { scene } = canvas
  const pendingAlignment = shallowRef<{ readonly type: Alignment; readonly count: number } | null>(null)
  /** The frame whose name is being asked for. */
  const groupTitleModal = shallowRef<string | null>(null)
  let isGrouping = false

  /** Blocks that end where they began make no step to undo. */
  function place(positions: Positions): void {
    const snap = (value: number) => Math.round(value / state.grid_size) * state.grid_size
    const isElsewhere = ([guid, [top, left]]: [string, Position]) => {
      const at = blocks.records.get(guid)?.position
      return at && (snap(top) !== at[0] || snap(left) !== at[1])
    }
    scene.move(positions.keys(), 0, 0)
    const moved = [...positions].filter(isElsewhere)
    if (moved.length) drafts.updateActionPositionBulk(new Map(moved))
  }

  const dropOf: WireDrop = ({ action_guid, out_id, in_id }, target) => {
    const [from, to] = [scene.blocks.get(action_guid), scene.blocks.get(target._meta.guid)]
    if (!from || !to) return 0
    return from.y + pinPlace(from.shape, 'out', out_id).y - to.y - pinPlace(to.shape, 'in', in_id).y
  }

  const ALIGN: Readonly<Record<Alignment, (blocks: readonly ActionRecord[]) => Positions>> = {
    vertical: alignVertically,
    horizontal: (chosen) => alignHorizontally(chosen, dropOf),
  }

  function align(type: Alignment): void {
    const chosen = [...selection.activeActions].flatMap((guid) => blocks.records.get(guid) ?? [])
    const standing = chosen.filter((block) => !block.is_removed)
    // A rubber band also catches the frame that blocks stand in: they are not to line up with that.
    const inside = standing.filter((block) => block.type !== 'group')
    place(ALIGN[type](inside.length ? inside : standing))
  }

  function askToAlign(type: Alignment): void {
    const count = selection.activeActions.size
    if (!mayEdit()) return
    if (count > MANY) pendingAlignment.value = { type, count }
    else align(type)
  }

  /** As the last rubber band was drawn if it holds all selected blocks, else around these. */
  function placeForFrame(): Band | null {
    const box = unionRect([...selection.activeActions].flatMap((guid) => scene.blocks.get(guid) ?? []).map(boxOf))
    const band = canvas.recentSelectionGrid.value
    if (!box) return null
    if (band && holds(band, box)) return band
    const [x, y] = [box.left - MARGIN, box.top - MARGIN]
    return { x, y, width: box.right + MARGIN - x, height: box.bottom + MARGIN - y }
  }

  const spacing = createSpacing({ selection, canEdit, canvas, place })

  return {
    /** What waits for the operator's word. */
    pendingAlignment,
    handleAlignmentConfirm: align,
    closeAlignmentModal: (): void => void (pendingAlignment.value = null),
    verticalAlignItems: () => askToAlign('vertical'),
    horizontalAlignItems: () => askToAlign('horizontal'),
    spaceItems: spacing.start,

    /** A frame around the selection. */
    async groupItems(): Promise<void> {
      const band = placeForFrame()
      if (!band || isGrouping || !mayEdit()) return
      isGrouping = true
      const size = { width: Math.round(band.width), height: Math.round(band.height) + TITLE }
      const position = [Math.round(band.y) - TITLE, Math.round(band.x)] as const
      const made = drafts.storeAction({ type: 'group', name: 'New Group', position, ...size })
      // A refusal has been told.
      const frame = await made.catch(() => undefined)
      isGrouping = false
      if (!frame) return
      selection.select([frame._meta.guid])
      groupTitleModal.value = frame._meta.guid
    },
    groupTitleModal,
    showGroupTitleModal: (guid: string): void => void (groupTitleModal.value = guid),
    dispose: spacing.dispose,
  }
}

export type Arranging = ReturnType<typeof createArranging>
