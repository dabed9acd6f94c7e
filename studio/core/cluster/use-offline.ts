import { onScopeDispose, ref, type Ref } from 'vue'
import { ClusterSocket } from './cluster-socket'
import { useEvent } from '../events/eventhub'

/** An interruption that is shorter than this is not worth mentioning. */
export const GRACE_MS = 2000

/** True while the cluster is out of reach. With `since`, only after so many milliseconds of it. */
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
