import { createBlocks } from '../blueprints/blocks'
import type { Block, Blueprint, PinEntry } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { ApiError } from '../errors'
import { personOf, type UserRecord } from '../rights'
import type { Store } from '../store'

const TYPES = ['web_page', 'web_render', 'homeassistconnection_overview'] as const
/** The wires between the blocks, by their places in the list. */
const WIRES: readonly [from: number, to: number, pin: string][] = [
  [0, 1, 'flow'],
  [0, 1, 'connection'],
  [2, 1, 'object'],
]

/** Makes an ordinary blueprint of three blocks, which answers at the address. Answers its guid. */
export function makeDashboard(cluster: Cluster, user: UserRecord, uri: string, name: string): string {
  const { store } = cluster
  const title = name || 'Home'
  if (dashboardAt(store, uri)) throw new ApiError('PAGE_ADDRESS_TAKEN', { fields: ['uri'] })
  const blocks = store.collection<Block>('blueprintactions')
  const created_by = { user: personOf(user), user_guid: user._meta.guid }
  const short_id = store.random(`${uri} ${store.seconds()}`).hex(8)
  const blueprint = store
    .collection<Blueprint>('blueprints')
    .create({ title, short_id, active: true, tags: [], created_by, home_dashboard: uri })
  const { guid: blueprint_guid } = blueprint._meta

  const made = TYPES.map((type, i) => {
    const position: [number, number] = [i === 2 ? 50_240 : 49_920, 49_600 + 384 * (i % 2)]
    return blocks.create({ type, blueprint_guid, blueprint_title: title, active: true, position })._meta.guid
  })
  for (const [i, guid] of made.entries()) {
    const pins = (side: 0 | 1): PinEntry[] =>
      WIRES.filter((wire) => wire[side] === i).map((wire) => {
        const type = wire[2] === 'connection' ? 'httpconnection' : wire[2]
        return { action_guid: made[wire[side === 0 ? 1 : 0]]!, type, out_id: wire[2], in_id: wire[2] }
      })
    const own = i === 0 ? { event: uri, scopes: ['*public'] } : {}
    blocks.replace(guid, { ...blocks.get(guid), ...own, in_pins: pins(1), out_pins: pins(0) })
  }
  createBlocks(cluster).record(blueprint_guid, user, { type: 'created' })
  return blueprint_guid
}

/** The title of the dashboard that answers there. */
export const dashboardAt = (store: Store, uri: string): string | undefined =>
  store
    .collection<Blueprint>('blueprints')
    .all()
    .find(({ home_dashboard, active, _meta }) => active && home_dashboard === uri && _meta.removed === 0)?.title
