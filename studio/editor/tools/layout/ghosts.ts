import type { Canvas } from '../../canvas/canvas'
import type { Foundation } from '../../ground/foundation'
import { CENTER_POINT } from '../../model/records'
import { createMarks, type MarksOptions } from '../../canvas/marks'
import type { LayoutMove, LayoutPlace } from './records'

export interface GhostsOptions extends Pick<Foundation, 'blocks' | 'shapes'> {
  canvas: MarksOptions['canvas'] & { scene: Pick<Canvas['scene'], 'move'> }
}

const PREVIEWED = 'is-layout-preview'

/** Draws blocks and their wires where a layout would put them. Their records stay as they are. */
export function createGhosts(options: GhostsOptions) {
  const { blocks, shapes, canvas } = options
  const { mark, marksOf } = createMarks({ [PREVIEWED]: { color: '--text-soft', isDashed: true } }, options)
  let places: ReadonlyMap<string, LayoutPlace> = new Map()

  function draw(guids: ReadonlySet<string>): void {
    canvas.scene.move(guids, 0, 0)
    for (const guid of guids) {
      const [top, left] = blocks.records.get(guid)?.position ?? [CENTER_POINT, CENTER_POINT]
      const [toTop, toLeft] = places.get(guid)?.position ?? [top, left]
      canvas.scene.move([guid], toLeft - left, toTop - top)
    }
  }

  function show(moves: readonly LayoutMove[]): void {
    const before = places
    places = new Map(moves.map(({ guid, after }) => [guid, after]))
    const frames = moves.filter(({ after }) => after.width !== undefined)
    shapes.resize(new Map(frames.map(({ guid, after: { width, height } }) => [guid, { width, height }])))
    draw(new Set([...before.keys(), ...places.keys()]))
    mark(PREVIEWED, places.keys())
  }

  return {
    show,
    clear: (): void => show([]),
    marksOf,
  }
}

export type Ghosts = ReturnType<typeof createGhosts>
