import type { Gesture } from '../../canvas/pointer'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { CENTER_POINT, type ActionRecord } from '../../model/records'
import { FRAME_EDGES, resizeBox, type FrameBox } from './frame-edges'

type ResizeOptions = Pick<Foundation, 'blocks' | 'canEdit'> & { drafts: Pick<Drafts, 'updateActionWithData'> }

function draw({ style }: HTMLElement, { top, left, width, height }: FrameBox): void {
  Object.assign(style, { top: `${top}px`, left: `${left}px`, width: `${width}px`, height: `${height}px` })
}

/** Resizes a frame by one of its handles. Its element follows the pointer, its record follows at the release. */
export const createResizeFrame =
  ({ blocks, canEdit, drafts }: ResizeOptions): Gesture =>
  ({ event, target, point: from }) => {
    const handle = target.closest('.group-resize')
    const frame = handle?.closest<HTMLElement>('.group')
    const edge = FRAME_EDGES.find((kind) => handle?.classList.contains(`group-resize-${kind}`))
    const block = blocks.records.get(frame?.getAttribute('bp-action-guid') ?? '')
    if (event.button !== 0 || !frame || !edge || !block?.position || !canEdit()) return null

    const start = boxOf(block)
    let [dx, dy] = [0, 0]
    return {
      move({ point }) {
        ;[dx, dy] = [point.x - from.x, point.y - from.y]
        draw(frame, resizeBox(start, edge, dx, dy))
      },
      release({ event: { type } }) {
        // The frame is resized from its present place, since somebody may have moved it meanwhile.
        const latest = blocks.records.get(block._meta.guid)
        const before = latest ? boxOf(latest) : start
        const { top, left, width, height } = resizeBox(before, edge, dx, dy)
        const isSame = width === before.width && height === before.height
        const resized = latest && { ...latest, position: [top, left] as const, width, height }
        const isDone =
          type !== 'pointercancel' &&
          !isSame &&
          resized &&
          drafts.updateActionWithData(resized, { description: 'Resized frame' })
        if (!isDone) draw(frame, before)
      },
    }
  }

function boxOf({ position: [top, left] = [CENTER_POINT, CENTER_POINT], width, height }: ActionRecord): FrameBox {
  return { top, left, width: width || 50, height: height || 50 }
}
