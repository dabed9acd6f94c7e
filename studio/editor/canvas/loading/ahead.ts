import { updatesOf } from '#core/blueprints/blueprint-channel'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket, type BroadcastMessage } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/hub'
import type { BlueprintRecord } from '../../model/records'
import { guidInAddress } from './blueprint-address'
import { isEdit } from './heard-edits'
import { getBlueprint } from './blueprint-record'
import { fetchActions, type Rows } from './fetch-actions'

export interface Ahead {
  readonly record: Promise<BlueprintRecord>
  readonly rows: Promise<Rows>
}

/** Asks over HTTP, where a large answer comes at once. On the socket the page takes it in pieces, when it has time. */
const overHttp: Pick<typeof ClusterSocket, 'request'> = {
  request: (method = 'GET', path, { query = {}, body } = {}) =>
    ClusterRest.request(method, `${path}?${new URLSearchParams(query as Record<string, string>)}`, { body }),
}

let asked: (Ahead & { guid: string; isOld: boolean }) | null = null

const hear = (broadcast: BroadcastMessage) => void (asked && isEdit(broadcast) && (asked.isOld = true))
/** An answer is old once the connection was lost: nobody hears what is edited until it is back. */
const followConnection = (state: string) => void (asked && state === 'closed' && (asked.isOld = true))

/** Asks for the blueprint of the window's address while the editor's code is still being read. */
export async function askAhead({ pathname, search }: Pick<Location, 'pathname' | 'search'> = location): Promise<void> {
  const name = /^\/[^/]+\/blueprints\/view\/([^/]+)\/?$/.exec(pathname)?.[1]
  const guid = name && guidInAddress(ClusterRest.customHost, name)
  if (!guid || new URLSearchParams(search).get('production') === 'true') return
  const record = getBlueprint(ClusterSocket, guid, false)
  // Subscribes before asking, so that no change in between is missed.
  const heard = ClusterSocket.subscribe(updatesOf(guid))
  const rows = heard.then(() => fetchActions(overHttp, guid, false))
  for (const answer of [record, rows]) answer.catch(() => {})
  asked = { guid, record, rows, isOld: false }
  eventhub.on('broadcast', hear)
  eventhub.on('connection:state', followConnection)
  await heard.catch(() => {})
}

/** Hands the early answers to the first editor of the page; null if something may have been edited since then. */
export function takeAhead(guid: string, production: boolean): Ahead | null {
  const own = asked
  asked = null
  eventhub.off('broadcast', hear)
  eventhub.off('connection:state', followConnection)
  return own?.guid === guid && !production && !own.isOld ? own : null
}
