// From the blocks of a blueprint to what a layout needs of them: boxes, and wires with the heights of their pins.

import type { BlockFields, BlockType } from '../blueprints/records'
import { pinsOf, type Side } from '../seed/blueprints/pins'
import type { Item, Wire } from './tree'

/** What a page measured of one block; pins by "in:<id>" and "out:<id>". */
export interface Measure {
  w?: number
  h?: number
  pins?: Record<string, number>
}

export interface Drawn {
  guid: string
  block: BlockFields
  type: BlockType | undefined
  measure?: Measure
}

const ROW = 33
const FRAME = 50
const CANVAS = 100_000

/** The first value that can be a size on the canvas: anybody can store anything. */
const size = (...said: unknown[]): number => said.map(Number).find((value) => value > 0 && value <= CANVAS)!

export function itemOf({ guid, block, type, measure }: Drawn): Item & { title: string } {
  const [top = 0, left = 0] = block.position ?? []
  const isFrame = block.type === 'group'
  const kind = isFrame ? 'frame' : block.type?.startsWith('comment_') ? 'note' : 'block'
  const title = String(block.label || block.name || type?.text || block.type)
  const [width, height] = isFrame
    ? [size(block.width, FRAME), size(block.height, FRAME)]
    : [size(measure?.w, block.placeholder_width, 288), size(measure?.h, block.placeholder_height, 160)]
  return { guid, kind, title, top, left, width, height }
}

export function wiresOf(blocks: readonly Drawn[]): Wire[] {
  const byGuid = new Map(blocks.map((one) => [one.guid, one]))
  const heights = new Map<string, Map<string, number>>()
  const heightOf = (one: Drawn, side: Side, id = '') => {
    const key = `${one.guid} ${side}`
    if (!heights.has(key)) heights.set(key, pinHeights(one, side))
    return heights.get(key)!.get(id) ?? itemOf(one).height / 2
  }
  return blocks.flatMap((from) =>
    (from.block.out_pins ?? []).flatMap(({ action_guid = '', type, out_id, in_id }) => {
      const to = byGuid.get(action_guid)
      if (!to) return []
      const heights = { fromY: heightOf(from, 'out', out_id), toY: heightOf(to, 'in', in_id) }
      return [{ from: from.guid, to: to.guid, ...heights, flow: type === 'flow' }]
    }),
  )
}

/** The heights of a block's pins, which stand below everything else that it shows. */
function pinHeights(one: Drawn, side: Side): Map<string, number> {
  const [ins, outs] = (['in', 'out'] as const).map((at) => (one.type ? pinsOf(one.type, one.block, at) : []))
  const first = itemOf(one).height - ROW * Math.max(ins!.length, outs!.length, 1)
  const places = (side === 'in' ? ins! : outs!).map(({ id }, i): [string, number] => [id, first + ROW * i])
  const measured = Object.entries(one.measure?.pins ?? {})
    .filter(([key]) => key.startsWith(`${side}:`))
    .map(([key, y]): [string, number] => [key.slice(side.length + 1), y])
  return new Map([...places, ...measured])
}

/** Pins that a page drew and the cluster knows nothing of, by block. */
export const unknownPins = ({ guid, block, type, measure }: Drawn) =>
  Object.keys(measure?.pins ?? {}).flatMap((key) => {
    const [side = '', id = ''] = key.split(/:(.*)/s)
    const isKnown = type && pinsOf(type, block, side as Side).some((pin) => pin.id === id)
    return isKnown ? [] : [{ guid, type: block.type, pin: key }]
  })
