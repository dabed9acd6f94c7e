// What runs in the page of an editor: each function is sent there alone, and so names nothing outside of itself.
import type { ActionRecord } from '../../studio/editor/model/records'

/** What can be seen of blocks, each value under the guid of its block and a name. */
export type Fields = Record<string, string | undefined>

export interface Deed {
  kind: string
  guid: string
  /** The block to wire it to. */
  other: string
  /** No other deed has the same. */
  text: string
  place: readonly [top: number, left: number]
  /** Milliseconds for which a text is typed, or the timeline looked at. */
  pause: number
}

export interface Done {
  time: number
  /** What the operator saw, and what they made of it. */
  changes: { field: string; before?: string | undefined; after?: string | undefined }[]
  /** The blocks with unsaved work of the operator when they began. */
  drafts: string[]
  made: string[]
}

/** A notice, or a block that looks different. */
export interface News {
  text: string
  id?: string | undefined
  guid?: string
  /** What the notice has added to the list of dropped changes. */
  dropped?: { guid: string; was?: string | undefined }[]
}

declare global {
  interface Window {
    fieldsOf: typeof fieldsOf
    /** Gets the name alone of a notice that is taken back. */
    hear(news: News | string): void
  }
}

export function fieldsOf(blocks: Iterable<ActionRecord>): Fields {
  const fields: Fields = {}
  for (const { _meta, is_removed, label, value, position, in_pins } of blocks) {
    if (is_removed) continue
    Object.assign(fields, { [`${_meta.guid} block`]: 'there', [`${_meta.guid} place`]: String(position) })
    if (label) fields[`${_meta.guid} title`] = label
    if (value) fields[`${_meta.guid} text`] = String(value)
    for (const { action_guid, out_id, in_id } of in_pins)
      if (action_guid) fields[`${_meta.guid} wire to ${in_id}`] = `${action_guid} ${out_id}`
  }
  return fields
}

/** Tells what the operator sees from now on. */
export function listen(): void {
  const { editor, fieldsOf, hear: tell } = window
  const { blocks, drafts, hub } = editor
  const known = new Set<object>()
  function hear(text: string, id?: string | number): void {
    const dropped = drafts.validation.dropped.filter((one) => !known.has(one))
    for (const one of dropped) known.add(one)
    tell({ id: id?.toString(), text, dropped: dropped.map(({ guid, was }) => ({ guid, was })) })
  }
  // Some come while the blueprint opens.
  for (const toast of document.querySelectorAll('.editor-toast .notification')) hear(toast.textContent)
  hub.on('notifications:open', ({ id, body }) => {
    hear(new DOMParser().parseFromString(String(body), 'text/html').body.textContent, id)
  })
  hub.on('notifications:close', ({ id }) => tell(String(id)))
  const look = (block?: ActionRecord) =>
    block && `${Object.values(fieldsOf([block])).join(', ') || 'removed'} (${block.modified_user ?? 'saved'})`
  blocks.onChange((changes) => {
    for (const { guid, before, after } of changes)
      if (look(before) !== look(after)) tell({ guid, text: `${look(before)} -> ${look(after)}` })
  })
}

export async function act({ kind, guid, other, text, place, pause }: Deed): Promise<Done> {
  const { blocks, canvas, drafts, history, selection, shapes, username, views, wiring } = window.editor
  const { timeline, snapshots } = views
  const wait = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms))
  const done: Done = { time: Date.now(), changes: [], drafts: [...history.selfChangedActions], made: [] }
  function note(before: Fields, after: Fields): void {
    done.time = Date.now()
    const changed = Object.keys({ ...before, ...after }).filter((field) => before[field] !== after[field])
    done.changes = changed.map((field) => ({ field, before: before[field], after: after[field] }))
  }
  function noteMade(made: readonly string[]): void {
    done.made = [...made]
    note({}, window.fieldsOf(made.flatMap((one) => blocks.records.get(one) ?? [])))
  }

  const atOnce: Record<string, (block: ActionRecord) => unknown> = {
    title: (block) => drafts.updateActionWithData({ ...block, label: text }),
    /** As "type", without the field. */
    text: (block) => drafts.updateActionWithData({ ...block, value: text }),
    move: () => drafts.updateActionPositionBulk(new Map([[guid, place]])),
    remove: () => wiring.removeAction(guid),
    undo: history.undoRecent,
    redo: history.redoRecent,
    wire(block) {
      const action = blocks.records.get(other)
      if (!action) return
      const outs = shapes.of(guid).out.map((pin) => ({ action: block, pin, method: 'out', type: pin.type }) as const)
      const ins = shapes.of(other).in.map((pin) => ({ action, pin, method: 'in', type: pin.type }) as const)
      const pairs = outs.flatMap((from) => ins.flatMap((to) => (from.type === to.type ? [[from, to] as const] : [])))
      if (pairs.length) wiring.chainPins(...pairs[pause % pairs.length]!)
    },
    unwire(block) {
      const wire = block.in_pins.find(({ action_guid }) => action_guid)
      if (wire) wiring.disconnectPin(block, wire as never, 'in')
    },
  }
  const slowly: Record<string, () => unknown> = {
    async type() {
      canvas.focusAction(guid)
      const find = () => document.querySelector<HTMLInputElement>(`#input-${guid}`)
      for (let tries = 0; !find() && tries < 20; tries++) await wait(50)
      const field = find()
      field?.focus()
      const seen = blocks.records.get(guid)?.value
      for (const typed of field ? [text.slice(0, 3), text] : []) {
        field!.value = typed
        field!.dispatchEvent(new InputEvent('input', { bubbles: true }))
        await wait(pause)
      }
      field?.blur()
      if (blocks.records.get(guid)?.value === text)
        note({ [`${guid} text`]: seen as string }, { [`${guid} text`]: text })
    },
    async add() {
      const made = await wiring.createAction(null, place, { type: 'value_default', fields: { label: text } })
      if (made) noteMade([made._meta.guid])
    },
    async paste() {
      selection.select([guid])
      for (const key of ['c', 'v'])
        document.body.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true }))
      await wait()
      await drafts.finishAdding()
      await wait()
      noteMade([...selection.activeActions].filter((one) => one !== guid))
    },
    save: history.save,
    reset: history.reset,
    async timeline() {
      await timeline.openTimeline()
      timeline.timelineSeek(0)
      await wait(5 * pause)
      await timeline.closeTimeline()
    },
    async restore() {
      await snapshots.loadSnapshots()
      const [first] = snapshots.snapshots.value
      if (first) await snapshots.restoreSnapshot(first._meta.guid)
      done.time = Date.now()
    },
  }
  const block = blocks.records.get(guid)
  // What the operator has removed takes no edits.
  const isOpen = block && !(block.is_removed && block.modified_user === username())
  if (slowly[kind]) {
    if (isOpen || !/type|paste/.test(kind)) await slowly[kind]()
  } else if (isOpen || /undo|redo/.test(kind)) {
    const before = window.fieldsOf(blocks.records.values())
    // What somebody else has removed is still drawn.
    if (block?.is_removed && /title|text/.test(kind))
      before[`${guid} ${kind}`] = window.fieldsOf([{ ...block, is_removed: false }])[`${guid} ${kind}`]
    atOnce[kind]!(block!)
    note(before, window.fieldsOf(blocks.records.values()))
  }
  return done
}
