import { updatesOf, type DraftChange } from '../blueprints/blocks'
import type { Block, BlockType } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { collection, recordIn, type Resource } from '../routes'

/** Types whose blocks give a blueprint something to switch on and off. */
const EVENTS = [
  'schedule_repeating_event',
  'storage_event',
  'email_event',
  'system_event_startup',
  'state_page',
  'web_page',
  'uicomponent_page',
  ...['get', 'post', 'put', 'patch', 'delete', 'file'].map((method) => `on_startup_register_uri_${method}`),
]

/** The types of blocks, and what the cluster knows of their use. */
export const blockTypes: Resource = ({ store }) => {
  const types = store.collection<BlockType>('blueprintactiontypes')
  const blocks = store.collection<Block>('blueprintactions')

  /** How often each type stands at the other end of a pin, over all saved blocks. */
  function neighbours({ type, method, pin }: Record<string, string>) {
    const side = method === 'in' ? 'in_pins' : 'out_pins'
    const id = method === 'in' ? 'in_id' : 'out_id'
    const counts = new Map<string, number>()
    for (const block of blocks.all()) {
      if (block.type !== type) continue
      for (const wire of block[side] ?? []) {
        const other = wire.action_guid && (!pin || wire[id] === pin) && blocks.find(wire.action_guid)?.type
        if (other) counts.set(other, (counts.get(other) ?? 0) + 1)
      }
    }
    return [...counts].toSorted((a, b) => b[1] - a[1])
  }

  return {
    ...collection<BlockType>({ path: 'blueprintactiontypes', records: types, calls: ['search', 'get'] }),
    'POST blueprintactiontypes/types': (call) => {
      const byName = new Map(types.all().map((type) => [type.type, type]))
      const { types: asked } = recordIn(call)
      return (Array.isArray(asked) ? asked : []).flatMap((type) => byName.get(type) ?? [])
    },
    'GET _system/blueprintactions/system/events': () => ({ events: EVENTS }),
    'GET blueprintactions/knowledge/next-blocks': ({ query }) => {
      const found = neighbours(query)
      const total = found.reduce((sum, [, count]) => sum + count, 0)
      const suggestions = found.map(([type, count]) => ({ type, share: count / total }))
      return { total, suggestions: suggestions.slice(0, Number(query.limit ?? 25)) }
    },
  }
}

/** Makes or changes a type, and tells those who have blocks of it open. */
export function changeBlockType({ store, channels }: Cluster, name: string, fields: Partial<BlockType>): void {
  const types = store.collection<BlockType>('blueprintactiontypes')
  const before = types.all().find(({ type }) => type === name)
  const after = { ...before, ...fields, type: name } as BlockType
  const { update_hash } = (before ? types.replace(before._meta.guid, after) : types.create(after))._meta

  for (const data of store.collection<Block>('blueprintactions').all()) {
    if (data.type !== name) continue
    const type = { component_type: name, component_update_hash: update_hash }
    const change: DraftChange = { method: 'component-updated', data, ...type }
    channels.publish(updatesOf(data.blueprint_guid), 'guid-unsaved', change)
  }
}
