import type { ClusterSocket } from '#core/cluster/cluster-socket'

/** The parts of the cluster connection that the editor uses. */
export type Cluster = Pick<typeof ClusterSocket, 'request' | 'websocket_id'>
