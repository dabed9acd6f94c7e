/** Lets a held Enter press a button, or send a form, only once. Its repeats would press whatever comes up next. */
export function pressOnce(page: Pick<Window, 'addEventListener'>): void {
  const isPressed = ({ key, repeat, target }: KeyboardEvent) =>
    repeat && key === 'Enter' && target instanceof Element && target.closest('button, a[href], input')
  page.addEventListener('keydown', (event) => isPressed(event) && event.preventDefault(), true)
}
