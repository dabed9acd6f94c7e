import { Logger } from '#core/events/logger'
import { isObject } from '#libs/values'
import { shallowRef } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Cluster } from '../../ground/cluster'
import type { Drafts } from '../../edits/drafts/drafts'
import type { UnstoredAction } from '../../edits/drafts/make-block'
import type { Foundation } from '../../ground/foundation'
import { blocksInFrame } from '../../model/frames'
import { readBlock } from '../../model/read-block'
import type { ActionRecord, PinEntry, Position } from '../../model/records'
import { withoutSecret } from '#libs/secrets'
import { isRemovedFor } from '../../model/wire-rules'

/** All windows share it, so blocks go from blueprint to blueprint, and to other clusters: never with a secret. */
const CLIPBOARD = 'blueprint:clipboard'
/** A larger paste takes long enough to say so. */
const FEW = 10
const STEP_MS = 200

export interface ClipboardOptions extends Pick<Foundation, 'blocks' | 'selection' | 'mayEdit' | 'notify' | 'username'> {
  types: Pick<Foundation['types'], 'types'>
  cluster: Pick<Cluster, 'request'>
  canvas: { pointer: Pick<Canvas['pointer'], 'last'> }
  drafts: Pick<Drafts, 'storeActions' | 'updateActions'>
  storage: Pick<Storage, 'getItem' | 'setItem'>
}

const log = new Logger('BlueprintView')

/** Copies blocks, and pastes them as new ones that are wired among each other as their originals were. */
export function createClipboard(options: ClipboardOptions) {
  const { blocks, selection, mayEdit, notify, username, types, cluster, canvas, drafts, storage } = options
  /** Null when that is nothing to wait for. */
  const pasting = shallowRef<{ readonly count: number; readonly made: number } | null>(null)

  function copy(): void {
    const selected = [...selection.activeActions].flatMap((guid) => blocks.records.get(guid) ?? [])
    const [only] = selected
    const isFrame = selected.length === 1 && only!.type === 'group'
    const chosen = isFrame ? blocksInFrame(only!, blocks.records.values()) : selected
    const isKnown = ({ type }: ActionRecord) => type === 'group' || (types.types[type] && !types.types[type].deprecated)
    try {
      storage.setItem(
        CLIPBOARD,
        JSON.stringify(
          chosen.filter((block) => !isRemovedFor(username(), block) && isKnown(block)),
          withoutSecret,
        ),
      )
    } catch (error) {
      log.error('Could not copy', error)
      return notify({ text: 'These are too many blocks to copy at once.', tone: 'red' })
    }
    selection.select([])
  }

  function copied(): ActionRecord[] {
    try {
      const rows: unknown = JSON.parse(storage.getItem(CLIPBOARD) ?? '[]', withoutSecret)
      return Array.isArray(rows) ? rows.flatMap((row) => readBlock(row) ?? []) : []
    } catch {
      return []
    }
  }

  /** The leftmost block comes under the pointer, the others keep their places beside it. */
  function actionPositionDiff(records: readonly ActionRecord[]): Position {
    const places = records.flatMap(({ position }) => (position ? [position] : []))
    const point = canvas.pointer.last?.point
    if (!point || !places.length) return [0, 0]
    const [top, left] = places.reduce((first, place) => (place[1] < first[1] ? place : first))
    return [point.y - top, point.x - left]
  }

  /** A function of another blueprint can be called only when it is public; of one that isn't there nothing is known. */
  function createFunctionCheck(): (guid: string) => Promise<boolean> {
    const asked = new Map<string, Promise<boolean>>()
    const ask = async (guid: string) => {
      const answer = await cluster.request('GET', `blueprintactions/${encodeURIComponent(guid)}`).catch(() => null)
      return isObject(answer) && readBlock(answer)?.is_public === true
    }
    return (guid) => {
      if (blocks.records.has(guid)) return Promise.resolve(true)
      if (!asked.has(guid)) asked.set(guid, ask(guid))
      return asked.get(guid)!
    }
  }

  async function copyOf(
    record: ActionRecord,
    [down, right]: Position,
    mayCall: (guid: string) => Promise<boolean>,
  ): Promise<UnstoredAction> {
    const { position, function: called, ...fields } = withoutOrigin(record)
    const isCallable = called && (!called._meta?.guid || (await mayCall(called._meta.guid)))
    return {
      ...fields,
      ...(isCallable && { function: called }),
      ...(position && { position: [position[0] + down, position[1] + right] as const }),
      // Wires follow once all blocks are there: until then they would lead to the originals.
      in_pins: record.in_pins.filter(({ action_guid }) => !action_guid),
      out_pins: [],
    }
  }

  async function copyActions(records: readonly ActionRecord[]): Promise<void> {
    const count = records.length
    const offset = actionPositionDiff(records)
    const mayCall = createFunctionCheck()
    const copies = await Promise.all(records.map((record) => copyOf(record, offset, mayCall)))
    const step = { description: count > 1 ? `Pasted ${count} actions` : 'Pasted action' }
    let shown = 0
    const stored = await drafts.storeActions(copies, step, (made) => {
      // Each step is drawn, which takes longer than to make a block.
      if (count > FEW && Date.now() >= shown + STEP_MS) {
        shown = Date.now()
        pasting.value = { count, made }
      }
    })
    const pasted = new Map(records.flatMap(({ _meta }, index) => (stored[index] ? [[_meta.guid, stored[index]]] : [])))

    const rewired = (entries: readonly PinEntry[]) =>
      entries.flatMap((entry) => {
        const other = entry.action_guid && pasted.get(entry.action_guid)
        return other ? { ...entry, action_guid: other._meta.guid } : []
      })
    const wired = records.flatMap((record) => {
      const block = pasted.get(record._meta.guid)
      const [ins, outs] = [rewired(record.in_pins), rewired(record.out_pins)]
      if (!block || !(ins.length + outs.length)) return []
      return { ...block, in_pins: [...block.in_pins, ...ins], out_pins: [...block.out_pins, ...outs] }
    })
    drafts.updateActions(wired, { kind: 'create', step })
    // The operator may have gone on meanwhile.
    if (!selection.activeActions.size) selection.select([...pasted.values()].map(({ _meta }) => _meta.guid))
  }

  return {
    pasting,
    copy,

    async paste(): Promise<void> {
      const records = copied()
      if (!records.length || pasting.value || !mayEdit()) return
      selection.select([])
      if (records.length > FEW) pasting.value = { count: records.length, made: 0 }
      try {
        await copyActions(records)
      } finally {
        pasting.value = null
      }
    },
  }
}

export type Clipboard = Pick<ReturnType<typeof createClipboard>, 'copy' | 'paste'>

/** What a block has from the flow that it was copied from, and what the cluster gives it anew. */
const OF_ORIGIN = [
  '_meta',
  '_unread',
  'function_return_pins',
  'function_return_guids',
  'blueprint_title',
  'modified_user',
  'is_removed',
]

const withoutOrigin = (record: ActionRecord): Partial<ActionRecord> & Pick<ActionRecord, 'type'> => ({
  ...Object.fromEntries(Object.entries(record).filter(([field]) => !OF_ORIGIN.includes(field))),
  type: record.type,
})
