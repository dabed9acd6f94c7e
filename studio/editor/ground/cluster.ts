import type { ClusterSocket } from '#core/cluster/cluster-socket'

/** What the editor's rooms need of the window's connection to its cluster. */
export type Cluster = Pick<typeof ClusterSocket, 'request' | 'websocket_id'>
