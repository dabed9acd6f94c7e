import type { Change } from '../blueprints/changes'
import { savedOnly } from '../blueprints/drafts'
import type { Block, Blueprint, PinEntry } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { personOf } from '../rights'
import type { Snapshot } from '../resources/snapshots'
import { pack, type Kept } from '../snapshots/pack'
import { MINUTE } from '../store'

/** The snapshots: taken after which save, by whom, under which label. The first one is older than the notes. */
const TAKEN = [
  { save: 2, by: 'ines', label: 'Before the warehouse was told', notes: false },
  { save: 4, by: 'demo', label: '', notes: true },
  { save: 5, by: 'demo', label: 'Spring sale', notes: true },
]

interface Operation {
  actionGuid: string
  changes: { key: string; previousValue: unknown }[]
}

/** Snapshots of "Order intake" as it was after earlier saves. */
export function seedSnapshots({ store, users }: Cluster): void {
  const blueprint = store
    .collection<Blueprint>('blueprints')
    .all()
    .find(({ title }) => title === 'Order intake')
  if (!blueprint) return
  const { guid } = blueprint._meta
  const blocks = store
    .collection<Block>('blueprintactions')
    .all()
    .filter((block) => block.blueprint_guid === guid)
  const saves = store
    .collection<Change>('blueprintchanges')
    .all()
    .filter((change) => change.blueprint_guid === guid)
  const saved = blocks.flatMap((block) => savedOnly(block) ?? [])

  for (const { save, by, label, notes } of TAKEN) {
    const state = new Map(saved.map((block) => [block._meta.guid, block]))
    for (const { revisions } of saves.slice(save + 1).toReversed()) takeBack(state, revisions)
    // Of most blocks that were removed since only the type is known: their wires go with them.
    const isThere = ({ action_guid }: PinEntry) => !action_guid || state.has(action_guid)
    const then = [...state.values()]
      .filter(({ type }) => notes || !type?.startsWith('comment_'))
      .map((block) => ({
        ...block,
        in_pins: block.in_pins?.filter(isThere),
        out_pins: block.out_pins?.filter(isThere),
      }))
    const user = users.all().find(({ username }) => username === by)!
    const created_by = { user: personOf(user), user_guid: user._meta.guid }
    const created = saves[save]!._meta.created + 2 * MINUTE
    const records = store.collection<Snapshot>('blueprintsnapshots')
    records.seed({ blueprint_guid: guid, label, created_by, ...pack(then) }, { created })
  }
}

function takeBack(state: Map<string, Kept>, revisions: Change['revisions']): void {
  const { _meta, blueprint_guid, blueprint_title } = [...state.values()][0]!
  for (const { operations } of revisions) {
    for (const { actionGuid, changes } of JSON.parse(String(operations)) as Operation[]) {
      const earlier = Object.fromEntries(changes.map(({ key, previousValue }) => [key, previousValue]))
      const removed: Kept = { _meta: { ..._meta, guid: actionGuid }, blueprint_guid, blueprint_title }
      const block = state.get(actionGuid) ?? (earlier.position ? removed : null)
      if (block) state.set(actionGuid, { ...block, ...earlier })
    }
  }
}
