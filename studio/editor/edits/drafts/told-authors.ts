import { tellWindows } from '#core/blueprints/blueprint-channel'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { isObject, listOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import type { Authors } from './authors'

const isName = (value: unknown): value is string => typeof value === 'string' && value !== ''

/**
 * A draft names only its last author. Whoever comes to a blueprint, or was away, asks the other windows for those before.
 * What none of them knows stays unknown.
 */
export function createToldAuthors(
  { cluster, isReadOnly, state }: Pick<Foundation, 'cluster' | 'isReadOnly' | 'state'>,
  { unnamed, noteTold }: Pick<Authors, 'unnamed' | 'noteTold'>,
) {
  const say = (event: string, message: object) =>
    state.blueprint && tellWindows(cluster, state.blueprint._meta.guid, event, message)

  return {
    /** The newest blocks are there. Names can only be added to drafts that are known. */
    ask(): void {
      if (!isReadOnly.value) say('authors-asked', {})
    },
    hearAsked({ websocket_id: to }: BroadcastMessage): void {
      if (to === cluster.websocket_id || state.isLoading || state.servingFromCache) return
      const authors = unnamed()
      if (Object.keys(authors).length) say('authors-told', { to, authors })
    },
    hearAnswer({ message }: BroadcastMessage): void {
      if (!isObject(message) || message.to !== cluster.websocket_id || !isObject(message.authors)) return
      noteTold(Object.entries(message.authors).map(([guid, names]) => [guid, listOf(names).filter(isName)]))
    },
  }
}
