import { nextTick, watch, type Ref } from 'vue'
import type { Lifetime } from '../lifetime'
import { loseTyped } from '../use-typed'

export interface TypedAheadOptions {
  lifetime: Lifetime
  /** A block was chosen and doesn't stand on the canvas yet. */
  isAwaited: Readonly<Ref<boolean>>
  /** The list in which it was chosen has gone. */
  isComing: Readonly<Ref<boolean>>
  /** Something has opened, or is about to, that takes the keyboard. */
  isDue(): boolean
}

const LOOK_MS = 30
const LOOKS = 40

/** A key, or a text that no single key makes. */
interface Held extends Pick<KeyboardEvent, 'key' | 'shiftKey' | 'ctrlKey' | 'metaKey'> {
  readonly text?: string
}

const TEXT = { key: 'Unidentified', shiftKey: false, ctrlKey: false, metaKey: false }
const EDITING = ['Enter', 'Backspace', 'Delete']

const isLetter = ({ key, ctrlKey, metaKey }: Held): boolean => key.length === 1 && !ctrlKey && !metaKey
const isPaste = ({ ctrlKey, metaKey, altKey, key }: KeyboardEvent): boolean =>
  (ctrlKey || metaKey) && !altKey && key.toLowerCase() === 'v'

const FIELD = 'input:not([type="checkbox"]), textarea'
const isField = (target: EventTarget | null): target is HTMLInputElement | HTMLTextAreaElement =>
  target instanceof HTMLElement && target.matches(FIELD)

/** A field may refuse characters. */
function write(field: HTMLElement, data: string): void {
  const event = new InputEvent('beforeinput', { data, inputType: 'insertText', bubbles: true, cancelable: true })
  if (field.dispatchEvent(event)) document.execCommand('insertText', false, data)
}

/**
 * What is typed while a chosen block is on its way is meant for it: for its value, for what it asks, for the list of
 * the next one. The keys wait until it is there.
 */
export function createTypedAhead({ lifetime, isAwaited, isComing, isDue }: TypedAheadOptions): void {
  let held: Held[] = []
  let isPressing = false
  const pressed = new WeakSet<Event>()

  /** Only in a field does the browser put accents on letters, compose words, and paste. */
  const catcher = document.createElement('textarea')
  catcher.ariaLabel = 'Text for the new block'
  catcher.inputMode = 'none'
  catcher.style.cssText = 'position: fixed; top: 0; left: 0; width: 1px; height: 1px; opacity: 0; pointer-events: none'
  function catchTexts(): void {
    if (!isComing.value || document.activeElement !== document.body) return
    document.body.append(catcher)
    catcher.focus({ preventScroll: true })
  }
  function takeText(): void {
    if (catcher.value) held.push({ ...TEXT, text: catcher.value })
    catcher.value = ''
  }
  function endCatching(): void {
    catcher.blur()
    takeText()
    catcher.remove()
  }
  catcher.addEventListener('compositionend', takeText)
  catcher.addEventListener('input', (event) => (event as InputEvent).isComposing || takeText())
  lifetime.own(watch(isComing, catchTexts, { flush: 'post' }))
  lifetime.own(endCatching)

  /** Blocks are pasted too, and they are in no clipboard of the browser's. */
  function paste(event: ClipboardEvent): void {
    if (!isAwaited.value || (isField(event.target) && !isOwn(event.target))) return
    event.preventDefault()
    held.push({ ...TEXT, key: 'v', ctrlKey: true, text: event.clipboardData?.getData('text/plain') ?? '' })
  }
  lifetime.listen(window, 'paste', paste, { capture: true })

  /** Whoever types elsewhere has gone on to something else. */
  const isOwn = (field: Element) => field === catcher || field.closest('.add-block') !== null

  function press({ key, shiftKey, ctrlKey, metaKey, text }: Held): void {
    const target = document.activeElement ?? document.body
    if (text !== undefined && isField(target)) return write(target, text)
    const event = new KeyboardEvent('keydown', { key, shiftKey, ctrlKey, metaKey, bubbles: true, cancelable: true })
    pressed.add(event)
    // What the browser does with a key, it does only for real ones.
    if (!target.dispatchEvent(event) || !isField(target)) return
    if (key === 'Backspace') document.execCommand('delete')
    else if (key === 'Delete') document.execCommand('forwardDelete')
    else if (ctrlKey || metaKey) document.execCommand(shiftKey ? 'redo' : 'undo')
    else if (key !== 'Enter') write(target, key)
    else if (target instanceof HTMLInputElement) target.form?.requestSubmit()
    else document.execCommand('insertLineBreak')
  }

  const hasKeyboard = () => document.activeElement !== document.body
  const pause = () => new Promise<void>((resolve) => void lifetime.after(LOOK_MS, resolve))

  /** What opens takes the keyboard a moment later. */
  async function opened(): Promise<void> {
    await nextTick()
    for (let look = 0; look < LOOKS && isDue() && !hasKeyboard(); look++) await pause()
  }

  async function pressHeld(): Promise<void> {
    if (isPressing) return
    isPressing = true
    await opened()
    while (held.length && !isAwaited.value) {
      const next = held.shift()!
      const isText =
        next.key === 'Backspace' || next.key === TEXT.key || (isLetter(next) && held[0] && isLetter(held[0]))
      if (isText && !hasKeyboard()) {
        // Text, and the block takes none: no commands either.
        held = []
        loseTyped()
      } else press(next)
      await opened()
    }
    isPressing = false
  }
  lifetime.own(watch(isAwaited, (is) => void (is || (endCatching(), pressHeld()))))

  function keydown(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey, isComposing, repeat, target } = event
    if (pressed.has(event) || !(isAwaited.value || isPressing)) return
    if (key === 'Escape') held = []
    if (!isPressing && isField(target) && !isOwn(target)) return
    if (isAwaited.value && isPaste(event)) return event.stopImmediatePropagation()
    const isCommand = (ctrlKey || metaKey) && !altKey && key.length === 1
    if (isCommand && key.toLowerCase() === 'z') {
      // The newest step is the block that is on its way.
      held.push(event)
      event.preventDefault()
      return event.stopImmediatePropagation()
    }
    if (target === catcher && (isCommand || key === 'Tab')) {
      // It is meant for the page.
      endCatching()
      event.preventDefault()
      event.stopImmediatePropagation()
      press(event)
      return catchTexts()
    }
    const isText = isLetter(event) || EDITING.includes(key)
    if (!isText || ctrlKey || metaKey || altKey || isComposing) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (key !== 'Enter' || !repeat) held.push(event)
  }
  lifetime.listen(window, 'keydown', keydown, { capture: true })
  lifetime.listen(window, 'pointerdown', () => void (held = []), { capture: true })
}
