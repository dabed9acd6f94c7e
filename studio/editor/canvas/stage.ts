import { whenIdle } from '#core/window/idle'
import type { TypeColors } from '#core/blueprints/block-colors'
import type { Point } from '../model/wire-path'
import type { Camera, View } from './camera'
import type { Elements } from './elements'
import { createAnimationFrames } from './animation-frames'
import { paintFrameTitles, TITLED } from './frame-titles'
import { createBlockNames } from './block-names'
import { createMotion } from './motion'
import { findOverlapping } from './overlaps'
import { createOverview, FAR } from './overview'
import type { Brush } from './paint'
import { DISTANT, isFrame, paintBlocks, paintSelected } from './paint-blocks'
import type { Box, DrawnBlock, Scene } from './scene'
import { createWirePicture } from './wire-picture'

/** From this zoom on blocks near the view have elements, which show their own titles. */
export const NEAR = TITLED
/** When a zoom out has made blocks smaller than this share, the painted canvas covers their elements until it ends. */
const LEAVING = 0.6
/** Blocks this near to the view have elements too. In window pixels. */
const MARGIN = 200
/** How much is painted around the view, so that a pan only has to move the picture. In window pixels. */
const AHEAD = 256
/** Milliseconds of a frame that new elements may take. Most while blocks in view lack theirs and nothing moves. */
const BUDGET = { moving: 3, around: 8, seen: 50 }
/** Pause after each picture, in which the page can answer the operator before it prepares for the next pan. */
const PAUSE_MS = 150
/** A frame that takes longer than this is late, in milliseconds. */
const FRAME = 20
/** When painting can't keep up with a zoom out, it paints ahead at this share of the zoom. */
const FURTHER = 0.75
/** A painted picture is stretched by this factor at most. */
const STRETCH = 1.4

export interface StageElements {
  /** The element that fills the page and takes the pointer. */
  main: HTMLElement
  /** The canvas under the blocks: wires, and blocks without an element. Hidden until the first blocks have come. */
  canvas: HTMLCanvasElement
  /** The parent of the blocks' elements, in canvas pixels. */
  world: HTMLElement
  /** The parent of everything that lies above the blocks at every zoom, in canvas pixels. */
  layers: HTMLElement
}

export interface StageOptions {
  camera: Pick<Camera, 'view' | 'onMove'>
  scene: Scene
  elements: Elements
  selected: ReadonlySet<string>
  /** Paints wires that stand out, under the blocks like all others. `seen` is the visible box in canvas pixels. */
  paintWires(brush: Brush, view: View, seen: Box): void
  /** Paints over the blocks, such as a wire that is being dragged. */
  paintOver(brush: Brush, view: View, seen: Box): void
  /** Whether all wires are thin now, because an overlay shows some of them in full. */
  isThin(): boolean
  colors(): TypeColors
}

