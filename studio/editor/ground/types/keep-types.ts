import { ClusterInfo } from '#core/cluster/cluster-info'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { isObject } from '#libs/values'
import { createActionTypes } from './action-types'

/** Stores all block types of the cluster, for blueprints that are first opened without a connection. */
export async function keepTypes(): Promise<void> {
  const types = createActionTypes(ClusterSocket)
  await types.refresh(await ClusterInfo.getVersionNumber())
  const rows: unknown = await ClusterSocket.request('POST', 'blueprintactiontypes/search', {
    body: { fields: ['type'], limit: 5000 },
  })
  const names = (Array.isArray(rows) ? rows : []).flatMap((row) => (isObject(row) ? [String(row.type)] : []))
  await types.loadTypesFromCache(names)
}
