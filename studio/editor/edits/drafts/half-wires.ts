import { tellWindows } from '#core/blueprints/blueprint-channel'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { fieldsOf, jsonIn, recordsIn, textOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { entriesOf, hasWire, isWire, keyAt, opposite, SIDES } from '../../model/wires'
import type { Journal } from '../journal/journal'
import type { ContestedPins } from './contested-pins'

export type HalfWiresOptions = Pick<Foundation, 'blocks' | 'canSave' | 'cluster' | 'state'> & {
  journal: Pick<Journal, 'savePoint'>
  mendFound: ContestedPins['mendFound']
}

/** What a save has done to one end of a wire. */
interface Change {
  readonly guid: string
  readonly isDrawn: boolean
  /** Unix time in seconds. */
  readonly time: number
}

/** Number of saves that are looked through. */
const SAVES = 50

/**
 * Finds wires that are saved on one of their blocks only, as after a reset by somebody who may not save while nobody was
 * there who may. Where the saves tell at which end the wire was changed last, or that the other block was removed, it is
 * mended by whoever comes next and may save. Others stay.
 */
export function createHalfWires({ blocks, canSave, cluster, journal, mendFound, state }: HalfWiresOptions) {
  /** What this window has found last. */
  let found: ReadonlySet<string> = new Set()

  /** By the names of the wires: the block that has the wire, and the one that lacks it or is gone. */
  function findHalves(): ReadonlyMap<string, readonly [has: string, lacks: string]> {
    const halves = new Map<string, readonly [string, string]>()
    for (const [guid, block] of blocks.records) {
      if (block.modified_user) continue
      for (const side of SIDES)
        for (const wire of entriesOf(block, side).filter(isWire)) {
          const other = blocks.records.get(wire.action_guid)
          if (!other || (!other.modified_user && !hasWire(other, opposite(side), { ...wire, action_guid: guid })))
            halves.set(keyAt(guid, side, wire), [guid, wire.action_guid])
        }
    }
    return halves
  }

  /** What was done to wires between these blocks, the newest first, and which of the blocks were removed. */
  async function readChanges(guids: readonly string[]) {
    const must = [{ terms: { 'noticeable_changes.action_guid.keyword': guids } }]
    const body = { limit: SAVES, bool: { must }, sort: { '_meta.created': 'desc' }, fields: ['noticeable_changes'] }
    const saves = recordsIn(await cluster.request('POST', 'blueprintchanges/search', { body }).catch(() => null))
    const changes = new Map<string, Change[]>()
    const removed = new Set<string>()
    for (const { _meta, noticeable_changes } of saves) {
      const time = Number(fieldsOf(_meta).created)
      for (const { action_guid, type, previous_value, current_value } of recordsIn(noticeable_changes)) {
        const guid = textOf(action_guid)
        if (type === 'removed_action') removed.add(guid)
        const side = SIDES.find((side) => type === `changed_${side}_pins`)
        if (!side) continue
        const [before, after] = [previous_value, current_value].map((text) => {
          const wires = recordsIn(jsonIn(textOf(text))).filter(isWire)
          return new Set(wires.map((wire) => keyAt(guid, side, wire)))
        })
        for (const key of new Set([...before!, ...after!]))
          if (before!.has(key) !== after!.has(key))
            changes.set(key, [...(changes.get(key) ?? []), { guid, isDrawn: after!.has(key), time }])
      }
    }
    return { changes, removed }
  }

  return {
    /** The newest blocks are there. */
    async look(): Promise<void> {
      const halves = findHalves()
      if (!canSave() || !halves.size) return
      const { changes, removed } = await readChanges([...new Set([...halves.values()].flat())])
      const known = [...halves].flatMap(([key, [has, lacks]]) => {
        const [last, before] = changes.get(key) ?? []
        // Otherwise the order isn't known, or the wire has become half by something that no save tells.
        const isSure = last && last.time !== before?.time && last.guid === (last.isDrawn ? has : lacks)
        return isSure ? [{ ...last, key, other: last.isDrawn ? lacks : has }] : []
      })
      const { noteOrder, turnOf } = journal.savePoint
      noteOrder(known.toSorted((one, other) => one.time - other.time).map(({ guid }) => guid))
      const newer = known.filter(({ guid, other }) => turnOf(guid) > turnOf(other))
      const loose = [...halves].filter(([, [, lacks]]) => removed.has(lacks) && !blocks.records.has(lacks))
      found = new Set([...newer.map(({ key }) => key), ...loose.map(([key]) => key)])
      if (!found.size) return
      tellWindows(cluster, state.blueprint!._meta.guid, 'wires-found')
      mendFound(found)
    },
    /** Of several who come at the same time the last one does it. Each also hears what it has said itself. */
    hearFound({ websocket_id }: BroadcastMessage): void {
      mendFound(websocket_id === cluster.websocket_id ? found : new Set())
    },
  }
}

export type HalfWires = ReturnType<typeof createHalfWires>
