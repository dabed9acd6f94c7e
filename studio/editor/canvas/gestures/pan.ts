import type { Camera } from '../camera'
import type { Gesture } from '../pointer'
import type { Selection } from '../selection'

/** The left or middle button on empty canvas: the canvas follows the pointer. */
export const createPan =
  (camera: Pick<Camera, 'view' | 'panViewX'>, selection: Pick<Selection, 'renderActionsInactive'>): Gesture =>
  ({ event, place }) => {
    if (event.button === 2) return null
    if (event.button === 0 && !event.ctrlKey) selection.renderActionsInactive()
    let from = place
    return {
      move({ place: to }) {
        camera.panViewX((from.x - to.x) / camera.view.zoom, (from.y - to.y) / camera.view.zoom)
        from = to
      },
      release() {},
    }
  }
