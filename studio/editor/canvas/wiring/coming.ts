import { h, shallowReactive } from 'vue'
import type { Brush } from '../paint'
import type { Canvas } from '../canvas'
import type { PinEnd, Position } from '../../model/records'
import type { Refusal } from '../../model/wire-rules'
import ComingBlocks from './ComingBlocks.vue'
import type { DragWire } from './drag-wire'
import { HEAD, roomAt, USUAL, type Ground } from './free-place'

/** Width of the drawn place, in canvas pixels. */
const WIDTH = 208

interface ComingBlock {
  readonly end: PinEnd | null
  readonly corner: Position
}

export interface ComingOptions {
  canvas: Pick<Canvas, 'layers' | 'overlays'>
  redraw(): void
  paintLoose: DragWire['paintLoose']
}

/** Blocks that the cluster is still making. Each is shown where it will stand, with its wire, and reserves its pin. */
export function createComing({ canvas, redraw, paintLoose }: ComingOptions) {
  const blocks = shallowReactive(new Set<ComingBlock>())
  canvas.layers.push(() => h(ComingBlocks, { places: [...blocks].map(({ corner }) => corner) }))
  canvas.overlays.push((brush: Brush) => {
    for (const { end, corner } of blocks) {
      const [top, left] = corner
      if (end) paintLoose(brush, end, { x: left + (end.method === 'in' ? WIDTH : 0), y: top + HEAD.y })
    }
  })

  /** The places that are reserved in a box. */
  const blocksIn: Ground['blocksIn'] = ({ left, top, right, bottom }) =>
    [...blocks].flatMap(({ corner }) => {
      const room = roomAt(corner)
      const isOutside = room.left >= right || room.right <= left || room.top >= bottom || room.bottom <= top
      return isOutside ? [] : { x: room.left, y: room.top, shape: USUAL, record: { type: '' } }
    })

  return {
    blocksIn,
    isAny: (): boolean => blocks.size > 0,

    /** Adds a block. Answers a function that takes it away again. */
    add(end: PinEnd | null, corner: Position): () => void {
      const one = { end, corner }
      blocks.add(one)
      redraw()
      return () => {
        blocks.delete(one)
        redraw()
      }
    },

    /** Why a pin takes no other wire, if it is reserved for a block that is coming. */
    refusal({ action, method, pin }: PinEnd): Refusal | null {
      const takesOne = method === 'in' ? 'filled' : pin.type === 'flow' ? 'flow' : null
      const isPromised = ({ end }: ComingBlock) =>
        end?.action._meta.guid === action._meta.guid && end.method === method && end.pin.id === pin.id
      return takesOne && [...blocks].some(isPromised) ? takesOne : null
    },
  }
}

export type Coming = ReturnType<typeof createComing>
