import { ClusterHome } from '../model/cluster-home'
import { onScopeDispose, reactive } from 'vue'

const SECONDS = 120

/** Lets new devices join one radio for two minutes. The node ends that by itself, also when the page is left before. */
export function usePairing() {
  let until = 0
  let timer: ReturnType<typeof setInterval> | undefined

  /** Reads the remaining time from the clock, since windows in the background count late. */
  function count(): void {
    pairing.left = Math.ceil((until - Date.now()) / 1000)
    if (pairing.left <= 0) stop()
  }

  function stop(): void {
    clearInterval(timer)
    pairing.left = 0
  }

  const pairing = reactive({
    /** Seconds; 0 while no device can join. */
    left: 0,
    adapter: '',
    isAsking: false,
    async open(adapter: string): Promise<void> {
      await asking(ClusterHome.pair(adapter, SECONDS))
      Object.assign(pairing, { adapter, left: SECONDS })
      until = Date.now() + SECONDS * 1000
      clearInterval(timer)
      timer = setInterval(count, 1000)
    },
    async close(): Promise<void> {
      await asking(ClusterHome.pair(pairing.adapter, 0))
      stop()
    },
  })

  function asking(request: Promise<void>): Promise<void> {
    pairing.isAsking = true
    return request.finally(() => (pairing.isAsking = false))
  }

  onScopeDispose(stop)
  return pairing
}
