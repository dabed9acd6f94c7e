/** Sends all moves of the pointer to the pressed element until the release, wherever it goes. */
export function holdPointer(press: PointerEvent, move: (event: PointerEvent) => void, end = () => {}): void {
  press.preventDefault()
  const element = press.currentTarget as HTMLElement
  const hold = new AbortController()
  const release = () => {
    hold.abort()
    end()
  }
  element.setPointerCapture(press.pointerId)
  element.addEventListener('pointermove', move, { signal: hold.signal })
  element.addEventListener('lostpointercapture', release, { signal: hold.signal })
}
