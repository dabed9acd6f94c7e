// What runs in the page of an editor: each function is sent there alone, and so names nothing outside of itself.
import type { Editor } from '../../studio/editor/editor'
import type { ActionRecord, PinEnd } from '../../studio/editor/model/records'

declare global {
  interface Window {
    editor: Editor
    /** The window's own blocks, each as the last edit of it left it. */
    edited: Record<string, ActionRecord | null>
    /** Blocks that only this window works on, and that were something else again later. */
    wentBack: string[]
  }
}

/** Takes hold of the editor that the page's components share. */
export function holdEditor(): boolean {
  interface Node {
    component?: { provides: Record<symbol, unknown>; subTree: Node } | null
    children?: unknown
  }
  function find(node: Node | null | undefined): unknown {
    if (!node || typeof node !== 'object') return undefined
    const provides = node.component?.provides ?? {}
    for (let own = provides; own; own = Object.getPrototypeOf(own)) {
      const key = Object.getOwnPropertySymbols(own).find(({ description }) => description === 'editor')
      if (key) return own[key]
    }
    const inner = [node.component?.subTree, ...(Array.isArray(node.children) ? (node.children as Node[]) : [])]
    for (const child of inner) {
      const found = find(child)
      if (found) return found
    }
    return undefined
  }
  const root = document.querySelector('#app') as unknown as { _vnode?: Node } | null
  const editor = find(root?._vnode) as Editor | undefined
  if (!editor?.state.blueprint) return false
  const { isLoading, loadError, servingFromCache } = editor.state
  // If the connection was lost meanwhile, the blocks come with the next one.
  if (isLoading || loadError || servingFromCache) return false
  window.editor = editor
  return true
}

export interface Bout {
  seed: number
  edits: number
  /** The blocks that this window works on. */
  guids: string[]
  /** The blocks that others work on too, and may remove. */
  shared?: readonly string[]
}

/** An operator in a hurry. Answers the blocks that there are to work on now. */
export async function work({ seed, edits, guids, shared = [] }: Bout): Promise<string[]> {
  const { blocks, drafts, history, shapes, wiring } = window.editor
  const dice = (sides: number) => {
    seed = (seed * 1103515245 + 12345) % 2147483648
    return Math.floor((seed / 2147483648) * sides)
  }
  const any = <T>(list: readonly T[]): T => list[dice(list.length)]!
  const own = new Set(guids)
  const standing = () => [...own].flatMap((guid) => blocks.records.get(guid) ?? []).filter((block) => !block.is_removed)
  const ends = (method: 'in' | 'out') =>
    standing().flatMap((action) =>
      shapes.of(action._meta.guid)[method].map((pin): PinEnd => ({ action, pin, method, type: pin.type })),
    )

  const tricks: (() => unknown)[] = [
    () => {
      const moved = standing().filter(() => !dice(3))
      const at = moved.map(
        ({ _meta, position = [0, 0] }) =>
          [_meta.guid, [position[0] + 40 * dice(9) - 160, position[1] + 40 * dice(9) - 160]] as const,
      )
      return drafts.updateActionPositionBulk(new Map(at))
    },
    () => drafts.updateActionWithData({ ...any(standing()), label: `Named ${dice(9999)}` }),
    () => {
      const from = any(ends('out'))
      const fitting = ends('in').filter(({ type, action }) => type === from.type && action !== from.action)
      return fitting.length && wiring.chainPins(from, any(fitting))
    },
    () => {
      const wires = standing().flatMap((block) => block.in_pins.map((wire) => ({ block, wire })))
      const free = wires.filter(({ wire }) => wire.action_guid && own.has(wire.action_guid))
      const { block, wire } = any(free) ?? {}
      return block && wiring.disconnectPin(block, wire as never, 'in')
    },
    () => {
      // A removed block takes wires from its neighbours, so none of them may be another window's.
      const isFree = ({ in_pins, out_pins }: ActionRecord) =>
        [...in_pins, ...out_pins].every(({ action_guid }) => !action_guid || own.has(action_guid))
      const free = standing().filter(isFree)
      return free.length > 4 && wiring.removeAction(any(free)._meta.guid)
    },
    () => history.undoRecent(),
    () => history.redoRecent(),
    async () => {
      const [top, left] = any(standing()).position!
      const made = await wiring.createAction(null, [top + 200, left + 400], { type: any(standing()).type })
      if (made) own.add(made._meta.guid)
    },
    ...(shared.length
      ? [
          () => wiring.removeAction(any(shared)),
          () => {
            const block = blocks.records.get(any(shared))
            return block && drafts.updateActionWithData({ ...block, label: `Shared ${dice(9999)}` })
          },
        ]
      : []),
  ]

  window.edited ??= {}
  window.wentBack ??= []
  let isOwnEdit = false
  const look = (block: ActionRecord | null | undefined) => {
    const pins = [...(block?.in_pins ?? []), ...(block?.out_pins ?? [])].map((pin) => `${pin.action_guid} ${pin.in_id}`)
    return JSON.stringify([block?.label, block?.position, Boolean(block?.is_removed), pins.toSorted()])
  }
  const stop = blocks.onChange((changes) => {
    for (const { guid, after } of changes) {
      if (isOwnEdit) window.edited[guid] = after ?? null
      else if (shared.length && own.has(guid) && guid in window.edited && look(after) !== look(window.edited[guid]))
        window.wentBack.push(`${guid}: ${look(window.edited[guid])} -> ${look(after)}`)
    }
  })
  for (let edit = 0; edit < edits; edit++) {
    isOwnEdit = true
    const done = any(tricks)()
    isOwnEdit = false
    await done
    await new Promise((resolve) => setTimeout(resolve, dice(100)))
  }
  stop()
  return [...own]
}

