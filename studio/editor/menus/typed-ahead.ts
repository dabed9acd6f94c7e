import { nextTick, watch, type Ref } from 'vue'
import type { Lifetime } from '../lifetime'
import { loseTyped } from '../use-typed'

export interface TypedAheadOptions {
  lifetime: Lifetime
  /** A block was chosen and doesn't stand on the canvas yet. */
  isAwaited: Readonly<Ref<boolean>>
  /** Something has opened, or is about to, that takes the keyboard. */
  isDue(): boolean
}

const LOOK_MS = 30
const LOOKS = 40

const isLetter = ({ key }: KeyboardEvent): boolean => key.length === 1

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
export function createTypedAhead({ lifetime, isAwaited, isDue }: TypedAheadOptions): void {
  let held: KeyboardEvent[] = []
  let isPressing = false
  const pressed = new WeakSet<Event>()

  function press({ key, shiftKey }: KeyboardEvent): void {
    const target = document.activeElement ?? document.body
    const event = new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true })
    pressed.add(event)
    // What the browser does with a key, it does only for real ones.
    if (!target.dispatchEvent(event) || !isField(target)) return
    if (key === 'Backspace') document.execCommand('delete')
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
      const isText = next.key === 'Backspace' || (isLetter(next) && held[0] && isLetter(held[0]))
      if (isText && !hasKeyboard()) {
        // Text, and the block takes none: no commands either.
        held = []
        loseTyped()
      } else press(next)
      await opened()
    }
    isPressing = false
  }
  lifetime.own(watch(isAwaited, (is) => void (is || pressHeld())))

  function keydown(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey, isComposing, repeat, target } = event
    if (pressed.has(event) || !(isAwaited.value || isPressing)) return
    if (key === 'Escape') held = []
    const isText = isLetter(event) || key === 'Enter' || key === 'Backspace'
    if (!isText || ctrlKey || metaKey || altKey || isComposing) return
    // The operator has gone on to something else.
    if (!isPressing && isField(target) && !target.closest('.add-block')) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (key !== 'Enter' || !repeat) held.push(event)
  }
  lifetime.listen(window, 'keydown', keydown, { capture: true })
  lifetime.listen(window, 'pointerdown', () => void (held = []), { capture: true })
}
