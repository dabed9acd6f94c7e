import { isObject } from '#libs/values'
import type { PinEntry } from '../model/records'
import { readViewPosition, type Camera, type ViewPosition } from './camera'
import type { DrawnBlock, Scene } from './scene'
import { NEAR } from './stage'

export interface RememberedViewOptions {
  camera: Camera
  scene: Pick<Scene, 'blocks' | 'bounds'>
  size(): { width: number; height: number }
  storage: Pick<Storage, 'getItem' | 'setItem'>
  /** The query of the page's address; it may name a view as "position.<field>". */
  query(): URLSearchParams
}

/** Around all blocks, in window pixels; the footer floats over the canvas. */
const MARGIN = 40
const FOOTER = 80

/** Further out, names are cut or missing: all blocks at once tell nothing. */
const READABLE = 0.15
/** The first block's corner, in window pixels: the names of its frames are seen above it. */
const BEGINNING = { x: 120, y: 160 }

/** Where reading begins: the block at the top left, of those that start a flow if there are any. */
function firstOf(blocks: readonly DrawnBlock[]): DrawnBlock | undefined {
  const isWired = ({ type, action_guid }: PinEntry) => type === 'flow' && action_guid
  const starts = blocks.filter(({ record }) => record.out_pins.some(isWired) && !record.in_pins.some(isWired))
  return (starts.length ? starts : blocks).toSorted((one, other) => one.x + one.y - other.x - other.y)[0]
}

/** Each blueprint opens where it was left. */
export function createRememberedView({ camera, scene, size, storage, query }: RememberedViewOptions) {
  const keyOf = (guid: string) => `blueprint-position:${guid}`

  function stored(guid: string): Partial<ViewPosition> {
    try {
      const position: unknown = JSON.parse(storage.getItem(keyOf(guid)) ?? '{}')
      return isObject(position) ? readViewPosition(position) : {}
    } catch {
      return {}
    }
  }

  /** All blocks, as large as they fit between header and footer. */
  function goToCenter(): void {
    const box = scene.bounds()
    if (!box) return camera.reset()
    const { left, top, right, bottom } = box
    const { width, height } = size()
    const zoom = Math.min((width - 2 * MARGIN) / (right - left), (height - MARGIN - FOOTER) / (bottom - top))
    const middle = { x: (left + right) / 2, y: (top + bottom) / 2 }
    camera.show(middle, { x: width / 2, y: (height + MARGIN - FOOTER) / 2 }, zoom)
  }

  /** All blocks where they can be read, or else the beginning, with its pins. */
  function showFirst(): void {
    goToCenter()
    const first = camera.view.zoom < READABLE && firstOf([...scene.blocks.values()])
    if (first) camera.show(first, BEGINNING, NEAR)
  }

  return {
    goToCenter,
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
