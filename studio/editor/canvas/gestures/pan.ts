import { far } from '../../model/wire-path'
import type { Camera } from '../camera'
import type { Gesture } from '../pointer'
import type { Selection } from '../../ground/selection'
import { SLOP } from './move-blocks'

interface PanOptions {
  camera: Pick<Camera, 'view' | 'panViewX'>
  selection: Pick<Selection, 'renderActionsInactive' | 'select'>
  isReadOnly: { readonly value: boolean }
}

/** Pans the canvas with the left or middle button on empty ground. */
export const createPan =
  ({ camera, selection, isReadOnly }: PanOptions): Gesture =>
  ({ event, place, head }) => {
    if (event.button === 2) return null
    if (event.button === 0 && !event.ctrlKey) selection.renderActionsInactive()
    let from = place
    return {
      holdsView: true,
      move({ place: to }) {
        camera.panViewX((from.x - to.x) / camera.view.zoom, (from.y - to.y) / camera.view.zoom)
        from = to
      },
      /** An operator who may not move blocks can still select one by a click. */
      release({ event: { type }, place: to }) {
        const isClick = event.button === 0 && far(to, place) <= SLOP && type !== 'pointercancel'
        if (head && isClick && !isReadOnly.value) selection.select([head])
      },
    }
  }
