import { keyName } from '#libs/key-name'

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>

const isShortcut = ({ ctrlKey, metaKey, shiftKey, altKey }: KeyPress) => (ctrlKey || metaKey) && shiftKey && !altKey

export const isSwitcherToggle = (event: KeyPress): boolean => isShortcut(event) && keyName(event) === 'k'

/** By the key's place, because Shift turns digits into other characters. -1: another key. */
export const switcherDigitIndex = (event: KeyPress): number =>
  isShortcut(event) && /^Digit[1-9]$/.test(event.code) ? Number(event.code.at(-1)) - 1 : -1

export const isSwitcherKey = (event: KeyPress): boolean => isSwitcherToggle(event) || switcherDigitIndex(event) >= 0
