import { html } from '#core/text/html'
import { shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { far, type Point } from '../../model/wire-path'
import type { Gesture } from '../pointer'
import type { Scene } from '../scene'

export interface Band {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** A smaller band is a click. In window pixels. */
export const SLOP = 4
/** The point of a block that has to lie in the band, from the block's corner. */
const HANDLE = { x: 100, y: 40 }

const ALIGN = html`<strong>TIP</strong> Press <kbd>H</kbd> or <kbd>V</kbd> to align blocks, <kbd>G</kbd> to group them.`

/** Selects the blocks in a band that is drawn with the right button on empty canvas. */
export function createRubberBand(
  scene: Pick<Scene, 'blocks'>,
  { selection, canEdit, setHelpText }: Pick<Foundation, 'selection' | 'canEdit' | 'setHelpText'>,
) {
  /** The band while it is drawn, in canvas pixels. */
  const band = shallowRef<Band | null>(null)
  /** The band that was drawn last. */
  const recentSelectionGrid = shallowRef<Band | null>(null)

  const gesture: Gesture = ({ event, place, point: from, head, pin }) => {
    if (event.button !== 2) return null
    // The selection stays if a menu may come for it: with several blocks, or at a press on a head or pin.
    const isKept = canEdit() && (selection.activeActions.size > 1 || head || pin)
    if (!isKept) selection.select([])
    return {
      holdsView: true,
      move: ({ point }) => void (band.value = bandOf(from, point)),
      release({ event: { type }, point, place: end }) {
        band.value = null
        if (type === 'pointercancel') return
        if (far(end, place) <= SLOP) return
        const { x, y, width, height } = (recentSelectionGrid.value = bandOf(from, point))
        const isCaught = (at: Point) => at.x >= x && at.x <= x + width && at.y >= y && at.y <= y + height
        const caught = [...scene.blocks.values()].filter(
          (block) => !block.record.is_removed && isCaught({ x: block.x + HANDLE.x, y: block.y + HANDLE.y }),
        )
        selection.select(caught.map(({ guid }) => guid))
        if (caught.length > 1 && canEdit()) setHelpText(ALIGN, { tip: 'align_group_blocks' })
      },
    }
  }
  return { band, recentSelectionGrid, gesture }
}

const bandOf = (from: Point, to: Point): Band => ({
  x: Math.min(from.x, to.x),
  y: Math.min(from.y, to.y),
  width: Math.abs(to.x - from.x),
  height: Math.abs(to.y - from.y),
})
