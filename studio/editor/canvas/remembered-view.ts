import { isAgentAuthor } from '#libs/agent-drafts'
import { isObject } from '#libs/values'
import { CENTER_POINT, type PinEntry } from '../model/records'
import type { Point } from '../model/wire-path'
import { readViewPosition, type Camera, type View, type ViewPosition } from './camera'
import { EDGE, isNote } from './paint-blocks'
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
  /** The room that the map takes in the lower right corner, in window pixels. */
  mapSize(): Size
  storage: Pick<Storage, 'getItem' | 'setItem'>
  /** The query of the page's address; it may name a view as "position.<field>". */
  query(): URLSearchParams
}

/** Space around all blocks, in window pixels. The footer and the bar of an agent's draft float over the canvas. */
const MARGIN = 40
const FOOTER = 80
const WITH_DRAFT = 116

/** Below this zoom names of blocks are cut or missing, so a view of all blocks tells nothing. */
const READABLE = 0.15
/** Where there are several frames, their names and those of the starts of flows still tell enough down to this zoom. */
const FRAMED = 0.06
/** The first flow of a large blueprint is shown whole down to this zoom: its names are whole, and pins can wait. */
const WHOLE = 0.25
/** Space left of a flow and above it, in canvas pixels, in which the names of its frames are seen. */
const FRAMES = { x: 80, y: 200 }
/** Notes this near above a flow are shown with it, since they say what it does. */
const NOTES = 400

/** How the first view may give way to the map: by so many window pixels, in such steps, at these parts of its zoom. */
const GIVE = { most: 240, step: 40, zooms: [1, 0.9, 0.8] }

/** The block where reading begins: the one at the top left, of those that start a flow if there are any. */
function firstOf(blocks: readonly DrawnBlock[]): DrawnBlock | undefined {
  const isWired = ({ type, action_guid }: PinEntry) => type === 'flow' && action_guid
  const starts = blocks.filter(({ record }) => record.out_pins.some(isWired) && !record.in_pins.some(isWired))
  return (starts.length ? starts : blocks).toSorted((one, other) => one.x + one.y - other.x - other.y)[0]
}

const holds = ({ x, y, shape }: DrawnBlock, block: Point): boolean =>
  block.x >= x && block.y >= y && block.x < x + shape.width && block.y < y + shape.height

/** A block and all that is wired to it in its frame, or the block alone if the flow reaches further than `most`. */
function flowOf(first: DrawnBlock, frames: Iterable<DrawnBlock>, most: Size): DrawnBlock[] {
  const around = [...frames].filter((frame) => frame !== first && holds(frame, first))
  const frame = around.toSorted((one, other) => one.shape.width - other.shape.width)[0]
  const flow = new Set([first])
  // The loop also visits blocks that are added on the way.
  for (const { x, y, lines } of flow) {
    if (Math.abs(x - first.x) > most.width || Math.abs(y - first.y) > most.height) return [first]
    for (const { from, to } of lines) for (const next of [from, to]) if (!frame || holds(frame, next)) flow.add(next)
  }
  return [...flow]
}

/** Opens each blueprint where it was left. */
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

  /** Shows a box between header and footer, as large as it fits into a window of this size. */
  function showIn({ left, top, right, bottom }: Box, { width, height }: Size): void {
    const below = footer()
    const zoom = Math.min((width - 2 * MARGIN) / (right - left), (height - MARGIN - below) / (bottom - top))
    const middle = { x: (left + right) / 2, y: (top + bottom) / 2 }
    camera.show(middle, { x: width / 2, y: (height + MARGIN - below) / 2 }, zoom)
  }

  /** How many blocks lie under the map in this view. */
  function coveredIn({ x, y, zoom }: View): number {
    const { width, height } = size()
    const map = mapSize()
    if (!map.width) return 0
    const [right, bottom] = [(width - x) / zoom, (height - y) / zoom]
    const under = scene.blocksIn({ left: right - map.width / zoom, top: bottom - map.height / zoom, right, bottom })
    return under.filter(({ record }) => record.type !== 'group').length
  }

  /** Looks nearby for the view in which the map covers the fewest blocks. The given box stays in sight. */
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

  /** Shows a box beside the map or above it, wherever it is larger. */
  function showOffMap(box: Box): void {
    const [window, map] = [size(), mapSize()]
    const beside = { ...window, width: window.width - map.width }
    const above = { ...window, height: window.height - map.height + footer() }
    showIn(box, above)
    const { zoom } = camera.view
    showIn(box, beside)
    if (camera.view.zoom < zoom) showIn(box, above)
  }

  /** Whether a view of all blocks tells what the blueprint does. */
  const isReadable = (): boolean => camera.view.zoom >= (scene.frames.size > 1 ? FRAMED : READABLE)

  /** Shows all blocks, none of them under the map. Answers false if there are no blocks. */
  function showAll(): boolean {
    const box = scene.bounds()
    if (!box) return false
    showIn(box, size())
    if (isReadable() && coveredIn(camera.view)) showOffMap(box)
    return true
  }

  /** A flow with the names of its frames and the notes above it. */
  function framed({ left, top, right, bottom }: Box): Box {
    const above = scene.blocksIn({ left, top: top - NOTES, right, bottom: top }).filter(isNote)
    const highest = Math.min(top - FRAMES.y, ...above.map(({ y }) => y - EDGE))
    return { left: left - FRAMES.x, top: highest, right, bottom }
  }

  /** Shows all blocks if they can be read then, or else the first flow. */
  function showFirst(): void {
    const { width, height } = size()
    // The first block will be made in the middle, maybe by a colleague.
    if (!showAll()) return camera.show({ x: CENTER_POINT, y: CENTER_POINT }, { x: width / 2, y: height / 2 })
    const first = !isReadable() && firstOf([...scene.blocks.values()])
    if (!first) return
    const flow = flowOf(first, scene.frames, { width: width / WHOLE, height: height / WHOLE })
    const box = unionRect(flow.map(boxOf))!
    const whole = framed(box)
    showOffMap(whole)
    const { zoom } = camera.view
    if (zoom >= WHOLE && zoom <= NEAR) return clearMap(whole)
    // The whole flow would be too large, or so small that its names are cut: its beginning is shown instead.
    const { left, top } = zoom > NEAR ? whole : framed(boxOf(first))
    camera.show({ x: left, y: top }, { x: MARGIN, y: MARGIN }, NEAR)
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
      // An address with a zoom alone says how near, not where.
      if (zoomScale) camera.zoomTo(zoomScale, { x: size().width / 2, y: size().height / 2 })
    },
  }
}
