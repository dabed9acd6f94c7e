import { keyboardHeld } from '#core/window/desktop'
import { keyName } from '#libs/key-name'
import { isTypedOn } from '../../ground/use-typed'
import type { Canvas } from '../../canvas/canvas'
import type { Foundation } from '../../ground/foundation'
import type { History } from '../../edits/history/history'
import type { Layout } from '../../tools/layout/layout'
import type { LayoutMode } from '../../tools/layout/records'
import { createLifetime } from '#core/events/lifetime'
import type { PinEnd } from '../../model/records'
import type { Tools } from '../../tools/tools'
import type { Wiring } from '../../canvas/wiring/wiring'
import { createArrowKeys } from './arrow-keys'
import type { BlockKeys } from './block-keys'
import type { Clipboard } from './clipboard'

interface KeyRule {
  pressed(event: KeyboardEvent): unknown
  run(event: KeyboardEvent): unknown
  /** Whether the browser also does what it usually does with the key. */
  isBrowsers?: true
}

export type KeysOptions = Pick<Foundation, 'blocks' | 'hub' | 'mayEdit' | 'selection' | 'state' | 'removeHelpText'> & {
  canvas: Pick<Canvas, 'camera' | 'pointer'>
  history: Pick<History, 'save' | 'undoRecent' | 'redoRecent'>
  layout: Pick<Layout, 'isBusy' | 'isPreviewing' | 'keepLayoutPreview' | 'cancelLayoutPreview'>
  wiring: Pick<Wiring, 'clearHighlight' | 'clearPin' | 'connectByKey' | 'isConnecting'>
  tools: {
    arranging: Pick<Tools['arranging'], 'groupItems' | 'horizontalAlignItems' | 'spaceItems' | 'verticalAlignItems'>
    explorer: Pick<Tools['explorer'], 'toggleMenu'>
    finder: Pick<Tools['finder'], 'openSearch'>
    sideMenu: Pick<Tools['sideMenu'], 'toggleMenu'>
  }
  clipboard: Clipboard
  blockKeys: BlockKeys
  removeSelected(): void
  addByKey(end?: PinEnd | null): void
}

const key =
  (...keys: string[]) =>
  (event: KeyboardEvent) =>
    keys.includes(event.key)

/** A shortcut with Ctrl or Cmd. Ctrl and Alt together don't count, since many keyboards write characters so. */
const command =
  (name: string, shift = false) =>
  (event: KeyboardEvent) =>
    (event.ctrlKey || event.metaKey) && !event.altKey && event.shiftKey === shift && keyName(event) === name

/** A shortcut that is a plain letter. With Cmd the key is the browser's, unless `withCmd` allows it. */
const letter =
  (name: string, withCmd = false) =>
  (event: KeyboardEvent) =>
    keyName(event) === name && !event.ctrlKey && !event.altKey && !event.repeat && (withCmd || !event.metaKey)

/** The field that has the keyboard: something that takes characters, or uses the arrow keys itself. */
function fieldOf({ target }: Event): HTMLElement | null {
  if (!(target instanceof HTMLElement)) return null
  return target.matches('input:not([type="checkbox"]), textarea, select') || target.isContentEditable ? target : null
}

/** Whether the key belongs to a popup, where arrow keys walk through lists and Delete must not remove the block. */
const isInPopup = ({ target }: Event) => target instanceof Element && target.closest('.picker, [role="dialog"]')

const isOnButton = ({ target }: Event) => target instanceof Element && target.closest('button, a')

/** Keys that leave a preview open. Any other key ends it. */
const LEAVES_PREVIEW = ['Enter', 'Tab', 'Shift', 'Control', 'Alt', 'Meta']

/** Whether Delete was pressed in an empty field. A held key that has just emptied the field doesn't count. */
const isDeleteInEmptyField = (event: KeyboardEvent): boolean => {
  const field = fieldOf(event)
  return event.key === 'Delete' && !event.repeat && field !== null && 'value' in field && field.value === ''
}

