/** The value of a tap directive: a function, and the arguments that it gets before the event. */
export interface TapEntry {
  fn?: (...args: never[]) => unknown
  args?: readonly unknown[]
}
export type TapHandler = TapEntry | readonly TapEntry[] | null | undefined

export type TapKind = 'tap' | 'tapDown' | 'contextmenu'

/** An element keeps its handlers itself, so that one listener on the window serves every element of the page. */
export interface TapElement extends Element {
  [handlers: `_${string}`]: TapHandler
}

/** Calls the handlers that fit the held keys, on the nearest element that has some. Answers whether there was one. */
function dispatch(kind: TapKind, event: MouseEvent | TouchEvent): boolean {
  const { altKey, shiftKey, ctrlKey, metaKey } = event
  const pressed = event.target instanceof Element ? event.target : null
  for (let at = pressed as TapElement | null; at; at = at.parentElement as TapElement | null) {
    const withAlt = altKey && at[`_${kind}Alt`]
    if (withAlt && metaKey) return false
    const handlers =
      withAlt || (shiftKey && at[`_${kind}Shift`]) || (!shiftKey && !altKey && !ctrlKey && at[`_${kind}`])
    if (!handlers) continue
    for (const { fn, args = [] } of [handlers].flat() as TapEntry[]) fn?.(...([...args, event] as never[]))
    return true
  }
  return false
}

function onContextMenu(event: MouseEvent): void {
  const pressed = event.target instanceof Element ? event.target : null
  if (pressed?.closest('input, textarea, a') || getSelection()?.toString()) return
  dispatch('contextmenu', event)
  if (!event.ctrlKey) event.preventDefault()
}

let bound = false

export const TapEvents = {
  bind(): void {
    if (bound) return
    bound = true
    if (navigator.userAgent.includes('iPad; ')) {
      // Only a touch that something reacts to is taken: all others must still scroll the page and reach its fields.
      const onTouch = (event: TouchEvent) => void (dispatch('tap', event) && event.preventDefault())
      window.addEventListener('touchstart', onTouch, { passive: false })
    } else {
      window.addEventListener('click', (event) => void dispatch('tap', event))
      window.addEventListener('mousedown', (event) => void dispatch('tapDown', event))
    }
    window.addEventListener('contextmenu', onContextMenu)
  },
}
