import { tellWindows } from '#core/blueprints/blueprint-channel'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { isObject, recordsIn } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { readContributors, type Contributors } from './contributors'

/**
 * A draft names only its last author. Whoever comes to a blueprint, or was away, asks the other windows for those before.
 * What none of them knows stays unknown.
 */
export function createToldContributors(
  { cluster, isReadOnly, people, state }: Pick<Foundation, 'cluster' | 'isReadOnly' | 'people' | 'state'>,
  { unnamed, noteTold }: Pick<Contributors, 'unnamed' | 'noteTold'>,
) {
  const say = (event: string, message: object) =>
    state.blueprint && tellWindows(cluster, state.blueprint._meta.guid, event, message)

  return {
    /** The newest blocks are there. Names can only be added to drafts that are known. */
    ask(): void {
      if (!isReadOnly.value) say('contributors-asked', {})
    },
    hearAsked({ websocket_id: to }: BroadcastMessage): void {
      if (to === cluster.websocket_id || state.isLoading || state.servingFromCache) return
      const drafts = unnamed()
      const names = Object.values(drafts).flatMap((draft) => draft.names)
      if (names.length) say('contributors-told', { to, drafts, people: people.introduce(names) })
    },
    hearAnswer({ message }: BroadcastMessage): void {
      if (!isObject(message) || message.to !== cluster.websocket_id) return
      // They may have left before this window could meet them.
      for (const person of recordsIn(message.people)) people.meet(person)
      noteTold(readContributors(message.drafts))
    },
  }
}
