import { onScopeDispose, ref, type Ref } from 'vue'
import { ClusterSocket } from './cluster-socket'
import { useEvent } from '../events/eventhub'

/** A connection that comes back within this time was never worth a word. */
export const GRACE_MS = 2000

/** No answer can come, for so long already: a page that waits for one says so. */
export function useOffline(since = 0): Readonly<Ref<boolean>> {
  const isOffline = ref(ClusterSocket.state === 'closed')
  let timer: ReturnType<typeof setTimeout> | undefined
  useEvent('connection:state', (state) => {
    clearTimeout(timer)
    if (state !== 'open' && since) timer = setTimeout(() => (isOffline.value = true), since)
    else isOffline.value = state !== 'open'
  })
  onScopeDispose(() => clearTimeout(timer))
  return isOffline
}
