import { isFurtherPress } from './second-press'

/** Keeps a double click on a button from selecting a word: the first press may have put text in the button's place. */
export function selectNothingByButtons(page: Pick<Document, 'addEventListener'>): void {
  let isOnButton = false
  const press = (event: MouseEvent) => {
    if (isFurtherPress(event)) return void (isOnButton && event.preventDefault())
    isOnButton = event.target instanceof Element && event.target.closest('button, .btn') !== null
  }
  page.addEventListener('mousedown', press, true)
}
