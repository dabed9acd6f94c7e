import { whenIdle } from '#core/window/idle'
import type { TypeColors } from '#core/blueprints/block-colors'
import { paintLines, type Brush } from './paint'
import { paintBlocks } from './paint-blocks'
import type { Box, Scene } from './scene'

/** Below this zoom only the prepared picture is drawn. It is painted at this zoom. */
export const FAR = 0.1
/** Side of a tile, in pixels of the picture. A tile is painted in one go, so it must not be large. */
const TILE = 512
const QUIET_MS = 200
/** Milliseconds that an idle moment must have left for a tile to be painted. */
const NEEDED = 12

interface Tile extends Box {
  readonly image: ImageBitmap
  /** What the tile shows, to tell whether it has to be painted again. */
  readonly content: readonly unknown[]
}

const isSame = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one.length === other.length && one.every((item, index) => item === other[index])

/** The whole blueprint as one picture, painted tile by tile while the page is idle. */
export function createOverview(scene: Pick<Scene, 'blocks' | 'blocksIn' | 'linesIn'>, colors: () => TypeColors) {
  let tiles = new Map<string, Tile>()
  let isUpToDate = false
  let stopPainting = () => {}
  let timer: ReturnType<typeof setTimeout> | undefined

  function* paint(): Generator<void> {
    const blocks = [...scene.blocks.values()]
    const step = TILE / FAR
    const fresh = new Map<string, Tile>()
    const taken = new Set<string>()
    for (const [index, { x, y, shape }] of blocks.entries()) {
      // Shapes of blocks that nobody has seen yet are worked out here, so that zooming out doesn't have to.
      if (index % 50 === 0) yield
      for (let column = Math.floor(x / step); column * step < x + shape.width; column++)
        for (let row = Math.floor(y / step); row * step < y + shape.height; row++) taken.add(`${column} ${row}`)
    }
    for (const key of taken) {
      const [column = 0, row = 0] = key.split(' ').map(Number)
      const box = { left: column * step, top: row * step, right: (column + 1) * step, bottom: (row + 1) * step }
      fresh.set(key, paintTile(box, tiles.get(key)))
      yield
    }
    tiles = fresh
    isUpToDate = true
  }

  function paintTile(box: Box, before: Tile | undefined): Tile {
    const [lines, blocks] = [scene.linesIn(box), scene.blocksIn(box)]
    const content = [
      ...blocks.flatMap(({ shape, x, y }) => [shape, x, y]),
      ...lines.flatMap((line) => [line, line.from.x, line.from.y, line.to.x, line.to.y]),
    ]
    if (before && isSame(before.content, content)) return before
    const canvas = new OffscreenCanvas(TILE, TILE)
    const brush = canvas.getContext('2d')!
    brush.setTransform(FAR, 0, 0, FAR, -box.left * FAR, -box.top * FAR)
    paintLines(brush, lines, FAR, colors())
    paintBlocks(brush, blocks, FAR, colors())
    return { ...box, content, image: canvas.transferToImageBitmap() }
  }

  function prepare(): void {
    const steps = paint()
    stopPainting = whenIdle(() => !steps.next().done, { needed: NEEDED, limit: 3000 })
  }

  function stop(): void {
    clearTimeout(timer)
    stopPainting()
  }

  return {
    /** Notes that the canvas has changed: the picture is made anew. */
    forget(): void {
      isUpToDate = false
      stop()
      timer = setTimeout(prepare, QUIET_MS)
    },
    /** Throws all tiles away, as when colours change. */
    drop(): void {
      tiles.clear()
      this.forget()
    },
    /** Draws the picture. Answers false while there is none. */
    draw(brush: Brush, seen: Box): boolean {
      if (!isUpToDate) return false
      for (const { image, left, top, right, bottom } of tiles.values()) {
        if (left < seen.right && right > seen.left && top < seen.bottom && bottom > seen.top)
          brush.drawImage(image, left, top, right - left, bottom - top)
      }
      return true
    },
    dispose: stop,
  }
}
