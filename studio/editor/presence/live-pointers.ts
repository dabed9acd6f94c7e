import { isObject } from '#libs/values'
import { shallowReactive, toRaw } from 'vue'
import type { Canvas } from '../canvas/canvas'
import type { Point } from '../model/wire-path'
import { createPace } from './pace'
import type { Fields } from './sessions'

/** What a pointer shows besides its place. */
export interface PointerMarks {
  readonly isHidden: boolean
  readonly isDragging: boolean
  /** What its user is typing. */
  readonly typed: string | null
}

const DRAWN_MS = 50
const PLAIN: PointerMarks = { isHidden: false, isDragging: false, typed: null }

/**
 * The pointers of the others. Where they are is kept outside reactivity: a move renders no component and paints nothing,
 * it shifts one element, once a frame.
 */
export function createLivePointers(camera: Pick<Canvas['camera'], 'view' | 'onMove'>) {
  const marks = shallowReactive(new Map<string, PointerMarks>())
  const places = new Map<string, Point>()
  const elements = new Map<string, HTMLElement>()
  const moved = new Set<string>()
  let zoom = camera.view.zoom
  let frame = 0
  const pace = createPace(DRAWN_MS, () => (frame ||= requestAnimationFrame(draw)))

  function draw(): void {
    frame = 0
    for (const id of moved) {
      const [element, place] = [elements.get(id), places.get(id)]
      if (!element || !place) continue
      element.style.translate = `${place.x}px ${place.y}px`
      // As large from afar as close up.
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

  function redraw(ids: Iterable<string>): void {
    for (const id of ids) moved.add(id)
    pace.ask()
  }

  const stop = camera.onMove((view) => {
    if (view.zoom === zoom) return
    zoom = view.zoom
    redraw(elements.keys())
  })

  return {
    /** There is one for each window whose pointer has been seen. */
    marks: marks as ReadonlyMap<string, PointerMarks>,

    mark,

    /** What another window tells of its pointer: only what has changed. */
    take({ visible, dragging, mouse }: Fields, id: string): void {
      const { x, y } = isObject(mouse) ? mouse : {}
      if (Number.isFinite(x) && Number.isFinite(y)) {
        places.set(id, { x, y } as Point)
        if (!toRaw(marks).has(id)) marks.set(id, PLAIN)
        redraw([id])
      }
      if (typeof visible === 'boolean') mark(id, { isHidden: !visible })
      if (typeof dragging === 'boolean') mark(id, { isDragging: dragging })
    },

    attach(id: string, element: HTMLElement): void {
      elements.set(id, element)
      moved.add(id)
      // Before its first frame, or it would flash up in the corner.
      draw()
    },
    detach: (id: string): void => void elements.delete(id),

    drop(id: string): void {
      marks.delete(id)
      places.delete(id)
    },
    dispose(): void {
      stop()
      cancelAnimationFrame(frame)
    },
  }
}

export type LivePointers = ReturnType<typeof createLivePointers>
