import { isObject } from '#libs/values'
import { shallowReactive, toRaw } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Point } from '../../model/wire-path'
import { createPace } from './pace'
import type { Fields } from './sessions'

export interface LivePointersOptions {
  camera: Pick<Canvas['camera'], 'view' | 'onMove'>
  stage: Pick<Canvas['stage'], 'size'>
}

/** The look of a pointer, besides its place. */
export interface PointerMarks {
  readonly isHidden: boolean
  readonly isDragging: boolean
  /** The text that its user is typing. */
  readonly typed: string | null
}

/**
 * Time between two drawings. It is a little longer than that between two messages of a window, so that several pointers
 * need fewer frames than one would.
 */
const DRAWN_MS = 66
/** How far around the view pointers are drawn, in window pixels: about the length of a name. */
const MARGIN = 300

const PLAIN: PointerMarks = { isHidden: false, isDragging: false, typed: null }

/**
 * The pointers of colleagues. Their places aren't reactive, so that a move renders no component and only shifts one
 * element. A pointer out of view stays where it is until the view comes closer.
 */
export function createLivePointers({ camera, stage }: LivePointersOptions) {
  const marks = shallowReactive(new Map<string, PointerMarks>())
  const places = new Map<string, Point>()
  const elements = new Map<string, HTMLElement>()
  const moved = new Set<string>()
  let zoom = camera.view.zoom
  let frame = 0
  const redraw = () => void (frame ||= requestAnimationFrame(draw))
  const pace = createPace(DRAWN_MS, redraw)

  function isSeen(place: Point | undefined): boolean {
    if (!place) return false
    const { x, y } = camera.view
    const [left, top] = [x + place.x * zoom, y + place.y * zoom]
    const { width, height } = stage.size
    return left > -MARGIN && top > -MARGIN && left < width + MARGIN && top < height + MARGIN
  }

  function draw(): void {
    frame = 0
    for (const id of moved) {
      const [element, place] = [elements.get(id), places.get(id)]
      if (!element || !place) continue
      element.style.translate = `${place.x}px ${place.y}px`
      // The pointer has the same size at every zoom.
      element.style.scale = String(1 / zoom)
    }
    moved.clear()
  }

  function mark(id: string, changed: Partial<PointerMarks>): void {
    const before = toRaw(marks).get(id)
    if (!before) return
    const isSame = (Object.keys(changed) as (keyof PointerMarks)[]).every((mark) => before[mark] === changed[mark])
    if (!isSame) marks.set(id, { ...before, ...changed })
  }

  const stop = camera.onMove((view) => {
    if (view.zoom !== zoom) for (const id of elements.keys()) moved.add(id)
    zoom = view.zoom
    if (moved.size) redraw()
  })

  return {
    /** Looks by window, for all windows whose pointer has been seen. */
    marks: marks as ReadonlyMap<string, PointerMarks>,

    mark,
    /** Moves all pointers to their newest places at once. */
    draw,

    /** Takes a message about another window's pointer, which contains only changes. */
    take({ visible, dragging, mouse }: Fields, id: string): void {
      const { x, y } = isObject(mouse) ? mouse : {}
      if (Number.isFinite(x) && Number.isFinite(y)) {
        const [from, to] = [places.get(id), { x, y } as Point]
        places.set(id, to)
        moved.add(id)
        if (!toRaw(marks).has(id)) marks.set(id, PLAIN)
        if (isSeen(from) || isSeen(to)) pace.ask()
      }
      if (typeof visible === 'boolean') mark(id, { isHidden: !visible })
      if (typeof dragging === 'boolean') mark(id, { isDragging: dragging })
    },

    attach(id: string, element: HTMLElement): void {
      elements.set(id, element)
      moved.add(id)
      // The element is placed before its first frame, or it would flash up in the corner.
      draw()
    },
    detach: (id: string): void => void elements.delete(id),

    drop(id: string): void {
      marks.delete(id)
      places.delete(id)
    },
    dispose(): void {
      stop()
      pace.rest()
      cancelAnimationFrame(frame)
    },
  }
}

export type LivePointers = ReturnType<typeof createLivePointers>
