import type { TypeColors } from '../model/colors'
import type { Camera, View } from './camera'
import type { Elements } from './elements'
import { paintFrameTitles } from './frame-titles'
import { createBlockNames } from './block-names'
import { createMotion } from './motion'
import { createOverview, FAR } from './overview'
import { paintLines, type Brush } from './paint'
import { paintBlocks, paintSelected } from './paint-blocks'
import type { Box, DrawnBlock, Scene } from './scene'

/** From this zoom on blocks near the view have elements. */
export const NEAR = 0.5
/** Who has zoomed out to this part of the size looks for another place, not at blocks. */
const LEAVING = 0.6
/** Around the view, in window pixels: blocks there have elements too. */
const MARGIN = 200
/** What new elements may take of a frame, in milliseconds. */
const BUDGET = { panning: 4, else: 30 }

export interface StageElements {
  /** Fills the page and takes the pointer. */
  main: HTMLElement
  /** Lies under the blocks: wires, and blocks without an element. */
  canvas: HTMLCanvasElement
  /** Holds the blocks' elements, in canvas pixels. */
  world: HTMLElement
  /** Holds what lies above the blocks at every zoom, in canvas pixels. */
  layers: HTMLElement
}

export interface StageOptions {
  camera: Pick<Camera, 'view' | 'onMove'>
  scene: Scene
  elements: Elements
  selected: ReadonlySet<string>
  /** Wires that are being dragged and the like, in canvas pixels. */
  paintOver(brush: Brush, view: View): void
  /** All wires are thin now: an overlay shows some of them in full. */
  isThin(): boolean
  colors(): TypeColors
}

/** Draws at most once a frame, and only after something asked for it. */
export function createStage({ camera, scene, elements, selected, paintOver, isThin, colors }: StageOptions) {
  const overview = createOverview(scene, colors)
  const names = createBlockNames()
  let page: StageElements | null = null
  let brush: CanvasRenderingContext2D
  let frame = 0
  /** The canvas covers the elements: far out, and until the end of a zoom that comes from there or goes far. */
  let isCovered = false
  let zoomedFrom = 1
  let size = { width: 0, height: 0, ratio: 1 }
  let background = ''

  const motion = createMotion(redraw)

  function redraw(): void {
    if (page) frame ||= requestAnimationFrame(draw)
  }

  function draw(): void {
    frame = 0
    const { view } = camera
    const goesFar = isCovered || view.zoom < zoomedFrom * LEAVING
    isCovered = view.zoom < NEAR || (motion.now === 'zooming' && goesFar)
    paint(view)
    // Last: the canvas asks for the page's style when it draws text, and that should be settled then.
    moveWorld(view)
  }

  function paint(view: View): void {
    clear(view)
    const seen = seenBox()
    if (view.zoom < FAR && overview.draw(brush, seen)) return finish(view)
    paintLines(brush, scene.linesIn(seen), view.zoom, colors(), isThin())
    const bare = scene.blocksIn(seen).filter(({ guid }) => isCovered || !elements.has(guid))
    paintBlocks(brush, bare, view.zoom, colors())
    finish(view)
  }

  function moveWorld(view: View): void {
    const { canvas, world, layers } = page!
    // In three dimensions, so that the browser keeps what it has painted and only moves it.
    const place = `translate3d(${view.x}px, ${view.y}px, 0) scale(${view.zoom})`
    layers.style.transform = place
    const wasCovered = canvas.style.zIndex !== ''
    // Hidden in any other way the elements would all be painted again on return.
    canvas.style.zIndex = isCovered ? '1' : ''
    if (isCovered) return
    world.style.transform = place
    // Then the browser stretches what it has painted, instead of painting it anew at every step.
    world.style.willChange = motion.now === 'zooming' ? 'transform' : ''
    if (wasCovered) for (const guid of elements.shown.value) placeElement(scene.blocks.get(guid))
    // What is near now may soon be far: the end of the zoom draws once more.
    if (motion.now === 'zooming') return
    const near = scene.blocksIn(seenBox(MARGIN))
    if (elements.approach(byDistance(near, view), motion.now === 'panning' ? BUDGET.panning : BUDGET.else)) redraw()
  }

  /** Far out nobody sees the elements: they are put in their places on return. */
  function placeElement(block: DrawnBlock | undefined): void {
    if (block && !isCovered) elements.place(block)
  }

  function finish(view: View): void {
    if (isCovered)
      paintSelected(
        brush,
        [...selected].flatMap((guid) => scene.blocks.get(guid) ?? []),
        view.zoom,
      )
    if (isCovered && view.zoom < NEAR) names.paint(brush, scene.blocksIn(seenBox()), view.zoom, colors())
    paintFrameTitles(brush, scene.frames, view.zoom)
    paintOver(brush, view)
  }

  function clear({ x, y, zoom }: View): void {
    const { ratio, width, height } = size
    brush.setTransform(ratio, 0, 0, ratio, 0, 0)
    brush.fillStyle = background
    brush.fillRect(0, 0, width, height)
    brush.setTransform(zoom * ratio, 0, 0, zoom * ratio, x * ratio, y * ratio)
  }

  /** What the window shows, and so many window pixels more on each side. */
  function seenBox(margin = 0): Box {
    const { x, y, zoom } = camera.view
    return {
      left: (-x - margin) / zoom,
      top: (-y - margin) / zoom,
      right: (size.width - x + margin) / zoom,
      bottom: (size.height - y + margin) / zoom,
    }
  }

  function byDistance(blocks: DrawnBlock[], { x, y, zoom }: View): DrawnBlock[] {
    const [middleX, middleY] = [(size.width / 2 - x) / zoom, (size.height / 2 - y) / zoom]
    const far = (block: DrawnBlock) => Math.abs(block.x - middleX) + Math.abs(block.y - middleY)
    return blocks.sort((one, other) => far(one) - far(other))
  }

  function measure(): void {
    const { main, canvas } = page!
    size = { width: main.clientWidth, height: main.clientHeight, ratio: devicePixelRatio }
    canvas.width = size.width * size.ratio
    canvas.height = size.height * size.ratio
    redraw()
  }

  function restyle(): void {
    if (!page) return
    background = getComputedStyle(page.main).getPropertyValue('--canvas') || '#262626'
    overview.drop()
    redraw()
  }

  const stop = camera.onMove(({ zoom }, how) => {
    if (motion.now !== 'zooming') zoomedFrom = zoom
    if (how === 'jumping') motion.end()
    else motion.note(how)
    redraw()
  })

  return {
    redraw,
    /** At once, for a window that has no frames. */
    draw: (): void => void (page && draw()),
    /** Blocks or wires are not where they were: the prepared picture is made anew. */
    changed(): void {
      motion.note('dragging')
      overview.forget()
      redraw()
    },
    /** The colours or the background have changed. */
    restyle,
    get size() {
      return size
    },
    seenBox,
    placeElement,

    mount(own: StageElements): () => void {
      page = own
      brush = own.canvas.getContext('2d', { alpha: false })!
      const observer = new ResizeObserver(measure)
      observer.observe(own.main)
      measure()
      restyle()
      return () => {
        observer.disconnect()
        cancelAnimationFrame(frame)
        motion.end()
        frame = 0
        page = null
      }
    },
    dispose(): void {
      stop()
      overview.dispose()
    },
  }
}

export type Stage = ReturnType<typeof createStage>
