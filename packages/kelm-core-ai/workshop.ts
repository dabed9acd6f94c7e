import type { Cache } from './cache'
import { readBlueprint } from './cluster/blocks'
import type { Ask, KelmClient } from './cluster/client'
import type { Memory } from './memory'
import type { Tool } from './tool'

/** The cluster during one call. */
export interface Cluster {
  readonly name: string
  read<T>(method: 'GET' | 'POST', path: string, ask?: Ask): Promise<T>
  /** Writes as the operator's agent, whose name stands under every draft that it writes. */
  write<T>(method: 'POST' | 'PUT' | 'DELETE', path: string, ask?: Ask): Promise<T>
  username(): Promise<string>
}

/** What a tool works with. */
export interface Workshop {
  cluster: Cluster
  memory: Memory
  /**
   * The tools are those of a conversation of the Assistant. There the studio asks the operator by itself, and takes out
   * arguments by which a model would decide in their place.
   */
  isConversation: boolean
  cache: Cache
  /** Shows a draft to the operator. */
  openCanvas?: (blueprint: string) => unknown
  tools(): readonly Tool[]
  signal?: AbortSignal
}

export const clusterFor = (client: KelmClient, signal?: AbortSignal): Cluster => ({
  name: client.name,
  read: (method, path, ask) => client.read(method, path, ask, signal),
  write: (method, path, ask) => client.write(method, path, ask, signal),
  username: client.username,
})

/** After a change: reads the blueprint anew, and makes its copy on the disk. */
export async function lookAgain({ cluster, cache }: Workshop, blueprint: string) {
  const { record, rows } = await readBlueprint(cluster, blueprint)
  await cache.put(record, rows)
  return { record, rows }
}
