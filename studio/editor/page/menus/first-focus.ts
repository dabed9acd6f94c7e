import { isComposing, isKeyboardFree } from '../../ground/unseen-field'

/** Blocks get their elements one after another: the field may take a moment to come. */
const LOOK_MS = 100
const LOOKS = 10

/** What a new block asks for takes the keyboard, but for a word that is being written: that ends first. */
export function createFirstFocus(page: Document = document) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0

  function stop(): void {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    timer = undefined
  }

  /** Only a frame can have brought something, and on a slow computer one may take seconds. */
  function later(take: () => void): void {
    stop()
    const look = () => {
      timer = undefined
      takeKeyboard(take)
    }
    timer = setTimeout(() => (frame = requestAnimationFrame(look)), LOOK_MS)
  }
  const takeKeyboard = (take: () => void): void => (isComposing(page) ? later(take) : take())

  /** Into the block's value, unless the operator has the keyboard elsewhere by then. */
  function focusFieldAtAction(guid: string, looks = LOOKS): void {
    later(() => {
      const field = page.getElementById(`input-${guid}`)
      if (!field && looks > 1) focusFieldAtAction(guid, looks - 1)
      else if (field && isKeyboardFree(page)) field.focus({ preventScroll: true })
    })
  }

  return { takeKeyboard, focusFieldAtAction, isLooking: () => timer !== undefined, dispose: stop }
}
