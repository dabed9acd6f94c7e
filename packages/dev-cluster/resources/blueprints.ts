import { createBlocks, updatesOf } from '../blueprints/blocks'
import type { Change } from '../blueprints/changes'
import { isTombstone } from '../blueprints/drafts'
import type { Block, Blueprint } from '../blueprints/records'
import { ApiError } from '../errors'
import { createPastRuns } from '../history/runs'
import { personOf, requirePermission } from '../rights'
import { collection, recordIn, type Call, type Resource } from '../routes'
import type { Capture } from '../running/captures'
import { search } from '../search'
import { HOUR, type Stored } from '../store'
import { deployReactComponent } from './react-components'

const TRASH_KEPT = 48 * HOUR

/** The blueprints themselves, who changed them, and how much they ran. */
export const blueprints: Resource = (cluster) => {
  const { store, channels } = cluster
  const records = store.collection<Blueprint>('blueprints')
  const blocks = store.collection<Block>('blueprintactions')
  const changes = store.collection<Change>('blueprintchanges')
  const captures = store.collection<Capture>('blueprintreplays')
  const past = createPastRuns(store)
  const { record } = createBlocks(cluster)

  const blocksOf = (blueprint: string) => blocks.all().filter((block) => block.blueprint_guid === blueprint)
  const changesOf = (blueprint: string) => changes.all().filter((change) => change.blueprint_guid === blueprint)

  const lastChanges = () => new Map(changes.all().map((change) => [change.blueprint_guid, change]))

  function show(blueprint: Stored<Blueprint>, lastOf = lastChanges()): Stored<Blueprint> {
    const last = lastOf.get(blueprint._meta.guid)
    if (!last) return blueprint
    return { ...blueprint, last_modified: { created_by: last.created_by, created: last._meta.created } }
  }

  function find({ params }: Call): Stored<Blueprint> {
    const found = records.all().find(({ short_id }) => short_id === params.guid) ?? records.get(params.guid!)
    if (found._meta.removed > 0) throw new ApiError('DOCUMENT_NOT_FOUND')
    return found
  }

  /** Forgets the blueprints that were removed long enough ago. */
  function emptyTrash(): void {
    const old = store.ago(TRASH_KEPT)
    for (const { _meta } of records.all().filter(({ _meta }) => _meta.removed > 0 && _meta.removed < old)) {
      for (const block of blocksOf(_meta.guid)) blocks.forget(block._meta.guid)
      records.forget(_meta.guid)
    }
  }

  function switched(active: boolean) {
    return (call: Call) => {
      requirePermission(call.user, 'setting_activate_blueprints')
      return show(records.replace(find(call)._meta.guid, { ...find(call), active }))
    }
  }

  function activity(guid: string, hours = 48) {
    const now = Math.floor(store.seconds() / HOUR)
    const first = now - hours + 1
    const own = captures.all().filter((one) => one.blueprint_guid === guid && one._meta.created >= first * HOUR)
    const others = past.ofBlueprint(guid, first * HOUR, store.seconds())
    const counts = Array<number>(hours).fill(0)
    for (const at of [...own.map(({ _meta }) => _meta.created), ...others.map((run) => run.at)]) {
      counts[Math.floor(at / HOUR) - first]!++
    }
    return counts.map((count, i) => ({ hour_start: (first + i) * HOUR, count }))
  }

  return {
    'POST blueprints/search': ({ body }) => {
      emptyTrash()
      const lastOf = lastChanges()
      return search(
        records.all().map((blueprint) => show(blueprint, lastOf)),
        body,
      )
    },
    'POST blueprints': (call) => {
      requirePermission(call.user, 'setting_edit_blueprints')
      const { title = '', active = false, ...fields } = recordIn(call) as Partial<Blueprint>
      const created_by = { user: personOf(call.user), user_guid: call.user._meta.guid }
      const short_id = store.random(`${title} ${records.all().length} ${store.seconds()}`).hex(8)
      const made = records.create({ tags: [], ...fields, title, active, short_id, created_by })
      record(made._meta.guid, call.user, { type: 'created' })
      return show(records.get(made._meta.guid))
    },
    'GET blueprints/:guid': (call) => show(find(call)),
    'PUT blueprints/apply/:guid': (call) => {
      requirePermission(call.user, 'setting_edit_blueprints')
      const before = find(call)
      const { guid } = before._meta
      const after = records.update(guid, call.body)
      if (after.title !== before.title) {
        for (const block of blocksOf(guid).filter((one) => !isTombstone(one))) {
          blocks.replace(block._meta.guid, { ...block, blueprint_title: after.title })
        }
        record(guid, call.user, { blueprint_old_title: before.title })
      }
      return show(records.get(guid))
    },
    'PUT blueprints/update/set/active/:guid': switched(true),
    'PUT blueprints/update/set/inactive/:guid': switched(false),
    'DELETE blueprints/:guid': (call) => {
      requirePermission(call.user, 'setting_remove_blueprints')
      const blueprint = find(call)
      records.replace(blueprint._meta.guid, { ...blueprint, in_trash: true }, { removed: store.seconds() })
      record(blueprint._meta.guid, call.user, { type: 'removed' })
    },
    'POST blueprints/restore': (call) => {
      requirePermission(call.user, 'setting_remove_blueprints')
      emptyTrash()
      const { in_trash: _, ...blueprint } = records.get(String(recordIn(call).guid))
      return show(records.replace(blueprint._meta.guid, blueprint as Blueprint, { removed: 0 }))
    },

    'GET blueprints/deploy/:guid/actions/guids': (call) => {
      const waiting = changesOf(find(call)._meta.guid).filter((change) => !change.deployed)
      return [...new Set(waiting.flatMap((change) => change.action_guids))]
    },
    'POST blueprints/deploy-selected': (call) => {
      requirePermission(call.user, 'setting_save_blueprints')
      const { types } = recordIn(call)
      for (const { type, guid } of (Array.isArray(types) ? types : []) as { type: string; guid: string }[]) {
        if (type === 'update-component') deployReactComponent(cluster, guid)
        if (type !== 'blueprint') continue
        records.replace(guid, { ...records.get(guid), last_deploy: store.seconds() })
        for (const change of changesOf(guid)) changes.replace(change._meta.guid, { ...change, deployed: true })
        channels.publish(updatesOf(guid), 'deploy', { guid }, call.websocketId)
      }
    },

    'POST blueprintactions/activity/bulk': (call) => {
      const { blueprint_guids, hours } = recordIn(call)
      const guids = (Array.isArray(blueprint_guids) ? blueprint_guids : []).map(String)
      const row = (guid: string) => {
        const buckets = activity(guid, Number(hours ?? 48))
        return { total: buckets.reduce((sum, { count }) => sum + count, 0), buckets }
      }
      return { blueprints: Object.fromEntries(guids.map((guid) => [guid, row(guid)])) }
    },
    'GET blueprintactions/activity/:guid': (call) => ({
      buckets: activity(find(call)._meta.guid, Number(call.query.hours ?? 48)),
    }),

    ...collection<Change>({ path: 'blueprintchanges', records: changes, calls: ['search'] }),
    ...collection({ path: 'blueprintactivity', records: store.collection('blueprintactivity'), calls: ['search'] }),
  }
}
