import { keyName } from '#libs/key-name'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { isSecondPress } from '#core/keys-and-pointer/second-press'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { nextTick } from 'vue'
import { offerText } from '../../edits/drafts/typed-texts'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { Selection } from '../../ground/selection'
import { createUnseenField, isKeyboardFree } from '../../ground/unseen-field'
import { pressKey, TEXT, type Key } from './press-key'
import {
  AFTER_TEXT,
  BEFORE_TEXT,
  canWait,
  isCommand,
  isOneOf,
  isTaken,
  isText,
  isView,
  textOf,
  type Step,
} from './waiting-keys'

export interface TypedAheadOptions extends Pick<Foundation, 'notify' | 'userId'> {
  lifetime: Lifetime
  selection: Pick<Selection, 'activeActions' | 'select'>
  /** Whether something has opened, or is about to, that will take the keyboard. */
  isDue(): boolean
  /** Whether the selected block has its element, to which Tab can lead. */
  isDrawn(): boolean
  /** Ends once all blocks in view have their elements. */
  settled(): Promise<void>
  /** Whether the operator holds something with the mouse. */
  isDragging(): boolean
  /** The field for a block's value or comment, once it is drawn. */
  fieldOf(guid: string): Element | null
  /** Puts the keyboard into that field, if the block has one. */
  focusValue(guid: string): void
}

const LOOK_MS = 30
const LOOKS = 40
/** An operator who presses the next key within this time hasn't seen the effect of the last ones. */
const PAUSE_MS = 400
const LEFT_OUT = { text: 'Keys that you pressed ahead were left out.', tone: 'yellow', id: 'typed-ahead' } as const
/** A press that moves less than this is a click. In window pixels. */
const CLICK_REACH = 5

/** Where the operator writes or chooses something. */
const WORKPLACE = 'input, textarea, [role="dialog"], [role="menu"]'

/**
 * Lets operators type ahead while a new block is still being made: its value, its settings, the next blocks. All keys
 * wait, and are pressed in their order as soon as the page has reached the place for which each was meant.
 */
