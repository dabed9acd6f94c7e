/**
 * A key that is held down says the same again and again. Enter presses a button, or sends a form, once: what has come up
 * under it meanwhile was not meant.
 */
export function pressOnce(page: Pick<Window, 'addEventListener'>): void {
  const isPressed = ({ key, repeat, target }: KeyboardEvent) =>
    repeat && key === 'Enter' && target instanceof Element && target.closest('button, a[href], input')
  page.addEventListener('keydown', (event) => isPressed(event) && event.preventDefault(), true)
}
