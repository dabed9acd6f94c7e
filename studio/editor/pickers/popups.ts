import { shallowReactive, watch, type Component } from 'vue'
import type { Canvas } from '../canvas/canvas'
import type { Drafts } from '../edits/drafts/drafts'
import { offerText } from '../edits/drafts/typed-texts'
import type { Foundation } from '../ground/foundation'
import { isRemovedFor } from '../model/wire-rules'
import BlockPopups from './BlockPopups.vue'
import { placeOf, popupsIn } from './kept-fields'
import { POPUPS } from './popup-table'

export interface PopupRequest {
  readonly type: string
  readonly open?: boolean | 'toggle'
  /** What the popup was opened for: a function slot, a pin, a simulated value. */
  readonly payload?: unknown
}

export interface PopupsOptions extends Pick<Foundation, 'blocks' | 'isReadOnly' | 'isEditor' | 'notify' | 'username'> {
  drafts: Pick<Drafts, 'dropTyped' | 'typedBefore'>
  canvas: Pick<Canvas, 'gestures' | 'layers'>
}

/** The popup that shows a block's record. It changes nothing, so it opens in read-only views too. */
const RECORD = 'actionJSON'

/** Knows which popups are open, by block. */
export function createPopups(options: PopupsOptions) {
  const { blocks, canvas, drafts, isReadOnly, isEditor, notify, username } = options
  const open = shallowReactive(new Map<string, ReadonlyMap<string, unknown>>())
  const table: Record<string, Component> = { ...POPUPS }
  /** Popup types that a block still has to open, by guid. */
  const waiting = new Map<string, readonly string[]>()

  function togglePopup(guid: string, { type, open: wanted = false, payload }: PopupRequest): void {
    if ((isReadOnly.value && type !== RECORD) || !isEditor() || !Object.hasOwn(table, type)) return
    const popups = new Map(open.get(guid))
    if (wanted === 'toggle' ? popups.has(type) : !wanted) popups.delete(type)
    else popups.set(type, payload)
    if (popups.size) open.set(guid, popups)
    else {
      open.delete(guid)
      askInTurn(guid, waiting.get(guid))
    }
  }

  /** Opens popups of a block one after another, so that the keyboard goes from one to the next. */
  function askInTurn(guid: string, types: readonly string[] = []): void {
    const [type, ...others] = types.filter((one) => Object.hasOwn(table, one))
    waiting.set(guid, others)
    if (type) togglePopup(guid, { type, open: true })
    else waiting.delete(guid)
  }

  // A right click on a block's head shows its record.
  canvas.gestures.unshift(({ event, head }) => {
    const isBlock = event.button === 2 && head && blocks.records.get(head)?.type !== 'group'
    return isBlock ? { move() {}, release: () => togglePopup(head, { type: RECORD, open: true }) } : null
  })

  // Texts that were typed before a crash open their popups again, whose fields take them.
  watch(
    () => popupsIn(drafts.typedBefore),
    (popups) => {
      for (const { guid, type, payload, fields } of popups) {
        const block = blocks.records.get(guid)
        if (block && !isRemovedFor(username(), block)) togglePopup(guid, { type, payload, open: true })
        else {
          drafts.dropTyped(placeOf(guid, type))
          notify(offerText('gone', fields.map(({ now }) => now).join('\n')))
        }
      }
    },
  )

  canvas.layers.push(BlockPopups)
  blocks.onChange((changes) => {
    for (const { guid, after } of changes) {
      if (after && !isRemovedFor(username(), after)) continue
      open.delete(guid)
      waiting.delete(guid)
    }
  })

  return {
    /** The component of each popup type. Rooms above add theirs. */
    table,
    open: open as ReadonlyMap<string, ReadonlyMap<string, unknown>>,
    togglePopup,
    askInTurn,
  }
}