/** The shortcuts of the whole page. The first rule that fits handles the key. */
export function createKeys(options: KeysOptions) {
  const { blocks, hub, mayEdit, selection, state, removeHelpText, canvas, history, layout } = options
  const { wiring, tools, clipboard, blockKeys, removeSelected, addByKey } = options
  const { pinAt, nextPin } = blockKeys
  const lifetime = createLifetime()
  const { camera, pointer } = canvas
  const arrows = createArrowKeys(camera)
  const zoom = (change: number) => pointer.last && camera.zoomBy(change, pointer.last.place)
  const hasSelection = () => selection.activeActions.size > 0
  const several = (pressed: KeyRule['pressed']) => (event: KeyboardEvent) =>
    selection.activeActions.size > 1 && pressed(event)

  function selectAll(): void {
    selection.select([...blocks.records.values()].flatMap(({ is_removed, _meta }) => (is_removed ? [] : _meta.guid)))
  }

  const previewing = (pressed: KeyRule['pressed']) => (event: KeyboardEvent) => layout.isPreviewing() && pressed(event)
  const onPin =
    (...keys: string[]) =>
    (event: KeyboardEvent) =>
      key(...keys)(event) && pinAt(event.target)
  const tidy = (mode: LayoutMode) => mayEdit() && hub.emit('bp:layout', { mode, scope: 'selection' })

  /** The field in which was typed last. The browser's undo would work there, whichever field has the keyboard now. */
  let typedLast: EventTarget | null = null
  const wasTypedElsewhere = (event: KeyboardEvent) => {
    const field = fieldOf(event)
    return field ? field !== typedLast && !field.isContentEditable : isInPopup(event)
  }

  const undoing: readonly KeyRule[] = [
    { pressed: command('z', true), run: history.redoRecent },
    { pressed: command('z'), run: history.undoRecent },
    { pressed: command('y'), run: history.redoRecent },
  ]
  const rules: readonly KeyRule[] = [
    { pressed: (event) => command('=')(event) || command('+', event.shiftKey)(event), run: () => zoom(0.05) },
    { pressed: command('-'), run: () => zoom(-0.05) },
    // In a field the first press only leaves it, which takes its edit over. The next one saves.
    { pressed: command('s'), run: (event) => (fieldOf(event) ? fieldOf(event)!.blur() : history.save()) },
    { pressed: command('f'), run: tools.finder.openSearch },
    ...undoing.map(({ pressed, run }) => ({
      pressed: (event: KeyboardEvent) => pressed(event) && wasTypedElsewhere(event),
      run,
    })),
    { pressed: isInPopup, run() {}, isBrowsers: true },
    { pressed: (event) => isDeleteInEmptyField(event) && hasSelection(), run: removeSelected },
    { pressed: fieldOf, run() {}, isBrowsers: true },
    { pressed: isTypedOn, run() {} },

    { pressed: previewing((event) => key('Enter')(event) && !isOnButton(event)), run: layout.keepLayoutPreview },
    // While a layout is worked out Enter does nothing: it was meant to keep the result.
    { pressed: (event) => key('Enter')(event) && layout.isBusy() && !isOnButton(event), run() {} },
    { pressed: previewing(key('Escape')), run: layout.cancelLayoutPreview },
    { pressed: (event) => key('Tab')(event) && nextPin(event), run: (event) => nextPin(event)?.focus() },
    { pressed: onPin(' '), run: ({ target }) => wiring.connectByKey(pinAt(target)!) },
    { pressed: onPin('Delete', 'Backspace'), run: ({ target }) => wiring.clearPin(pinAt(target)!) },
    {
      pressed: (event) => key('Enter')(event) && !event.repeat && !isOnButton(event),
      run({ target }) {
        const end = pinAt(target)
        // The pin gives up the keyboard, so that the new block gets it.
        ;(target as HTMLElement).blur()
        addByKey(end)
      },
    },
    { pressed: key('Escape'), run: wiring.clearHighlight, isBrowsers: true },
    {
      // With Ctrl or Cmd, Shift belongs to another shortcut.
      pressed: (event) => key('Shift')(event) && !event.ctrlKey && !event.metaKey && hasSelection(),
      run: tools.arranging.spaceItems,
      isBrowsers: true,
    },
    { pressed: letter('m', true), run: tools.sideMenu.toggleMenu },
    { pressed: letter('e'), run: tools.explorer.toggleMenu },
    { pressed: several(letter('g', true)), run: tools.arranging.groupItems },
    { pressed: several(letter('v')), run: tools.arranging.verticalAlignItems },
    { pressed: several(letter('h')), run: tools.arranging.horizontalAlignItems },
    { pressed: letter('l'), run: ({ shiftKey }) => tidy(shiftKey ? 'arrange' : 'tidy') },
    { pressed: command('g'), run: () => (state.guidDebug = !state.guidDebug) },
    { pressed: command('a'), run: selectAll },
    { pressed: arrows.isArrow, run: arrows.press },
    ...undoing,
    { pressed: (event) => key('Delete', 'Backspace')(event) && hasSelection(), run: removeSelected },
    { pressed: (event) => command('c')(event) && hasSelection(), run: clipboard.copy },
    { pressed: command('v'), run: clipboard.paste },
    // The browser's print dialog stays away, since a canvas can't be printed.
    { pressed: command('p'), run() {} },
  ]

  function keydown(event: KeyboardEvent): void {
    // An open dialog has all keys, even if nothing in it has the keyboard.
    if (keyboardHeld() || document.querySelector('[aria-modal="true"]')) return
    // While a pin is being connected the help text says so, and how to stop.
    if (!fieldOf(event) && !wiring.isConnecting()) removeHelpText()
    const rule = rules.find(({ pressed }) => pressed(event))
    if (layout.isPreviewing() && !fieldOf(event) && !LEAVES_PREVIEW.includes(event.key)) layout.cancelLayoutPreview()
    if (!rule) return
    if (!rule.isBrowsers) event.preventDefault()
    rule.run(event)
  }
  lifetime.listen(window, 'keydown', keydown, { capture: true })
  const noteTyped = ({ target }: Event) => void (target instanceof HTMLSelectElement || (typedLast = target))
  lifetime.listen(window, 'input', noteTyped, { capture: true })
  // The browser never offers to save the page, whoever has the keyboard.
  lifetime.listen<KeyboardEvent>(window, 'keydown', (event) => void (command('s')(event) && event.preventDefault()))
  lifetime.listen(window, 'keyup', arrows.release, { capture: true })
  lifetime.listen(window, 'blur', arrows.releaseAll)

  return { dispose: lifetime.dispose }
}
