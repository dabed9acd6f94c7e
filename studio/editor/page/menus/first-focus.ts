import { isComposing, isKeyboardFree } from '../../ground/unseen-field'

/** The field may take a moment to appear, since blocks get their elements one after another. */
const LOOK_MS = 100
const LOOKS = 10

/** Gives the keyboard to what a new block asks for. If the operator is composing a word, that ends first. */
export function createFirstFocus(page: Document = document) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0

  function stop(): void {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    timer = undefined
  }

  /** Looks again after the next frame, since nothing appears before. On a slow computer a frame may take seconds. */
  function later(take: () => void): void {
    stop()
    const look = () => {
      timer = undefined
      takeKeyboard(take)
    }
    timer = setTimeout(() => (frame = requestAnimationFrame(look)), LOOK_MS)
  }
  const takeKeyboard = (take: () => void): void => (isComposing(page) ? later(take) : take())

  const fieldOf = (guid: string) => page.getElementById(`input-${guid}`) ?? page.getElementById(`comment-${guid}`)

  /** Puts the keyboard into a block's field for a value or comment, unless the operator uses it elsewhere by then. */
  function focusFieldAtAction(guid: string, looks = LOOKS): void {
    later(() => {
      const field = fieldOf(guid)
      if (!field && looks > 1) focusFieldAtAction(guid, looks - 1)
      else if (field && isKeyboardFree(page)) field.focus({ preventScroll: true })
    })
  }

  return { takeKeyboard, fieldOf, focusFieldAtAction, isLooking: () => timer !== undefined, dispose: stop }
}
