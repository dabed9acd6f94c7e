import { ask } from '#core/dialogs/question'
import { computed, defineAsyncComponent, h, toRef, watch } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import { NEAR } from '../../canvas/stage'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { History } from '../../edits/history/history'
import type { Layout } from '../../tools/layout/layout'
import { createLifetime } from '#core/events/lifetime'
import type { PinEnd } from '../../model/records'
import { isTakenBack } from '../../model/wire-rules'
import { firstPopups } from '../../pickers/first-popups'
import type { Pickers } from '../../pickers/pickers'
import type { Presence } from '../../together/presence/presence'
import type { Tools } from '../../tools/tools'
import type { Wiring } from '../../canvas/wiring/wiring'
import { createAddByKey } from './add-by-key'
import { createBlockKeys } from './block-keys'
import { createCanvasMenu } from './canvas-menu'
import { createClipboard } from './clipboard'
import { createContextMenu } from './context-menu'
import ContextmenuView from './ContextmenuView.vue'
import EmptyHint from './EmptyHint.vue'
import { createFirstFocus } from './first-focus'
import { createKeys } from './keys'
import { createRemoveSelected } from './remove-selected'
import { createShowNew } from './show-new'
import { createTypedAhead } from './typed-ahead'
import { createWarnOfCallers } from './warn-of-callers'

type MenusOptions = Foundation & {
  canvas: Canvas
  drafts: Drafts
  history: History
  layout: Layout
  wiring: Wiring
  popups: Pickers
  presence: Presence
  tools: Tools
}

const PastingNotice = defineAsyncComponent(() => import('./PastingNotice.vue'))

/** The room of keys and menus, through which operators reach what the other rooms can do. */
export function createMenus(options: MenusOptions) {
  const { blocks, canEdit, hub, panels, shapes, state, wiring, popups } = options
  const lifetime = createLifetime()

  const clipboard = createClipboard({ ...options, storage: localStorage })
  const { pasting } = clipboard
  panels.push({ component: () => pasting.value && h(PastingNotice, pasting.value), shown: () => pasting.value })

  function hasBlocks(): boolean {
    for (const record of blocks.map.values()) if (!isTakenBack(record)) return true
    return false
  }
  const isEmpty = computed(() => !state.isLoading && !state.loadError && !hasBlocks())
  panels.push({
    component: EmptyHint,
    shown: () => isEmpty.value && canEdit() && !state.blueprintTitleModal && !popups.isChoosing(),
  })

  const { contextMenu } = createContextMenu(hub, lifetime)
  const onClose = () => void (contextMenu.value = null)
  panels.push({
    component: () => contextMenu.value && h(ContextmenuView, { menu: contextMenu.value, onClose }),
    shown: () => contextMenu.value,
  })
  createCanvasMenu({ ...options, lifetime, reload: () => location.reload() })

  const removeSelected = createRemoveSelected({
    ...options,
    ask,
    removed: createWarnOfCallers({ ...options, lifetime }),
  })
  const showNew = createShowNew({ ...options, lifetime })
  const blockKeys = createBlockKeys({ ...options, lifetime })
  const { fieldOf, focusFieldAtAction, takeKeyboard, isLooking, dispose } = createFirstFocus()
  lifetime.own(dispose)
  const isFar = () => options.canvas.camera.view.zoom < NEAR
  /** Moves the view close to a block that is seen from afar, where it has neither fields nor pins. */
  const comeNear = (guid: string): void => void (isFar() && options.canvas.focusAction(guid))
  // Created before all other shortcuts, so that it gets the keys first.
  const { waitFor, inTurn } = createTypedAhead({
    lifetime,
    notify: options.notify,
    userId: options.userId,
    selection: options.selection,
    fieldOf,
    focusValue: focusFieldAtAction,
    isDue: () => (popups.isChoosing() ? !document.activeElement?.closest('[role="dialog"]') : isLooking()),
    isDragging: () => options.canvas.pointer.isHeld,
    isDrawn: () => [...options.selection.activeActions].every((guid) => !isFar() && options.canvas.elements.has(guid)),
    settled() {
      options.selection.activeActions.forEach(comeNear)
      return options.canvas.canvasSettled()
    },
  })
  lifetime.own(popups.addBlock.onChosen(waitFor))
  lifetime.own(popups.addBlock.onChosen(showNew.chosen))
  const paste = async () => waitFor(clipboard.paste())
  const openList = createAddByKey(options)
  /** Opens the picker by key. Its place depends on the view, so it waits for a loading blueprint, as do later keys. */
  function addByKey(end?: PinEnd | null): void {
    if (!state.isLoading) return openList(end)
    state.isBegun = true
    const open = () => (state.loadError ? null : openList())
    waitFor(new Promise((resolve) => watch(toRef(state, 'isLoading'), () => resolve(open()), { once: true })))
  }
  const keys = createKeys({ ...options, clipboard: { ...clipboard, paste }, blockKeys, removeSelected, addByKey })
  lifetime.own(keys.dispose)
  lifetime.own(
    wiring.onCreated((block, definition) => {
      const { guid } = block._meta
      const asked = firstPopups({ block, definition })
      showNew.made(guid)
      inTurn(guid, () => {
        if (shapes.of(guid).valueBox || block.type === 'comment_chat') {
          comeNear(guid)
          focusFieldAtAction(guid)
        }
        if (asked.length) takeKeyboard(() => popups.askInTurn(guid, asked))
      })
    }),
  )

  return { dispose: lifetime.dispose }
}
