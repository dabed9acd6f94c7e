import { messageOf } from '#libs/values'
import { onBeforeUnmount } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { getBlueprint, REMOVED } from '../../canvas/loading/blueprint-record'

const REFRESH_MS = 60_000

type RecordOptions = Pick<Foundation, 'cluster' | 'hub' | 'isReadOnly' | 'notify' | 'state'>

/**
 * Follows the blueprint's name, and whether it still exists. The studio's windows tell each other; for changes by other
 * programs and older studios the cluster is asked.
 */
export function useFollowRecord({ cluster, hub, isReadOnly, notify, state }: RecordOptions): void {
  const lifetime = createLifetime()

  async function look(): Promise<void> {
    const shown = state.blueprint
    if (document.hidden || isReadOnly.value || !shown) return
    try {
      const now = await getBlueprint(cluster, shown._meta.guid, false)
      // An answer is ignored if the name was changed here meanwhile, which is newer.
      if (state.blueprint === shown && now._meta.update_hash !== shown._meta.update_hash) state.blueprint = now
      if (state.isGone) notify({ id: REMOVED.id, text: 'This blueprint was restored.', tone: 'green', seconds: 4 })
      state.isGone = false
    } catch (error) {
      if (messageOf(error) !== 'DOCUMENT_NOT_FOUND' || state.isRemoved || state.isGone) return
      state.isGone = true
      notify(REMOVED)
    }
  }

  // The cluster accepts saves even if the blueprint was removed, so that is checked after each.
  lifetime.follow(hub, 'bp:save:completed', () => {
    state.isGone = false
    void look()
  })
  lifetime.follow(hub, 'broadcast', ({ event }) => void (event === 'blueprint-renamed' && look()))
  const timer = setInterval(look, REFRESH_MS)
  lifetime.own(() => clearInterval(timer))
  onBeforeUnmount(lifetime.dispose)
}
