import { keyName } from '#libs/key-name'

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>

const isShortcut = ({ ctrlKey, metaKey, shiftKey, altKey }: KeyPress) => (ctrlKey || metaKey) && shiftKey && !altKey

export const isSwitcherToggle = (event: KeyPress): boolean => isShortcut(event) && keyName(event) === 'k'

/** The pressed digit less one, or -1 for another key. It goes by the key's place, as Shift changes the character. */
export const switcherDigitIndex = (event: KeyPress): number =>
  isShortcut(event) && /^Digit[1-9]$/.test(event.code) ? Number(event.code.at(-1)) - 1 : -1

export const isSwitcherKey = (event: KeyPress): boolean => isSwitcherToggle(event) || switcherDigitIndex(event) >= 0