/** Gives a block other fields. */
export function editBlock({ guid, fields }: { guid: string; fields: Partial<ActionRecord> }): boolean {
  const { blocks, drafts } = window.editor
  return drafts.updateActionWithData({ ...blocks.records.get(guid)!, ...fields })
}

/** An edit that still waits for its turn when the page goes. Answers all that this window has edited. */
export function editLast(guids: string[]): Window['edited'] {
  const { blocks, drafts } = window.editor
  const block = guids.flatMap((guid) => blocks.records.get(guid) ?? []).find(({ is_removed }) => !is_removed)!
  const last = { ...block, label: 'At the last moment' }
  if (drafts.updateActionWithData(last)) window.edited[block._meta.guid] = last
  return window.edited
}

/** Takes all wires off these blocks. */
export function partFrom(guids: string[]): boolean {
  const { blocks, drafts } = window.editor
  const isOther = ({ action_guid = '' }) => !guids.includes(action_guid)
  const parted = [...blocks.records.values()].map((block) => {
    const isMeant = guids.includes(block._meta.guid)
    const [in_pins, out_pins] = [block.in_pins, block.out_pins].map((pins) => (isMeant ? [] : pins.filter(isOther)))
    return { ...block, in_pins: in_pins!, out_pins: out_pins! }
  })
  return drafts.updateActions(parted)
}

/** Ends when the cluster has everything that was done here. */
export async function settle(): Promise<void> {
  const { drafts } = window.editor
  for (let tries = 0; tries < 60; tries++) {
    await drafts.retryHeldWrites()
    if (!drafts.validation.held.size && !drafts.hasUnsent()) return
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
  throw new Error(`The cluster refuses for good: ${JSON.stringify([...drafts.validation.held.values()])}`)
}

/** Takes back all that the journal knows. */
export async function undoAll(): Promise<void> {
  const { history, journal } = window.editor
  while (journal.revisionState.canUndo) {
    const { currentIndex } = journal.content()
    history.undoRecent()
    if (journal.content().currentIndex === currentIndex)
      throw new Error(`Not undone: ${journal.next('undo')?.description}`)
  }
}