/** Draws the canvas: at most once a frame, and only after something asked for it. */
export function createStage(options: StageOptions) {
  const { camera, scene, elements, selected, paintWires, paintOver, isThin, colors } = options
  const overview = createOverview(scene, colors)
  const wirePicture = createWirePicture(scene, colors)
  const names = createBlockNames()
  let page: StageElements | null = null
  let brush: CanvasRenderingContext2D
  /** Whether the canvas covers the elements: far out, and during a zoom that began there or goes far. */
  let isCovered = false
  let zoomedFrom = 1
  let size = { width: 0, height: 0, ratio: 1 }
  /** Width of the painted margin around the window. 0 until the blueprint is drawn, since taking the memory is slow. */
  let margin = 0
  /** The browser keeps several pictures of a canvas in turn. This many of them have no memory for the margin yet. */
  let unready = 4
  let stopWaiting = () => {}
  let background = ''
  /**
   * What the canvas shows: the view, the margin around it, how far to the right and down it reaches, and blocks without an
   * element. Null if out of date.
   */
  let painted: { view: View; ahead: number; end: Point; bare: ReadonlySet<DrawnBlock>; isCovered: boolean } | null =
    null

  /** Whether blocks of the last painting still lack their elements. */
  let isAwaited = false

  /** How late the last picture of a zoom was, in milliseconds. If it was, the picture is stretched for a while. */
  let delay = 0
  let restsUntil = 0
  let lastView: View = camera.view

  const frames = createAnimationFrames(draw)
  /** Blocks that have moved since the last painting. Their elements follow right after the next one. */
  const moved = new Set<DrawnBlock>()
  const motion = createMotion(redraw)

  /** Measures how late a painting was. A slow one is stretched for a while, so that most frames are in time. */
  function rest(): void {
    const start = performance.now()
    requestAnimationFrame(() => {
      const now = performance.now()
      delay = Math.max(0, now - start - FRAME)
      restsUntil = now + 2 * delay
    })
  }

  /** Paints anew, because something looks different. */
  function redraw(): void {
    painted = null
    drawSoon()
  }

  function drawSoon(): void {
    if (page) frames.paintSoon()
  }

  function draw(): void {
    const { view } = camera
    const goesFar = isCovered || view.zoom < zoomedFrom * LEAVING
    isCovered = view.zoom < NEAR || (motion.now === 'zooming' && goesFar)
    fit()
    page!.canvas.hidden &&= !scene.blocks.size
    if (page!.canvas.hidden) {
      // An empty first stroke, since that one is slow: its cost is paid while the blocks are on their way.
      brush.fillRect(0, 0, 1, 1)
      return moveWorld(view)
    }
    const isStill = motion.now === 'still'
    // Elements come before anything is painted: a block that has one by the end of this frame needn't be painted.
    if (isStill && !isCovered) bringSeen()
    const isNew = !isStillPainted(view)
    if (isNew) paint(motion.now === 'zooming' && delay ? further(view) : view)
    lastView = view
    moveCanvas(view)
    // Elements move last: the canvas asks for the page's style when it draws text, and that should be settled then.
    moveWorld(view)
    if (!isCovered && !isStill && motion.now !== 'zooming') bringNear(isNew)
    if (!painted) {
      paint(view)
      moveCanvas(view)
    }
    stopWaiting()
    // One frame follows the other here: after a pause the browser would use the same picture again.
    if (isStill && margin && unready) return redraw()
    if (isStill && !frames.isDue && scene.blocks.size) {
      const timer = setTimeout(prepare, PAUSE_MS)
      stopWaiting = () => clearTimeout(timer)
    }
  }

  /** The view that a zoom out leads to if it goes on like this. */
  function further(view: View): View {
    const change = view.zoom - lastView.zoom
    if (change >= 0) return view
    const steps = ((FURTHER - 1) * view.zoom) / change
    const goOn = (now: number, before: number) => now + (now - before) * steps
    return { x: goOn(view.x, lastView.x), y: goOn(view.y, lastView.y), zoom: view.zoom * FURTHER }
  }

  function moveCanvas({ x, y, zoom }: View): void {
    const { view } = painted!
    const scale = zoom / view.zoom
    page!.canvas.style.transform = `translate3d(${x - view.x * scale}px, ${y - view.y * scale}px, 0) scale(${scale})`
  }

  function isStillPainted({ x, y, zoom }: View): boolean {
    if (!painted || painted.isCovered !== isCovered) return false
    const { view, ahead, end, bare } = painted
    const scale = zoom / view.zoom
    const isStretched = motion.now === 'zooming' && scale < STRETCH && performance.now() < restsUntil
    if (scale !== 1 && !isStretched) return false
    const covers = (now: number, before: number, end: number, length: number) =>
      now <= (before + ahead) * scale && now + (end - before) * scale >= length
    if (!covers(x, view.x, end.x, size.width) || !covers(y, view.y, end.y, size.height)) return false
    // Blocks without an element must be in the picture: elements that were out of view may have gone.
    return isCovered || scene.blocksIn(seenBox()).every((block) => elements.comes(block.guid) || bare.has(block))
  }

  function paint(view: View): void {
    const isZooming = motion.now === 'zooming'
    const ahead = motion.now === 'panning' || unready ? margin : 0
    if (ahead && unready) unready--
    const seen = seenBox(ahead, view)
    const blocks = scene.blocksIn(seen)
    const bare = isCovered ? blocks : blocks.filter(({ guid }) => !elements.comes(guid))
    painted = { view, ahead, end: paintedEnd(ahead), bare: new Set(bare), isCovered }
    if (isZooming) rest()
    isAwaited = true
    brush.save()
    clear(view, ahead)
    const isNamed = isCovered && view.zoom < NEAR
    const overlapping = findOverlapping(bare)
    if (isNamed) names.place(brush, blocks, view.zoom, blocks.filter(isOver), overlapping)
    const isPrepared = view.zoom < FAR && overview.draw(brush, seen)
    const isMoving = motion.now === 'zooming' || motion.now === 'dragging'
    if (!isPrepared) wirePicture.paint(brush, seen, view, isMoving, isThin(), size.ratio)
    paintWires(brush, view, seen)
    if (!isPrepared) paintBare(bare, overlapping, view.zoom)
    if (isCovered) {
      const chosen = [...selected].flatMap((guid) => scene.blocks.get(guid) ?? [])
      paintSelected(brush, chosen, view.zoom, isNamed ? names.cardSize : undefined)
    }
    paintOver(brush, view, seen)
    // Names come last, or outlines would strike them through.
    if (isNamed) names.paint(brush, view.zoom, colors())
    paintFrameTitles(brush, scene.frames, view.zoom, colors(), background)
    brush.restore()
  }

  /** A selected block lies over its neighbours, as its element does. */
  const isOver = (block: DrawnBlock): boolean => selected.has(block.guid) && !isFrame(block)

  /** Paints blocks without an element from below upwards: painted together, lower ones would show through. */
  function paintBare(bare: readonly DrawnBlock[], overlapping: ReadonlySet<DrawnBlock>, zoom: number): void {
    const levelOf = (block: DrawnBlock) => (isOver(block) ? 2 : 0) + (overlapping.has(block) ? 1 : 0)
    for (const level of [0, 1, 2, 3]) {
      const blocks = bare.filter((block) => levelOf(block) === level)
      paintBlocks(brush, blocks, zoom, colors(), zoom < NEAR ? names.cardSize : undefined, level > 0)
    }
  }

  function moveWorld(view: View): void {
    const { canvas, world, layers } = page!
    // A transform in three dimensions, so that the browser keeps what it has painted and only moves it.
    const place = `translate3d(${view.x}px, ${view.y}px, 0) scale(${view.zoom})`
    layers.style.transform = place
    layers.style.setProperty('--zoom', `${view.zoom}`)
    const wasCovered = canvas.style.zIndex !== ''
    // The canvas is put in front of the elements. Hidden in any other way, they would all be painted again on return.
    canvas.style.zIndex = isCovered ? '1' : ''
    if (isCovered) return moved.clear()
    world.style.transform = place
    // During a zoom the browser stretches the painted elements, instead of painting them anew at every step.
    world.style.willChange = motion.now === 'zooming' ? 'transform' : ''
    if (wasCovered) for (const guid of elements.shown.value) placeElement(scene.blocks.get(guid))
    else for (const block of moved) placeElement(block)
    moved.clear()
  }

  function bringSeen(): void {
    page!.world.classList.toggle('is-distant', camera.view.zoom < DISTANT)
    // The first elements come all at once, since each batch makes the browser draw the whole page anew.
    if (bring(elements.shown.value.length ? BUDGET.seen : Infinity)) drawSoon()
    else if (isShowingThrough()) painted = null
  }

  /** Brings elements during a pan or drag. A zoom draws once more at its end, when it is known what is near. */
  function bringNear(isNew: boolean): void {
    const isPanning = motion.now === 'panning'
    // During a pan elements come once after each painting, in a frame of their own: other frames only move the picture.
    if (isPanning && isNew) return drawSoon()
    if (isPanning && !isAwaited) return
    isAwaited = false
    if (bring(BUDGET.moving, BUDGET.moving)) drawSoon()
    else if (!isPanning && isShowingThrough()) redraw()
  }

  /** Brings elements for blocks in view, then for those around it. Answers whether there is more to do. */
  function bring(budget: number, around = 0): boolean {
    const near = scene.blocksIn(seenBox(MARGIN))
    const seen = new Set(scene.blocksIn(seenBox()))
    const isWhole = [...seen].every(hasElement)
    const wanted = isWhole && around ? near : near.filter((block) => seen.has(block) || hasElement(block))
    const isMore = elements.approach(byDistance(wanted), isWhole && around ? around : budget)
    // Frames are translucent: one that stays painted under its new element would flash up.
    if (painted && [...painted.bare].some((block) => isFrame(block) && elements.comes(block.guid))) redraw()
    return isMore
  }
  const hasElement = ({ guid }: DrawnBlock): boolean => elements.has(guid)
  /** Whether blocks are still painted that have an element by now. */
  const isShowingThrough = (): boolean => painted !== null && [...painted.bare].some(hasElement)

  /** Puts a block's element in its place. Far out nobody sees the elements, so that waits until the return. */
  function placeElement(block: DrawnBlock | undefined): void {
    if (block && !isCovered) elements.place(block, scene.isHeld(block.guid) && isOver(block))
  }

  /** Empties the window's part of the canvas with a margin around it, and sets the brush to canvas pixels. */
  function clear({ x, y, zoom }: View, ahead: number): void {
    const { ratio, width, height } = size
    brush.setTransform(ratio, 0, 0, ratio, margin * ratio, margin * ratio)
    brush.beginPath()
    brush.rect(-ahead, -ahead, width + 2 * ahead, height + 2 * ahead)
    brush.clip()
    brush.fillStyle = background
    brush.fill()
    brush.transform(zoom, 0, 0, zoom, x, y)
  }

  /** Where a painting ends, in window pixels. While the window changes, the canvas may be too small for the whole margin. */
  function paintedEnd(ahead: number): Point {
    const { width, height } = page!.canvas
    const end = (length: number, pixels: number) => Math.min(length + ahead, Math.ceil(pixels / size.ratio) - margin)
    return { x: end(size.width, width), y: end(size.height, height) }
  }

  /** The box that the window shows, with a margin in window pixels on each side. */
  function seenBox(margin = 0, { x, y, zoom } = camera.view): Box {
    return {
      left: (-x - margin) / zoom,
      top: (-y - margin) / zoom,
      right: (size.width - x + margin) / zoom,
      bottom: (size.height - y + margin) / zoom,
    }
  }

  function byDistance(blocks: DrawnBlock[]): DrawnBlock[] {
    const { x, y, zoom } = camera.view
    const [middleX, middleY] = [(size.width / 2 - x) / zoom, (size.height / 2 - y) / zoom]
    const far = (block: DrawnBlock) => Math.abs(block.x - middleX) + Math.abs(block.y - middleY)
    return blocks.sort((one, other) => far(one) - far(other))
  }

  function measure(): void {
    const { main, canvas } = page!
    const { clientWidth: width, clientHeight: height } = main
    const isSharp = size.ratio === devicePixelRatio
    // The observer reports the first size a second time.
    if (size.width === width && size.height === height && isSharp) return
    size = { width, height, ratio: devicePixelRatio }
    // Other pixels, as on another screen, need another canvas.
    if (!isSharp) canvas.width = 0
    if (canvas.hidden) return redraw()
    // The window grows over what was painted ahead, as in a pan. Where that ends, it is painted before anybody sees it.
    motion.note(motion.now === 'still' ? 'panning' : motion.now)
    frames.paintNow()
  }

  /**
   * Fits the canvas to the window. Only when needed, since a new size empties it and takes memory: one that is a little too
   * large stays, and while the window grows, the margin makes up for a canvas that is too small.
   */
  function fit(): void {
    const { canvas } = page!
    const [width, height] = [size.width + 2 * margin, size.height + 2 * margin]
    const [across, down] = [Math.floor(width * size.ratio), Math.floor(height * size.ratio)]
    const spare = margin * size.ratio
    const missing = motion.now === 'panning' ? spare : 0
    const fits = (pixels: number, wanted: number) => pixels >= wanted - missing && pixels <= wanted + 2 * spare
    if (fits(canvas.width, across) && fits(canvas.height, down)) return
    canvas.width = across
    canvas.height = down
    Object.assign(canvas.style, {
      width: `${width}px`,
      height: `${height}px`,
      inset: `${-margin}px`,
      transformOrigin: `${margin}px ${margin}px`,
    })
    painted = null
  }

  /**
   * Prepares for a pan while nothing moves. First comes the canvas's memory for its margin, without which each frame of
   * a pan has to paint; then elements around the view.
   */
  function prepare(): void {
    stopWaiting = whenIdle(
      () => {
        // The end of a motion draws, which leads here again.
        if (!page || motion.now !== 'still') return
        if (unready) margin = AHEAD
        else if (!isCovered && bring(BUDGET.seen, BUDGET.around)) return prepare()
        else if (!isShowingThrough()) return
        redraw()
      },
      { needed: 10 },
    )
  }

  function restyle(): void {
    if (!page) return
    background = getComputedStyle(page.main).getPropertyValue('--canvas') || '#262626'
    overview.drop()
    wirePicture.drop()
    redraw()
  }

  const stop = camera.onMove(({ zoom }, how) => {
    if (motion.now !== 'zooming') zoomedFrom = zoom
    if (how !== 'jumping') motion.note(how)
    else {
      motion.end()
      painted = null
    }
    drawSoon()
  })

  return {
    redraw,
    /** Calls a function in the next frame, before that is painted: what it moves is seen with its wires. */
    moveSoon: frames.moveSoon,
    /** Draws at once, for a window that has no frames. */
    draw: (): void => void (page && frames.paintNow()),
    /** Notes that blocks or wires have moved: the prepared picture is made anew. */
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
    /** Notes that a block has moved. */
    noteMoved: (block: DrawnBlock): void => void moved.add(block),
    /** How large a block is painted, which far out may be more than its own size. */
    cardSize: names.cardSize,
    /** The block whose painted name lies at a canvas point. `under` is the block that lies there itself. */
    nameAt: (point: Point, under: string | null): string | null =>
      camera.view.zoom < NEAR ? names.at(point, (painted?.view ?? camera.view).zoom, under) : null,

    mount(own: StageElements): () => void {
      page = own
      brush = own.canvas.getContext('2d', { alpha: false })!
      const observer = new ResizeObserver(measure)
      observer.observe(own.main)
      measure()
      restyle()
      return () => {
        observer.disconnect()
        frames.stop()
        stopWaiting()
        motion.end()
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
