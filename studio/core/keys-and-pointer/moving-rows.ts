import { watch } from 'vue'

/** So long nobody has seen yet that other rows stand under the pointer. */
const UNSEEN_MS = 500

/**
 * For buttons that act at once, in rows that move up when one goes. The answer tells whether a press was meant for the row
 * that it hit: by the second press of a double click another one has moved there. So it may by the first, when a colleague
 * was at it; the keyboard, whose presses have no `detail`, has moved along.
 */
export function useMovingRows(keys: () => readonly string[] | undefined): (press: MouseEvent) => boolean {
  let movedAt = 0
  watch(
    () => keys()?.join('\n'),
    (_, before) => void (before && (movedAt = Date.now())),
  )
  return ({ detail }) => detail === 0 || (detail === 1 && Date.now() - movedAt >= UNSEEN_MS)
}
