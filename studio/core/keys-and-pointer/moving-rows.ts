import { watch } from 'vue'
import { isFurtherPress } from './second-press'

/** How long it takes the operator to see that the rows under the pointer have moved. */
const UNSEEN_MS = 500

/**
 * Guards buttons that act at once, in rows that move up when one goes. The returned test tells whether a press was
 * meant for the row that it hit. The second press of a double click was not, nor was one just after the rows moved.
 * Presses by keyboard have no `detail` and always count, as the focus moves along with its row.
 */
export function useMovingRows(keys: () => readonly string[] | undefined): (press: MouseEvent) => boolean {
  let movedAt = 0
  watch(
    () => keys()?.join('\n'),
    (_, before) => void (before && (movedAt = Date.now())),
  )
  return (press) => press.detail === 0 || (!isFurtherPress(press) && Date.now() - movedAt >= UNSEEN_MS)
}
