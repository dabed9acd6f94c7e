import { createBlocks, type DraftChange } from '../blueprints/blocks'
import { canvasOf } from '../blueprints/canvas'
import { noticeableChanges } from '../blueprints/changes'
import { isTombstone, savedOnly } from '../blueprints/drafts'
import type { Block, Blueprint } from '../blueprints/records'
import { ApiError } from '../errors'
import { personOf, requirePermission } from '../rights'
import { recordIn, type Resource } from '../routes'
import { kept, pack, unpack, type Packed } from '../snapshots/pack'
import { fieldsOf, operationsOf, planRestore } from '../snapshots/restore'
import type { Stored } from '../store'

export interface Snapshot extends Packed {
  blueprint_guid: string
  label: string
  created_by: { user: unknown; user_guid: string }
}

/** Copies of whole blueprints to which one can return. */
export const snapshots: Resource = (cluster) => {
  const { store } = cluster
  const records = store.collection<Snapshot>('blueprintsnapshots')
  const blueprints = store.collection<Blueprint>('blueprints')
  const blocks = store.collection<Block>('blueprintactions')
  const actions = createBlocks(cluster)
  const listed = (record: Stored<Snapshot>) => {
    const { packed: _, ...snapshot } = record
    return snapshot
  }

  return {
    'GET blueprints/snapshots/:guid': ({ params }) =>
      records
        .all()
        .filter(({ blueprint_guid }) => blueprint_guid === params.guid)
        .toReversed()
        .toSorted((a, b) => b._meta.created - a._meta.created)
        .map(listed),
    'POST blueprints/snapshots/:guid': (call) => {
      const { user, params } = call
      const blueprint_guid = blueprints.get(params.guid!)._meta.guid
      const canvas = canvasOf(blocks.all(), blueprint_guid, user.username)
      const label = String(recordIn(call).label ?? '')
      const created_by = { user: personOf(user), user_guid: user._meta.guid }
      const packed = pack(canvas.flatMap(({ record }) => kept(record)))
      return listed(records.create({ blueprint_guid, label, created_by, ...packed }))
    },
    'GET blueprints/snapshot/:guid': ({ params }) => {
      const snapshot = records.get(params.guid!)
      return { ...listed(snapshot), actions: unpack(snapshot) }
    },

    'POST blueprints/snapshot/:guid/restore': (call) => {
      requirePermission(call.user, 'setting_save_blueprints')
      if (recordIn(call).confirm !== true) throw new ApiError('INVALID_BODY', { fields: ['confirm'] })
      actions.checkDrafts(recordIn(call).expected_update_hashes)
      const snapshot = records.get(call.params.guid!)
      const { _meta, title } = blueprints.get(snapshot.blueprint_guid)
      const header = { blueprint_guid: _meta.guid, blueprint_title: title }
      const living = blocks.all().filter((block) => block.blueprint_guid === _meta.guid && !isTombstone(block))
      const plan = planRestore(unpack(snapshot), living)
      const noticeable_changes = [
        ...plan.rewrite.flatMap(({ now, kept }) => noticeableChanges(savedOnly(now), { ...kept, ...header })),
        ...plan.remove.flatMap((block) => noticeableChanges(block, undefined)),
      ]
      const operations = JSON.stringify(operationsOf(plan))

      const rewritten = plan.rewrite.map(({ now, kept }): DraftChange => ({
        method: 'updated',
        data: blocks.replace(now._meta.guid, { ...fieldsOf(kept), ...header }),
      }))
      const recreated = plan.recreate.map(({ _meta: { guid }, ...fields }): DraftChange => {
        const block = { ...fields, ...header }
        const data = blocks.find(guid) ? blocks.replace(guid, block, { removed: 0 }) : blocks.seed(block, { guid })
        return { method: 'created', data }
      })
      const removed = plan.remove.map((block) => actions.bury(block))
      const all = [...rewritten, ...recreated, ...removed]
      if (all.length > 0) {
        const counts = {
          actions_created: recreated.length,
          actions_modified: rewritten.length,
          actions_deleted: removed.length,
        }
        const message = `Back to the snapshot ${snapshot.label ? `"${snapshot.label}"` : 'without a label'}`
        const now = { id: store.random(`restore ${_meta.guid} ${store.writes}`).hex(16), timestamp: cluster.now() }
        actions.record(_meta.guid, call.user, {
          message,
          noticeable_changes,
          ...counts,
          action_guids: all.map(({ data }) => data._meta.guid),
          revisions: [{ ...now, description: message, operations, ...counts }],
        })
        actions.announce(all)
      }
      const guids = (changes: DraftChange[]) => changes.map(({ data }) => data._meta.guid)
      return { restored: guids(rewritten), recreated: guids(recreated), removed: guids(removed), failed: {} }
    },
  }
}
