import type { Gesture } from '../../canvas/pointer'
import type { Drafts } from '../../drafts/drafts'
import type { Foundation } from '../../foundation'
import { FRAME_EDGES, resizeBox, type FrameBox } from './frame-edges'

type ResizeOptions = Pick<Foundation, 'blocks' | 'canEdit'> & { drafts: Pick<Drafts, 'updateActionWithData'> }

function draw({ style }: HTMLElement, { top, left, width, height }: FrameBox): void {
  Object.assign(style, { top: `${top}px`, left: `${left}px`, width: `${width}px`, height: `${height}px` })
}

/** A press on one of a frame's handles: its element follows the pointer, its record follows at the release. */
export const createResizeFrame =
  ({ blocks, canEdit, drafts }: ResizeOptions): Gesture =>
  ({ event, target, point: from }) => {
    const handle = target.closest('.group-resize')
    const frame = handle?.closest<HTMLElement>('.group')
    const edge = FRAME_EDGES.find((kind) => handle?.classList.contains(`group-resize-${kind}`))
    const block = blocks.records.get(frame?.getAttribute('bp-action-guid') ?? '')
    if (event.button !== 0 || !frame || !edge || !block?.position || !canEdit()) return null

    const [top, left] = block.position
    const start = { top, left, width: block.width || 50, height: block.height || 50 }
    let box: FrameBox = start
    return {
      move({ point }) {
        box = resizeBox(start, edge, point.x - from.x, point.y - from.y)
        draw(frame, box)
      },
      release() {
        const { width, height } = box
        const isSame = Object.entries(start).every(([side, value]) => box[side as keyof FrameBox] === value)
        // Somebody may have changed the frame meanwhile.
        const latest = blocks.records.get(block._meta.guid)
        const resized = latest && { ...latest, position: [box.top, box.left] as const, width, height }
        const isDone = !isSame && resized && drafts.updateActionWithData(resized, { description: 'Resized frame' })
        if (!isDone) draw(frame, start)
      },
    }
  }
