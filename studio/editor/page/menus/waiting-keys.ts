import { keyName } from '#libs/key-name'
import { beginOf } from '#libs/letters'
import { isKeyboardFree } from '../../ground/unseen-field'
import { TEXT, type Key } from './press-key'

/** A key to press, or another task that has its turn among the keys. */
export type Step = Key | (() => unknown)

const OTHERS = [
  'Enter',
  'Tab',
  'Escape',
  'Backspace',
  'Delete',
  'Home',
  'End',
  'ArrowLeft',
  'ArrowRight',
  'ArrowUp',
  'ArrowDown',
]
/** Shortcuts with Ctrl or Cmd that can wait. The effect of all others only the browser itself can have. */
const COMMANDS = 'acdfgpsvxyz'

/** Keys that lead to a place for text. */
export const BEFORE_TEXT = ['Enter', 'Tab']
/** Keys that lead away from a value. */
export const AFTER_TEXT = ['Escape', 'Tab']

export const isCommand = ({ ctrlKey, metaKey }: Key): boolean => ctrlKey || metaKey
/** The key of a character that another program types is a NUL. The browser then writes the right one into the field. */
const isLetter = (key: Key): boolean => key.key.length === 1 && key.key !== '\0' && !isCommand(key)
export const isText = (key: Key): boolean => key.key === TEXT.key || isLetter(key)
/** Whether a key moves or zooms the view. */
export const isView = (key: Key): boolean => key.key.startsWith('Arrow') || (isCommand(key) && '-+='.includes(key.key))
export const canWait = (key: Key): boolean =>
  OTHERS.includes(key.key) || isLetter(key) || (isCommand(key) && COMMANDS.includes(keyName(key)))

export const isOneOf = (keys: readonly string[], step?: Step): boolean =>
  typeof step === 'object' && keys.includes(step.key)

/**
 * Whether something takes a typed text: a field or a list. The space bar also presses pins and buttons. A dialog that
 * covers the page, as the settings do, takes none outside its fields.
 */
export const isTaken = (text: Key): boolean =>
  !isKeyboardFree() &&
  (text.key === ' ' || document.activeElement!.closest('input, textarea, [role="dialog"]:not([aria-modal])') !== null)

/** What the keys would have written. */
export function textOf(steps: readonly Step[]): string {
  let text = ''
  for (const step of steps) {
    if (typeof step === 'function' || BEFORE_TEXT.includes(step.key)) text += '\n'
    else if (step.key === 'Backspace') text = beginOf(text, text.length - 1)
    else if (isText(step) || step.text) text += step.text ?? step.key
  }
  return text.trim()
}
