import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { isObject } from '#libs/values'

/** Whether a broadcast is about an edit. On the same channel colleagues also say that they come and go. */
export const isEdit = ({ event }: BroadcastMessage): boolean => event?.endsWith('unsaved') ?? false

/** The blocks that an edit is about, and whether the cluster still has them. */
export function blocksIn({ message }: BroadcastMessage): { guid: string; isGone: boolean }[] {
  return [message].flat().flatMap((change) => {
    const block = isObject(change) && isObject(change.data) ? change.data._meta : null
    if (!isObject(block) || typeof block.guid !== 'string') return []
    return { guid: block.guid, isGone: isObject(change) && change.method === 'removed' }
  })
}
