import { keyName } from '#libs/key-name'
import { nextTick } from 'vue'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { Selection } from '../../ground/selection'
import { createUnseenField, isKeyboardFree } from '../../ground/unseen-field'
import { pressKey, TEXT, type Key } from './press-key'

export interface TypedAheadOptions extends Pick<Foundation, 'notify'> {
  lifetime: Lifetime
  selection: Pick<Selection, 'activeActions' | 'select'>
  /** Something has opened, or is about to, that will take the keyboard. */
  isDue(): boolean
  /** The selected block has its element: Tab goes there. */
  isDrawn(): boolean
  /** Ends once all blocks in view have theirs. */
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
/** Whoever presses the next key sooner types on, and has not seen yet what became of the last ones. */
const PAUSE_MS = 400
const LEFT_OUT = 'What you typed ahead was left out: there was no place for it.'
/** A press that goes no further is a click. */
const CLICK_REACH = 5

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
/** With Ctrl or Cmd. What the browser does with others, only it can do. */
const COMMANDS = 'acdfgpsvxyz'

/** They lead to where the next text goes. */
const BEFORE_TEXT = ['Enter', 'Tab']
/** They lead away from a value. */
const AFTER_TEXT = ['Escape', 'Tab']

const isCommand = ({ ctrlKey, metaKey }: Key): boolean => ctrlKey || metaKey
const isLetter = (key: Key): boolean => key.key.length === 1 && !isCommand(key)
const isText = (key: Key): boolean => key.key === TEXT.key || isLetter(key)
const isView = (key: Key): boolean => key.key.startsWith('Arrow') || (isCommand(key) && '-+='.includes(key.key))
const isKnown = (key: Key): boolean =>
  OTHERS.includes(key.key) || isLetter(key) || (isCommand(key) && COMMANDS.includes(keyName(key)))

const isOneOf = (keys: readonly string[], step?: Step): boolean => typeof step === 'object' && keys.includes(step.key)

/** Whether a text has a place: a list takes it wherever the keyboard is in it. The space bar also presses pins and buttons. */
const isTaken = (text: Key): boolean =>
  !isKeyboardFree() &&
  (text.key === ' ' || document.activeElement!.closest('input, textarea, [role="dialog"]') !== null)

/**
 * Whoever knows the way types on while a block is still on its way: its value, what it asks for, the next blocks. So all
 * keys wait, and are pressed in their order, each once the page has come to where it was meant for.
 */
export function createTypedAhead(options: TypedAheadOptions) {
  const { lifetime, notify, selection, isDue, isDrawn, settled, isDragging, focusValue } = options
  const steps: Step[] = []
  let isRunning = false
  let isPressing = false
  /** Letters are no commands now: they are meant for the new block, or for the list of the next one. */
  let isTextDue = false
  /** When the operator pressed a key, or could first see what became of the last ones. */
  let typedAt = -Infinity
  const isTyping = () => performance.now() - typedAt < PAUSE_MS
  const pressed = new WeakSet<Event>()
  /** Where the operator has gone with the mouse meanwhile. What they type there is meant for it. */
  let place: Element | null = null

  /** What takes the keyboard gets the keys that wait at once, before any that the browser itself writes there. */
  let goOn = () => {}
  lifetime.listen(window, 'focusin', () => goOn())
  /** Only a frame can have brought something, and on a slow computer one may take seconds. */
  const pause = () =>
    new Promise<void>((resolve) => {
      goOn = resolve
      lifetime.after(LOOK_MS, () => requestAnimationFrame(() => resolve()))
    })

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

  /** What they were meant for isn't there, so they mean nothing, and neither does what the operator still types. */
  async function dropKeys(ends: readonly string[] = []): Promise<void> {
    let holder: HTMLElement | null = null
    let dropped = 0
    for (;;) {
      // The list is open again, and the operator corrects what found nothing.
      if (holder && !dropped && isOneOf(['Backspace'], steps[0])) break
      const end = steps.findIndex((step) => typeof step === 'function' || isOneOf(ends, step))
      dropped += steps.splice(0, end < 0 ? steps.length : end).length
      if (end >= 0 || place || !isTyping()) break
      // A list that is open again would take accents and composed words.
      if (!isKeyboardFree()) holder = document.activeElement as HTMLElement
      catcher.begin()
      await pause()
    }
    if (isKeyboardFree()) holder?.focus({ preventScroll: true })
    if (dropped) notify({ text: LEFT_OUT, tone: 'yellow', id: 'typed-ahead' })
  }

  async function press(key: Key): Promise<void> {
    if (isText(key) && isTextDue && !isTaken(key)) {
      steps.unshift(key)
      return dropKeys(AFTER_TEXT)
    }
    isTextDue = BEFORE_TEXT.includes(key.key)
    isPressing = true
    // The unseen field keeps the keyboard until somebody takes it: each move may tear an accent from its letter.
    pressKey(key, (event) => void pressed.add(event), isKeyboardFree() ? document.body : undefined)
    isPressing = false
  }

  async function run(): Promise<void> {
    if (isRunning) return
    isRunning = true
    while (steps.length || (isTextDue && isTyping() && !isTaken(TEXT))) {
      const step = steps.shift()
      if (!step) await pause()
      else if (typeof step === 'function') await step()
      else {
        // From a field it goes on at once: the next accent would be written there.
        if (step.key === 'Tab' && isKeyboardFree()) await settled()
        await press(step)
      }
      await opened()
    }
    catcher.end()
    isRunning = isTextDue = false
    place = null
  }

  /** Until then all keys wait. Those after it go to the block that has come; null: none has. */
  function waitFor(coming: Promise<string | null | void>): void {
    async function wait(): Promise<void> {
      const guid = await coming
      typedAt = performance.now()
      if (guid === null) return dropKeys()
      isTextDue = Boolean(guid)
      await opened()
      const isElsewhere = () => isDragging() || place?.contains(document.activeElement)
      if (!isElsewhere()) return
      while (isElsewhere()) await pause()
      if (!guid || !steps.length) return
      selection.select([guid])
      focusValue(guid)
    }
    // At once: the next key may be an accent.
    catchTexts()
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
    if (pressed.has(event) || isTheirs(event)) return
    // It would lead away from the canvas, and the next key would press something there.
    const isEarly = key === 'Tab' && !isCommand(event) && isKeyboardFree() && !isDrawn()
    if (!isRunning && !isEarly) return
    typedAt = performance.now()
    if (altKey || isComposing) return
    // The event with the text follows.
    if (isCommand(event) && keyName(event) === 'v') return event.stopImmediatePropagation()
    const isAtOnce = isView(event) && !steps.length && isKeyboardFree()
    if (!isAtOnce && !isKnown(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const typed = { key, code, shiftKey, ctrlKey, metaKey }
    if (isAtOnce) pressKey(typed, (event) => void pressed.add(event), document.body)
    else if (key !== 'Enter' || !repeat) steps.push(typed)
    if (!isEarly) return
    catchTexts()
    void run()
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
    isTextDue = false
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
  // Whoever uses the mouse has seen what there is. A list that this opens gets the next keys.
  for (const type of ['pointerdown', 'pointerup'])
    lifetime.listen(window, type, () => void (typedAt = -Infinity), { capture: true })
  lifetime.listen(window, 'pointerup', pointerup)

  return { waitFor }
}
