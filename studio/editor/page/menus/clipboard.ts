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

/** Storage key of copied blocks. All windows and clusters share it, so they never contain a secret. */
const CLIPBOARD = 'blueprint:clipboard'
/** The progress of a paste is shown for more blocks than this. */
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

/** Copies blocks and pastes them as new ones, which are wired to each other as the originals were. */
export function createClipboard(options: ClipboardOptions) {
  const { blocks, selection, mayEdit, notify, username, types, cluster, canvas, drafts, storage } = options
  /** The progress of a paste; null if it is too short to be shown. */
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

  /** How far pasted blocks are moved: the leftmost one comes under the pointer, with the others beside it. */
  function actionPositionDiff(records: readonly ActionRecord[]): Position {
    const places = records.flatMap(({ position }) => (position ? [position] : []))
    const point = canvas.pointer.last?.point
    if (!point || !places.length) return [0, 0]
    const [top, left] = places.reduce((first, place) => (place[1] < first[1] ? place : first))
    return [point.y - top, point.x - left]
  }

  /**
   * Checks whether functions can be called from here. Those of other blueprints have to be public, and nothing is known
   * of one that no longer exists.
   */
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
      // Wires are added once all blocks are there: until then they would lead to the originals.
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
      // Progress is shown only every now and then, since drawing it takes longer than making a block.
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
    // The new blocks are selected, unless the operator has selected others meanwhile.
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

/** Fields that aren't copied: they belong to the original's flow, or the cluster sets them anew. */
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
