import { keyName } from '#libs/key-name'

/** Opens and closes the panel beside the pages: Ctrl+J, on a Mac also with the command key. */
export const isPanelKey = (event: KeyboardEvent): boolean =>
  (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && keyName(event) === 'j'
