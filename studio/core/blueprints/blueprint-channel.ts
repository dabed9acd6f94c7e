interface Cluster {
  request(method: string, path: string, options: { body: object }): Promise<unknown>
}

/** The channel that carries everybody's changes to a blueprint, and the messages between its windows. */
export const updatesOf = (guid: string): string => `blueprintactions:updates:${guid}`

interface Said {
  event: string
  message: object
  /** The only window that the message is meant for. */
  target_websocket_id?: string
}

/** Sends a message on the channel of a blueprint. The cluster adds the sender. */
export const say = (cluster: Cluster, guid: string, said: Said): Promise<unknown> =>
  cluster.request('POST', `blueprintactions/realtime/${encodeURIComponent(guid)}`, { body: said })

/** Sends news that nobody waits for, so a failure is ignored. */
export const tellWindows = (cluster: Cluster, guid: string, event: string, message: object = {}): void =>
  void say(cluster, guid, { event, message }).catch(() => {})
