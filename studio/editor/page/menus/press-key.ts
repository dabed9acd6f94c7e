import { tabStops } from '#core/keys-and-pointer/tab-stops'
import { keyName } from '#libs/key-name'

export interface Key extends Pick<KeyboardEvent, 'key' | 'code' | 'shiftKey' | 'ctrlKey' | 'metaKey'> {
  /** The text for a field, if it isn't that of the key. */
  readonly text?: string
}

/** Stands for text that no single key makes. */
export const TEXT = { key: 'Unidentified', code: '', shiftKey: false, ctrlKey: false, metaKey: false }

const FIELD = 'input:not([type="checkbox"]), textarea'

const MOVES: Readonly<Record<string, readonly [by: string, unit: string, withCommand: string]>> = {
  ArrowLeft: ['backward', 'character', 'word'],
  ArrowRight: ['forward', 'character', 'word'],
  ArrowUp: ['backward', 'line', 'paragraph'],
  ArrowDown: ['forward', 'line', 'paragraph'],
  Home: ['backward', 'lineboundary', 'documentboundary'],
  End: ['forward', 'lineboundary', 'documentboundary'],
}
const FIELD_COMMANDS: Readonly<Record<string, string>> = { a: 'selectAll', c: 'copy', x: 'cut', y: 'redo', z: 'undo' }
const DELETES: Readonly<Record<string, readonly [command: string, by: string]>> = {
  Backspace: ['delete', 'backward'],
  Delete: ['forwardDelete', 'forward'],
}

const isField = (target: EventTarget | null): target is HTMLInputElement | HTMLTextAreaElement =>
  target instanceof HTMLElement && target.matches(FIELD)

/** Writes text into a field, which may refuse characters. */
function write(field: HTMLElement, data: string): void {
  const event = new InputEvent('beforeinput', { data, inputType: 'insertText', bubbles: true, cancelable: true })
  if (field.dispatchEvent(event)) document.execCommand('insertText', false, data)
}

function editField(field: HTMLInputElement | HTMLTextAreaElement, pressed: Key): void {
  const { key, shiftKey, ctrlKey, metaKey } = pressed
  const isCommand = ctrlKey || metaKey
  const move = MOVES[key]
  const deleting = DELETES[key]
  const caret = getSelection()!
  if (move) caret.modify(shiftKey ? 'extend' : 'move', move[0], move[isCommand ? 2 : 1])
  else if (deleting) {
    if (isCommand && field.selectionStart === field.selectionEnd) caret.modify('extend', deleting[1], 'word')
    document.execCommand(deleting[0])
  } else if (isCommand) document.execCommand(shiftKey ? 'redo' : (FIELD_COMMANDS[keyName(pressed)] ?? ''))
  else if (key.length === 1) write(field, key)
  else if (key !== 'Enter') return
  else if (field instanceof HTMLInputElement) field.form?.requestSubmit()
  else document.execCommand('insertLineBreak')
}

function goOn(from: Element, by: 1 | -1): void {
  const stops = tabStops(document, from)
  stops.at((stops.indexOf(from as HTMLElement) + by) % stops.length)?.focus()
}

/** Presses a key for the operator. The browser acts on real keys only, so its part is done here too. */
export function pressKey(
  key: Key,
  made: (event: KeyboardEvent) => void,
  target = document.activeElement ?? document.body,
): void {
  if (key.text !== undefined && isField(target)) return write(target, key.text)
  const event = new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true })
  made(event)
  if (target.dispatchEvent(event)) {
    if (key.key === 'Tab') goOn(target, key.shiftKey ? -1 : 1)
    else if (isField(target)) editField(target, key)
    else if (['Enter', ' '].includes(key.key) && target.matches('button, a, input')) (target as HTMLElement).click()
  }
  const end = document.activeElement ?? document.body
  end.dispatchEvent(new KeyboardEvent('keyup', { ...key, bubbles: true }))
}
