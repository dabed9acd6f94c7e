import { keyName } from '#libs/key-name'
import { nextTick } from 'vue'
import type { Lifetime } from '../lifetime'
import type { Selection } from '../selection'
import { createUnseenField, isKeyboardFree } from '../unseen-field'
import { loseTyped } from '../use-typed'
import { pressKey, TEXT, type Key } from './press-key'

export interface TypedAheadOptions {
  lifetime: Lifetime
  selection: Pick<Selection, 'activeActions' | 'select'>
  /** Something has opened, or is about to, that will take the keyboard. */
  isDue(): boolean
  /** Ends once all blocks in view have their elements: Tab goes there. */
  settled(): Promise<void>
  /** The operator holds something with the mouse. */
  isDragging(): boolean
  /** Puts the keyboard into the value of a block that has one. */
  focusValue(guid: string): void
}

/** A key to press, or something else that has its turn. */
type Step = Key | (() => unknown)

const LOOK_MS = 30
const LOOKS = 40
/** A press that goes no further is a click. */
const CLICK_REACH = 5

const OTHERS = [
  ...['Enter', 'Tab', 'Escape', 'Backspace', 'Delete', 'Home', 'End'],
  ...['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'],
]
/** With Ctrl or Cmd. What the browser does with others, only it can do. */
const COMMANDS = 'acdfgpsvxyz'

const isCommand = ({ ctrlKey, metaKey }: Key): boolean => ctrlKey || metaKey
const isLetter = (key: Key): boolean => key.key.length === 1 && !isCommand(key)
const isView = (key: Key): boolean => key.key.startsWith('Arrow') || (isCommand(key) && '-+='.includes(key.key))
const isKnown = (key: Key): boolean =>
  OTHERS.includes(key.key) || isLetter(key) || (isCommand(key) && COMMANDS.includes(keyName(key)))

/**
 * Whoever knows the way types on while a block is still on its way: its value, what it asks for, the next blocks. So all
 * keys wait, and are pressed in their order, each once the page has come to where it was meant for.
 */
export function createTypedAhead(options: TypedAheadOptions) {
  const { lifetime, selection, isDue, settled, isDragging, focusValue } = options
  let steps: Step[] = []
  let isRunning = false
  let isPressing = false
  const pressed = new WeakSet<Event>()
  /** Where the operator has gone with the mouse meanwhile. What they type there is meant for it. */
  let place: Element | null = null

  /** What takes the keyboard gets the keys that wait at once, before any that the browser itself writes there. */
  let goOn = () => {}
  lifetime.listen(window, 'focusin', () => goOn())
  const pause = () => new Promise<void>((resolve) => void lifetime.after(LOOK_MS, (goOn = resolve)))

  const catcher = createUnseenField('Text for the new block', (text) => steps.push({ ...TEXT, text }))
  function catchTexts(): void {
    if (isKeyboardFree()) catcher.begin()
  }
  lifetime.own(catcher.end)

  /**
   * What opens takes the keyboard a moment later. A list that still finds out what Enter takes is about to close, and a
   * word that is being written is about to come.
   */
  async function opened(): Promise<void> {
    await nextTick()
    const isBusy = () => document.activeElement?.closest('[aria-busy="true"]')
    for (let look = 0; isBusy() || (look < LOOKS && isDue()); look++) {
      catchTexts()
      await pause()
    }
  }

  /** What they were meant for isn't there, so they mean nothing else. */
  function dropKeys(until = ''): void {
    const end = steps.findIndex((step) => typeof step === 'function' || step.key === until)
    steps.splice(0, end < 0 ? steps.length : end)
    if (!steps.length) loseTyped()
  }

  function press(key: Key): void {
    const [next] = steps
    const isText = key.key === TEXT.key || (isLetter(key) && typeof next === 'object' && isLetter(next))
    // The block takes no text; Escape was to end it.
    if (catcher.element.isConnected) catcher.end()
    if (isText && isKeyboardFree()) return dropKeys('Escape')
    isPressing = true
    pressKey(key, (event) => void pressed.add(event))
    isPressing = false
  }

  async function run(): Promise<void> {
    if (isRunning) return
    isRunning = true
    for (let step = steps.shift(); step; step = steps.shift()) {
      if (typeof step === 'function') await step()
      else {
        if (step.key === 'Tab') await settled()
        press(step)
      }
      await opened()
    }
    catcher.end()
    isRunning = false
    place = null
  }

  /** Until then all keys wait. Those after it go to the block that has come; null: none has. */
  function waitFor(coming: Promise<string | null | void>): void {
    async function wait(): Promise<void> {
      await nextTick()
      catchTexts()
      const guid = await coming
      if (guid === null) return void (steps.length && dropKeys())
      await opened()
      const isElsewhere = () => isDragging() || place?.contains(document.activeElement)
      if (!isElsewhere()) return
      while (isElsewhere()) await pause()
      if (!guid || !steps.length) return
      selection.select([guid])
      focusValue(guid)
    }
    // What a key has begun comes before the keys after it.
    if (isPressing) steps.unshift(wait)
    else steps.push(wait)
    void run()
  }

  /** Blocks are pasted too, and they are in no clipboard of the browser's. */
  function paste(event: ClipboardEvent): void {
    if (!isRunning || isTheirs(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    steps.push({ ...TEXT, key: 'v', ctrlKey: true, text: event.clipboardData?.getData('text/plain') ?? '' })
  }
  lifetime.listen(window, 'paste', paste, { capture: true })

  const isTheirs = ({ target }: Event) => place?.contains(target as Element) ?? false

  function keydown(event: KeyboardEvent): void {
    const { key, code, shiftKey, ctrlKey, metaKey, altKey, isComposing, repeat } = event
    if (!isRunning || pressed.has(event) || isTheirs(event) || altKey || isComposing) return
    // The event with the text follows.
    if (isCommand(event) && keyName(event) === 'v') return event.stopImmediatePropagation()
    const isAtOnce = isView(event) && !steps.length && isKeyboardFree()
    if (!isAtOnce && !isKnown(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const typed = { key, code, shiftKey, ctrlKey, metaKey }
    if (isAtOnce) pressKey(typed, (event) => void pressed.add(event), document.body)
    else if (key !== 'Enter' || !repeat) steps.push(typed)
  }
  lifetime.listen(window, 'keydown', keydown, { capture: true })

  /** Where the mouse went down, and what was selected then. */
  let before = { x: 0, y: 0, selected: '' }
  const selectedNow = () => [...selection.activeActions]
  function pointerdown({ clientX: x, clientY: y }: PointerEvent): void {
    before = { x, y, selected: selectedNow().join() }
  }
  async function pointerup({ clientX, clientY, button }: PointerEvent): Promise<void> {
    const isClick = button === 0 && Math.hypot(clientX - before.x, clientY - before.y) < CLICK_REACH
    if (!isRunning) return
    await nextTick()
    place = isKeyboardFree() ? null : (document.activeElement!.closest('[role="dialog"]') ?? document.activeElement)
    if (place) return
    catchTexts()
    const selected = selectedNow()
    if (!isClick && selected.join() === before.selected) return
    // It has its turn too: the keys after it are meant for what is selected now.
    steps.push(() => {
      ;(document.activeElement as HTMLElement).blur()
      selection.select(selected)
    })
  }
  lifetime.listen(window, 'pointerdown', pointerdown, { capture: true })
  lifetime.listen(window, 'pointerup', pointerup)

  return { waitFor }
}
