import type { Canvas } from '../../canvas/canvas'
import type { Point } from '../../model/wire-path'
import { HEAD, USUAL } from '../../canvas/wiring/free-place'
import { glide, goalOf, wayIntoView } from '../pan-into-view'
import { PICKER } from './place'

const NOWHERE = { x: 0, y: 0 }

/** Moves the view to an opened picker, back when it closes, and then to the new block if that is out of sight. */
export function createVisit(
  { camera, stage }: Pick<Canvas, 'camera' | 'stage'>,
  at: Point,
  inset: Point,
  scale: number,
) {
  const view = goalOf(camera)
  const wayTo = (inset: Point, { width, height }: typeof PICKER, zoom: number): Point => {
    const left = view.x + at.x * view.zoom - inset.x * zoom
    const top = view.y + at.y * view.zoom - inset.y * zoom
    return wayIntoView(stage.size, { left, top, right: left + width * zoom, bottom: top + height * zoom })
  }
  const toPicker = wayTo(inset, PICKER, scale * view.zoom)
  const toBlock = wayTo(HEAD, USUAL, view.zoom)
  let isOpen = true
  /** How far the view has gone from where it was. */
  let gone = NOWHERE
  function go(to: Point): void {
    glide(camera, { x: to.x - gone.x, y: to.y - gone.y })
    gone = to
  }

  return {
    arrive: (): void => void (isOpen && go(toPicker)),
    leave(hasBlock: boolean): void {
      isOpen = false
      go(hasBlock ? toBlock : NOWHERE)
    },
    /** Shows the picker once more, because no block came of it. */
    comeBack(): void {
      isOpen = true
      go(toPicker)
    },
  }
}
