import { isAgentAuthor } from '#libs/agent-drafts'
import { isObject } from '#libs/values'
import { CENTER_POINT, type PinEntry } from '../model/records'
import type { Point } from '../model/wire-path'
import { readViewPosition, type Camera, type View, type ViewPosition } from './camera'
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

/** Around all blocks, in window pixels; the footer floats over the canvas, and above it the bar of an agent's draft. */
const MARGIN = 40
const FOOTER = 80
const WITH_DRAFT = 116

/** Further out, names are cut or missing: all blocks at once tell nothing. */
const READABLE = 0.15
/** A large blueprint's first flow is shown whole down to here: its names are whole too, and pins can wait. */
const WHOLE = 0.25
/** Left of a flow and above it, in canvas pixels: the names of its frames are seen there. */
const FRAMES = { x: 80, y: 200 }

/** So far, and so much further out, the first view may give way to what the map would cover, in window pixels. */
const GIVE = { most: 240, step: 40, zooms: [1, 0.9, 0.8] }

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

  function footer(): number {
    const isDrafted = [...scene.blocks.values()].some(({ record }) => isAgentAuthor(record.modified_user))
    return isDrafted ? WITH_DRAFT : FOOTER
  }

  /** As large as a box fits between header and footer, in a window of this size. */
  function showIn({ left, top, right, bottom }: Box, { width, height }: Size): void {
    const below = footer()
    const zoom = Math.min((width - 2 * MARGIN) / (right - left), (height - MARGIN - below) / (bottom - top))
    const middle = { x: (left + right) / 2, y: (top + bottom) / 2 }
    camera.show(middle, { x: width / 2, y: (height + MARGIN - below) / 2 }, zoom)
  }

  /** So many blocks the map covers, seen like this. */
  function coveredIn({ x, y, zoom }: View): number {
    const { width, height } = size()
    const map = mapSize()
    if (!map.width) return 0
    const [right, bottom] = [(width - x) / zoom, (height - y) / zoom]
    const under = scene.blocksIn({ left: right - map.width / zoom, top: bottom - map.height / zoom, right, bottom })
    return under.filter(({ record }) => record.type !== 'group').length
  }

  /** Looks nearby for the view in which the map covers the fewest blocks. This box stays where it can be seen. */
  function clearMap({ left, top, right, bottom }: Box): void {
    const { width, height } = size()
    const lowest = height - footer()
    const { view } = camera
    const place = { x: view.x + left * view.zoom, y: view.y + top * view.zoom }
    let [best, fewest] = [{ place, zoom: view.zoom }, coveredIn(view)]
    const { most, step, zooms } = GIVE
    const ways = Array.from({ length: (2 * most) / step + 1 }, (_, index) => index * step - most)
    const nearest = ways.toSorted((one, other) => Math.abs(one) - Math.abs(other))
    for (const zoom of zooms.map((part) => part * view.zoom).filter((zoom) => zoom >= WHOLE))
      for (const x of nearest.map((dx) => place.x + dx))
        for (const y of nearest.map((dy) => place.y + dy)) {
          if (!fewest) break
          const end = { x: x + (right - left) * zoom, y: y + (bottom - top) * zoom }
          if (x < MARGIN || y < MARGIN || end.x > width - MARGIN || end.y > lowest) continue
          const covered = coveredIn({ x: x - left * zoom, y: y - top * zoom, zoom })
          if (covered < fewest) [best, fewest] = [{ place: { x, y }, zoom }, covered]
        }
    camera.show({ x: left, y: top }, best.place, best.zoom)
  }

  /** Beside the map or above it, wherever a box is larger. */
  function showOffMap(box: Box): void {
    const [window, map] = [size(), mapSize()]
    const beside = { ...window, width: window.width - map.width }
    const above = { ...window, height: window.height - map.height + footer() }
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
    if (camera.view.zoom >= READABLE && coveredIn(camera.view)) showOffMap(box)
    return true
  }

  /** All blocks where they can be read, or else the first flow. */
  function showFirst(): void {
    const { width, height } = size()
    // There the first block will come, maybe a colleague's.
    if (!showAll()) return camera.show({ x: CENTER_POINT, y: CENTER_POINT }, { x: width / 2, y: height / 2 })
    const first = camera.view.zoom < READABLE && firstOf([...scene.blocks.values()])
    if (!first) return
    const flow = flowOf(first, scene.frames, { width: width / WHOLE, height: height / WHOLE })
    const framed = ({ left, top, ...end }: Box) => ({ left: left - FRAMES.x, top: top - FRAMES.y, ...end })
    const box = unionRect(flow.map(boxOf))!
    const whole = framed(box)
    showOffMap(whole)
    const { zoom } = camera.view
    if (zoom >= WHOLE && zoom <= NEAR) return clearMap(whole)
    // Larger than it need be, or so small that its names are cut.
    const start = zoom > NEAR ? { x: box.left, y: box.top } : first
    camera.show({ x: start.x - FRAMES.x, y: start.y - FRAMES.y }, { x: MARGIN, y: MARGIN }, NEAR)
    clearMap(framed(boxOf(first)))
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
