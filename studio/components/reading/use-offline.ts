import { ClusterSocket } from '#core/cluster-socket'
import { useEvent } from '#core/eventhub'
import { ref, type Ref } from 'vue'

/** No answer can come: a page that waits for one says so. */
export function useOffline(): Readonly<Ref<boolean>> {
  const isOffline = ref(ClusterSocket.state === 'closed')
  useEvent('connection:state', (state) => void (isOffline.value = state !== 'open'))
  return isOffline
}