export function createTypedAhead(options: TypedAheadOptions) {
  const { lifetime, notify, selection, isDue, isDrawn, settled, isDragging, fieldOf, focusValue } = options
  /** Under this the text is stored that still waits when the page is loaded anew. */
  const storageKey = scopedStorageKey(ClusterRest.customHost, `typed-ahead_${options.userId()}`)
  const steps: Step[] = []
  /** Keys that had no place. The operator hears of them once they stop typing. */
  const dropped: Step[] = []
  let isRunning = false
  let isPressing = false
  /** Whether letters are text for a new block or the next list. They are no shortcuts then. */
  let isTextDue = false
  /** The time of the last key, or of the moment at which its effect was first visible. */
  let typedAt = -Infinity
  const isTyping = () => performance.now() - typedAt < PAUSE_MS

  let isLeft = false
  /** Waits for good once the page has been left: the keyboard belongs to the next one, whatever still comes. */
  async function here<Result>(wait: Promise<Result>): Promise<Result> {
    const result = await wait
    return isLeft ? new Promise(() => {}) : result
  }

  /** Whether a new block has its turn among the keys. Those behind it are for that block. */
  let isBlocksTurn = false
  /** How many more new blocks have their turn later. */
  let laterBlocks = 0
  /** The block that has come and gets the next waiting keys. */
  let receiver = ''
  const isAtField = () => document.activeElement === fieldOf(receiver)

  /** The element to which the operator has gone with the mouse meanwhile. Keys that are typed there don't wait. */
  let ownPlace: Element | null = null
  function findOwnPlace(): void {
    const { activeElement } = document
    // What is typed into the field for the waiting keys comes after these, unless some are for another block.
    const isForKeys = isAtField() && steps.length > 0 && !laterBlocks
    ownPlace =
      isKeyboardFree() || isForKeys ? null : (activeElement!.closest('[role="dialog"], [role="menu"]') ?? activeElement)
  }
  const isInOwnPlace = ({ target }: Event) => ownPlace?.contains(target as Element) ?? false
  /** Whether the operator is at work there, or holds something with the mouse. */
  const isElsewhere = (): boolean =>
    isDragging() || (ownPlace !== null && ownPlace.matches(WORKPLACE) && ownPlace.contains(document.activeElement))
  function leave(): void {
    if (!isKeyboardFree()) (document.activeElement as HTMLElement).blur()
  }

  /**
   * Whether what takes the keyboard next was opened by the operator, and not by the new block: since they asked for
   * that, they have used the mouse, or a shortcut that doesn't wait.
   */
  let isByOperator = false

  /** Ends the pause when something takes the keyboard: waiting keys come before those that are typed there. */
  let goOn = () => {}
  lifetime.listen(window, 'focusin', ({ target }: FocusEvent) => {
    // What lies outside of the editor opens by a press, or by a key that may not have been heard here.
    isByOperator ||= !(target as Element).closest('.primary-blueprint, .unseen-field')
    // A press sets the caret only after this event.
    if (isByOperator) lifetime.after(0, () => goOn())
    else goOn()
    if (!isBlocksTurn || !isByOperator) return
    findOwnPlace()
    // A field that closes gives the keyboard back to the button that had opened it.
    if (!isElsewhere()) ownPlace = null
  })
  /** Waits for the next frame, since nothing appears before. On a slow computer a frame may take seconds. */
  const pause = () =>
    here(
      new Promise<void>((resolve) => {
        goOn = resolve
        lifetime.after(LOOK_MS, () => requestAnimationFrame(() => resolve()))
      }),
    )

  const catcher = createUnseenField('Text for the new block', (text) => steps.push({ ...TEXT, text }))
  function catchTexts(): void {
    if (isKeyboardFree()) catcher.begin()
  }
  /** Offers the text on the page that follows. */
  function offerNext(text: string): void {
    if (text) void nextTick(() => notify(offerText('ahead', text)))
  }
  const waitingText = () => textOf([...dropped, ...steps])
  lifetime.own(() => {
    isLeft = true
    catcher.end()
    offerNext(waitingText())
  })
  offerNext(sessionStorage.getItem(storageKey) ?? '')
  sessionStorage.removeItem(storageKey)
  lifetime.listen(window, 'pagehide', () => sessionStorage.setItem(storageKey, waitingText()))

  /**
   * Waits until something that opens has taken the keyboard. It also waits for a busy list, which is about to close,
   * and for a word that is still being composed. `isWriting`: a letter was written into a field, which opens nothing.
   * Once the new block's field has the keyboard, a popup of another block is no reason to wait.
   */
  async function opened(isWriting = false): Promise<void> {
    await here(nextTick())
    const isBusy = () => document.activeElement?.closest('[aria-busy="true"]')
    const looks = isWriting ? 0 : LOOKS
    for (let look = 0; isBusy() || (look < looks && isDue() && !isAtField()); look++) {
      catchTexts()
      await pause()
    }
  }

  /** Drops the waiting keys, and those still typed, because the place for which they were meant isn't there. */
  async function dropKeys(ends: readonly string[] = []): Promise<void> {
    let holder: HTMLElement | null = null
    for (;;) {
      // The list is open again, and the operator corrects the text that found nothing.
      if (holder && !dropped.length && isOneOf(['Backspace'], steps[0])) break
      const end = steps.findIndex((step) => typeof step === 'function' || isOneOf(ends, step))
      dropped.push(...steps.splice(0, end < 0 ? steps.length : end))
      if (end >= 0 || ownPlace || !isTyping()) break
      // The unseen field takes the keyboard: a list that is open again would take accents and composed words.
      if (!isKeyboardFree()) holder = document.activeElement as HTMLElement
      catcher.begin()
      await pause()
    }
    if (isKeyboardFree()) holder?.focus({ preventScroll: true })
    const text = textOf(dropped)
    if (dropped.splice(0).length) notify(text ? offerText('ahead', text) : LEFT_OUT)
  }

  /** The keys that were pressed from here. They don't wait again. */
  const pressed = new WeakSet<Event>()
  const pressNow = (key: Key, target?: Element) => pressKey(key, (event) => void pressed.add(event), target)

  async function press(key: Key): Promise<void> {
    if (isText(key) && isTextDue && !isTaken(key)) {
      steps.unshift(key)
      return dropKeys(AFTER_TEXT)
    }
    isTextDue = BEFORE_TEXT.includes(key.key)
    isPressing = true
    // The unseen field keeps the keyboard until something takes it: each change may tear an accent from its letter.
    pressNow(key, isKeyboardFree() ? document.body : undefined)
    isPressing = false
  }

  async function run(): Promise<void> {
    if (isRunning) return
    isRunning = true
    while (steps.length || (isTextDue && isTyping() && !isTaken(TEXT))) {
      const step = steps.shift()
      const isWriting = typeof step === 'object' && isText(step) && isTaken(step)
      if (!step) await pause()
      else if (typeof step === 'function') await step()
      else {
        // In a field Tab isn't delayed, or the next accent would be written there.
        if (step.key === 'Tab' && isKeyboardFree()) await here(settled())
        await press(step)
      }
      await opened(isWriting)
    }
    catcher.end()
    isRunning = isTextDue = false
    ownPlace = null
  }

  /** What new blocks ask for that have come before their turn, by their guids. */
  const early = new Map<string, () => void>()
  /** Lets a new block take the keyboard once the keys for it have their turn, and the operator isn't elsewhere. */
  function inTurn(guid: string, take: () => void): void {
    if (laterBlocks || (isBlocksTurn && isElsewhere())) return void early.set(guid, take)
    isByOperator = false
    if (steps.length && !isTaken(TEXT)) leave()
    take()
  }

  /** Waits for a block, and then gives the keyboard to it, so that it gets the keys behind it. */
  async function receive(coming: Promise<string | null | void>, isAfterOthers: boolean): Promise<void> {
    receiver = ''
    // The menu in which the block was chosen closes first.
    await here(nextTick())
    if (isAfterOthers && !isElsewhere()) leave()
    catchTexts()
    const guid = await here(coming)
    typedAt = performance.now()
    if (guid === null) return dropKeys()
    receiver = guid ?? ''
    isTextDue = Boolean(guid)
    const take = early.get(receiver)
    if (!take) {
      await opened()
      if (!isElsewhere()) return
    }
    while (isElsewhere()) await pause()
    if (!guid || !(take || steps.length)) return
    early.delete(guid)
    if (isAtField()) return
    leave()
    selection.select([guid])
    if (take) take()
    else focusValue(guid)
  }

  /** Lets all keys wait until a block has come, and then go to it. Null: no block came. */
  function waitFor(coming: Promise<string | null | void>): void {
    // If the operator has asked for this block by mouse, the keys that wait already are for another one.
    const isAfterOthers = isRunning && !isPressing
    async function step(): Promise<void> {
      laterBlocks--
      isBlocksTurn = true
      await receive(coming, isAfterOthers)
      isBlocksTurn = false
      if (laterBlocks) return
      for (const take of early.values()) take()
      early.clear()
    }
    laterBlocks++
    isByOperator = false
    // The unseen field takes the keyboard at once, since the next key may be an accent.
    catchTexts()
    // If a waiting key has started this, it comes before the keys after that one.
    if (isPressing) steps.unshift(step)
    else steps.push(step)
    void run()
  }

  /** Lets a paste wait too. It may be about blocks, which aren't in the browser's clipboard. */
  function paste(event: ClipboardEvent): void {
    if (!isRunning || isInOwnPlace(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    steps.push({ ...TEXT, key: 'v', ctrlKey: true, text: event.clipboardData?.getData('text/plain') ?? '' })
  }
  lifetime.listen(window, 'paste', paste, { capture: true })

  function keydown(event: KeyboardEvent): void {
    const { key, code, shiftKey, ctrlKey, metaKey, altKey, isComposing, repeat } = event
    if (pressed.has(event) || isInOwnPlace(event)) return
    // Tab waits until the selected block is drawn: before, it would lead away from the canvas.
    const isEarly = key === 'Tab' && !isCommand(event) && isKeyboardFree() && !isDrawn()
    if (!isRunning && !isEarly) return
    typedAt = performance.now()
    if (altKey || isComposing) return
    // The paste event follows, which has the text.
    if (isCommand(event) && keyName(event) === 'v') return event.stopImmediatePropagation()
    const isAtOnce = isView(event) && !steps.length && isKeyboardFree()
    if (!isAtOnce && !canWait(event)) {
      isByOperator ||= isCommand(event) && key.length === 1
      return
    }
    event.preventDefault()
    event.stopImmediatePropagation()
    const typed = { key, code, shiftKey, ctrlKey, metaKey }
    if (isAtOnce) pressNow(typed, document.body)
    else if (key !== 'Enter' || !repeat) steps.push(typed)
    if (!isEarly) return
    catchTexts()
    void run()
  }
  lifetime.listen(window, 'keydown', keydown, { capture: true })

  /** The last press of the mouse, and what was selected then. */
  let last: PointerEvent | null = null
  let selectedBefore = ''
  /** Whether that may be the second press of a double click, by which the operator goes nowhere else. */
  let isSecond = false
  const selectedNow = () => [...selection.activeActions]
  function pointerdown(event: PointerEvent): void {
    isSecond = isSecondPress(last, event)
    isByOperator = true
    last = event
    selectedBefore = selectedNow().join()
  }
  async function pointerup({ x, y, button }: PointerEvent): Promise<void> {
    const isClick = button === 0 && last !== null && Math.hypot(x - last.x, y - last.y) < CLICK_REACH
    if (!isRunning || (isClick && isSecond)) return
    await here(nextTick())
    findOwnPlace()
    if (!isKeyboardFree()) return
    isTextDue = false
    catchTexts()
    const selected = selectedNow()
    if (!isClick && selected.join() === selectedBefore) return
    // The new selection has its turn among the keys: those after it are meant for it.
    steps.push(() => {
      // The popup of the new block is there by now. A press on the free canvas, before it was, led to nothing else.
      if (isElsewhere() || (!selected.length && document.activeElement?.closest('[role="dialog"]'))) return
      leave()
      selection.select(selected)
    })
  }
  lifetime.listen(window, 'pointerdown', pointerdown, { capture: true })
  // An operator who uses the mouse has seen the effect of the last keys. The next ones go to what the press opens.
  for (const type of ['pointerdown', 'pointerup'])
    lifetime.listen(window, type, () => void (typedAt = -Infinity), { capture: true })
  lifetime.listen(window, 'pointerup', pointerup)

  return { waitFor, inTurn }
}
