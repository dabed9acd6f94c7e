interface Cluster {
  request(method: string, path: string, options: { body: object }): Promise<unknown>
}

/** The channel of everybody's changes to a blueprint, and of what its windows tell each other. */
export const updatesOf = (guid: string): string => `blueprintactions:updates:${guid}`

interface Said {
  event: string
  message: object
  /** The only window that it is meant for. */
  target_websocket_id?: string
}

/** Says something on that channel. The cluster adds who it is from. */
export const say = (cluster: Cluster, guid: string, said: Said): Promise<unknown> =>
  cluster.request('POST', `blueprintactions/realtime/${encodeURIComponent(guid)}`, { body: said })

/** The same for news that nobody waits for: what can't be sent is left out. */
export const tellWindows = (cluster: Cluster, guid: string, event: string, message: object = {}): void =>
  void say(cluster, guid, { event, message }).catch(() => {})
