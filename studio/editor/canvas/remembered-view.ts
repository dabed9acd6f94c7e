import { isObject } from '#libs/values'
import { CENTER_POINT, type PinEntry } from '../model/records'
import type { Point } from '../model/wire-path'
import { readViewPosition, type Camera, type ViewPosition } from './camera'
import { boxOf, unionRect, type Box, type DrawnBlock, type Scene } from './scene'
import { NEAR } from './stage'

interface Size {
  readonly width: number
  readonly height: number
}

export interface RememberedViewOptions {
  camera: Camera
  scene: Pick<Scene, 'blocks' | 'blocksIn' | 'bounds' | 'frames'>
  size(): Size
  /** What the map takes of the lower right corner, in window pixels. */
  mapSize(): Size
  storage: Pick<Storage, 'getItem' | 'setItem'>
  /** The query of the page's address; it may name a view as "position.<field>". */
  query(): URLSearchParams
}

/** Around all blocks, in window pixels; the footer floats over the canvas. */
const MARGIN = 40
const FOOTER = 80

/** Further out, names are cut or missing: all blocks at once tell nothing. */
const READABLE = 0.15
/** Of a large blueprint's first flow the pins are seen too. */
const DETAILS = 0.25
/** Left of a flow and above it, in canvas pixels: the names of its frames are seen there. */
const FRAMES = { x: 80, y: 200 }

/** Where reading begins: the block at the top left, of those that start a flow if there are any. */
function firstOf(blocks: readonly DrawnBlock[]): DrawnBlock | undefined {
  const isWired = ({ type, action_guid }: PinEntry) => type === 'flow' && action_guid
  const starts = blocks.filter(({ record }) => record.out_pins.some(isWired) && !record.in_pins.some(isWired))
  return (starts.length ? starts : blocks).toSorted((one, other) => one.x + one.y - other.x - other.y)[0]
}

const holds = ({ x, y, shape }: DrawnBlock, block: Point): boolean =>
  block.x >= x && block.y >= y && block.x < x + shape.width && block.y < y + shape.height

/** A block and all that is wired to it in its frame, or the block alone where that reaches further than this. */
function flowOf(first: DrawnBlock, frames: Iterable<DrawnBlock>, most: Size): DrawnBlock[] {
  const around = [...frames].filter((frame) => frame !== first && holds(frame, first))
  const frame = around.toSorted((one, other) => one.shape.width - other.shape.width)[0]
  const flow = new Set([first])
  // What is added on the way has its turn too.
  for (const { x, y, lines } of flow) {
    if (Math.abs(x - first.x) > most.width || Math.abs(y - first.y) > most.height) return [first]
    for (const { from, to } of lines) for (const next of [from, to]) if (!frame || holds(frame, next)) flow.add(next)
  }
  return [...flow]
}

/** Each blueprint opens where it was left. */
export function createRememberedView({ camera, scene, size, mapSize, storage, query }: RememberedViewOptions) {
  const keyOf = (guid: string) => `blueprint-position:${guid}`

  function stored(guid: string): Partial<ViewPosition> {
    try {
      const position: unknown = JSON.parse(storage.getItem(keyOf(guid)) ?? '{}')
      return isObject(position) ? readViewPosition(position) : {}
    } catch {
      return {}
    }
  }

  /** As large as a box fits between header and footer, in a window of this size. */
  function showIn({ left, top, right, bottom }: Box, { width, height }: Size): void {
    const zoom = Math.min((width - 2 * MARGIN) / (right - left), (height - MARGIN - FOOTER) / (bottom - top))
    const middle = { x: (left + right) / 2, y: (top + bottom) / 2 }
    camera.show(middle, { x: width / 2, y: (height + MARGIN - FOOTER) / 2 }, zoom)
  }

  function isAnyUnderMap(): boolean {
    const [window, map] = [size(), mapSize()]
    const corner = camera.toCanvas({ x: window.width - map.width, y: window.height - map.height })
    const end = camera.toCanvas({ x: window.width, y: window.height })
    const under = scene.blocksIn({ left: corner.x, top: corner.y, right: end.x, bottom: end.y })
    return under.some(({ record }) => record.type !== 'group')
  }

  /** Beside the map or above it, wherever a box is larger. */
  function showOffMap(box: Box): void {
    const [window, map] = [size(), mapSize()]
    const beside = { ...window, width: window.width - map.width }
    const above = { ...window, height: window.height - map.height + FOOTER }
    showIn(box, above)
    const { zoom } = camera.view
    showIn(box, beside)
    if (camera.view.zoom < zoom) showIn(box, above)
  }

  /** All blocks, none of them under the map. Answers false where there are none. */
  function showAll(): boolean {
    const box = scene.bounds()
    if (!box) return false
    showIn(box, size())
    if (camera.view.zoom >= READABLE && isAnyUnderMap()) showOffMap(box)
    return true
  }

  /** All blocks where they can be read, or else the first flow. */
  function showFirst(): void {
    const { width, height } = size()
    // There the first block will come, maybe a colleague's.
    if (!showAll()) return camera.show({ x: CENTER_POINT, y: CENTER_POINT }, { x: width / 2, y: height / 2 })
    const first = camera.view.zoom < READABLE && firstOf([...scene.blocks.values()])
    if (!first) return
    const flow = flowOf(first, scene.frames, { width: width / DETAILS, height: height / DETAILS })
    const { left, top, ...end } = unionRect(flow.map(boxOf))!
    showOffMap({ left: left - FRAMES.x, top: top - FRAMES.y, ...end })
    const { zoom } = camera.view
    if (zoom >= DETAILS && zoom <= NEAR) return
    // Larger than its pins need, or so small that they can't be seen.
    const start = zoom > NEAR ? { x: left, y: top } : first
    camera.show({ x: start.x - FRAMES.x, y: start.y - FRAMES.y }, { x: MARGIN, y: MARGIN }, NEAR)
  }

  return {
    goToCenter: (): void => void (showAll() || camera.reset()),
    storePosition(guid: string): void {
      try {
        storage.setItem(keyOf(guid), JSON.stringify(camera.getPosition()))
      } catch {
        // A full storage is no reason to keep the page from ending.
      }
    },

    restore(guid: string): void {
      const linked = [...query()].flatMap(([name, value]) =>
        name.startsWith('position.') ? [[name.slice('position.'.length), value]] : [],
      )
      const position = { ...stored(guid), ...readViewPosition(Object.fromEntries(linked)) }
      const { zoomScale, ...place } = position
      if (Object.keys(place).length) return camera.applyPosition(position)
      showFirst()
      // A zoom alone says how near, not where.
      if (zoomScale) camera.zoomTo(zoomScale, { x: size().width / 2, y: size().height / 2 })
    },
  }
}
