import type { TypeColors } from '#core/blueprints/block-colors'
import type { View } from './camera'
import { paintLines, type Brush } from './paint'
import type { Box, Scene } from './scene'

/** Fewer wires than this are painted anew as quickly. */
const MANY = 1500
/** A picture is stretched by this factor at most. */
const STRETCH = 1.5

interface Picture {
  readonly image: ImageBitmap
  readonly box: Box
  readonly zoom: number
  readonly edition: number
  readonly isThin: boolean
}

const holds = (outer: Box, { left, top, right, bottom }: Box): boolean =>
  outer.left <= left && outer.top <= top && outer.right >= right && outer.bottom >= bottom

/**
 * Keeps wires as one picture while something moves, since thousands of them take the browser longer than a frame. While
 * blocks are dragged, it holds all wires that stay; while the view is zoomed, it is stretched. A canvas that stands
 * still is always painted itself.
 */
export function createWirePicture(scene: Pick<Scene, 'linesIn' | 'heldLines' | 'edition'>, colors: () => TypeColors) {
  let picture: Picture | null = null
  let lastZoom = 1

  /** Takes a picture of the wires. During a zoom out it is larger than the view, to hold what comes into sight. */
  function take({ left, top, right, bottom }: Box, zoom: number, isThin: boolean, ratio: number): Picture {
    const reach = zoom < lastZoom ? STRETCH : 1
    const [width, height] = [right - left, bottom - top]
    const [x, y] = [(width * (reach - 1)) / 2, (height * (reach - 1)) / 2]
    const box = { left: left - x, top: top - y, right: right + x, bottom: bottom + y }
    const scale = (zoom * ratio) / reach
    const canvas = new OffscreenCanvas(Math.ceil(width * zoom * ratio), Math.ceil(height * zoom * ratio))
    const brush = canvas.getContext('2d')!
    brush.setTransform(scale, 0, 0, scale, -box.left * scale, -box.top * scale)
    const held = scene.heldLines()
    const lines = scene.linesIn(box).filter((line) => !held.has(line))
    paintLines(brush, lines, zoom / reach, colors(), isThin)
    return { image: canvas.transferToImageBitmap(), box, zoom: zoom / reach, edition: scene.edition, isThin }
  }

  const isGood = (picture: Picture, seen: Box, zoom: number, isThin: boolean): boolean =>
    picture.edition === scene.edition &&
    picture.isThin === isThin &&
    zoom <= picture.zoom * STRETCH * 1.001 &&
    holds(picture.box, seen)

  return {
    /** Throws the picture away, as when colours change. */
    drop: (): void => void (picture = null),
    paint(brush: Brush, seen: Box, { zoom }: View, isMoving: boolean, isThin: boolean, ratio: number): void {
      if (!isMoving || !picture || !isGood(picture, seen, zoom, isThin)) {
        const lines = scene.linesIn(seen)
        picture = isMoving && lines.length >= MANY ? take(seen, zoom, isThin, ratio) : null
        if (!picture) paintLines(brush, lines, zoom, colors(), isThin)
      }
      lastZoom = zoom
      if (!picture) return
      const { left, top, right, bottom } = picture.box
      brush.drawImage(picture.image, left, top, right - left, bottom - top)
      paintLines(brush, scene.heldLines(), zoom, colors(), isThin)
    },
  }
}
