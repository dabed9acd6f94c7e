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

/** The operator is asked before more blocks than this are aligned. */
const MANY = 10
/** Height of a frame's title. It stands above the area around which the frame was drawn. */
const TITLE = 50
/** Space between blocks and the frame around them. */
const MARGIN = 32

const holds = ({ x, y, width, height }: Band, { left, top, right, bottom }: Box): boolean =>
  x <= left && y <= top && x + width >= right && y + height >= bottom

/** Tools for the selected blocks: a frame around them, columns and rows, and moves along one axis. */
export function createArranging(options: ArrangingOptions) {
  const { blocks, selection, state, canEdit, mayEdit, canvas, drafts } = options
  const { scene } = canvas
  const pendingAlignment = shallowRef<{ readonly type: Alignment; readonly count: number } | null>(null)
  /** The guid of the frame whose name is being asked for. */
  const groupTitleModal = shallowRef<string | null>(null)
  let isGrouping = false

  /** Moves blocks to places on the grid. Those that end where they began make no step to undo. */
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
    // Frames are left out if there are other blocks: a rubber band also catches the frame around them.
    const inside = standing.filter((block) => block.type !== 'group')
    place(ALIGN[type](inside.length ? inside : standing))
  }

  function askToAlign(type: Alignment): void {
    const count = selection.activeActions.size
    if (!mayEdit()) return
    if (count > MANY) pendingAlignment.value = { type, count }
    else align(type)
  }

  /** The place for a new frame: the last rubber band if it holds all selected blocks, or else the area around them. */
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
    /** The alignment that the operator is asked about. */
    pendingAlignment,
    handleAlignmentConfirm: align,
    closeAlignmentModal: (): void => void (pendingAlignment.value = null),
    verticalAlignItems: () => askToAlign('vertical'),
    horizontalAlignItems: () => askToAlign('horizontal'),
    spaceItems: spacing.start,

    /** Puts a frame around the selected blocks. */
    async groupItems(): Promise<void> {
      const band = placeForFrame()
      if (!band || isGrouping || !mayEdit()) return
      isGrouping = true
      const size = { width: Math.round(band.width), height: Math.round(band.height) + TITLE }
      const position = [Math.round(band.y) - TITLE, Math.round(band.x)] as const
      const made = drafts.storeAction({ type: 'group', name: 'New Group', position, ...size })
      // The operator has been told of a refusal.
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
