import type { SyncStatus } from '#libs/records'
import { isObject } from '#libs/values'
import { reactive } from 'vue'
import { windowSync } from '#core/window/desktop'

const STATES: readonly unknown[] = ['idle', 'running', 'paused', 'error']
/** A sync that is over sooner is not worth a notice. */
const REVEAL_MS = 1500

export function syncIndicatorVisible(
  state: SyncStatus['state'],
  revealRunning: boolean,
  dismissed: boolean,
  routeName: unknown,
): boolean {
  if (routeName === 'assistant_window' || state === 'idle') return false
  if (state === 'running' && !revealRunning) return false
  return state === 'paused' || !dismissed
}

type SyncSource = Pick<typeof windowSync, 'status' | 'onProgress'>

export function createSyncNotice({ status, onProgress }: SyncSource = windowSync) {
  const notice = reactive<SyncStatus & { dismissed: boolean; revealRunning: boolean }>({
    state: 'idle',
    done: 0,
    total: 0,
    host: null,
    lastError: null,
    dismissed: false,
    revealRunning: false,
  })
  let requestId = 0
  let destroyed = false
  let reveal: ReturnType<typeof setTimeout> | undefined

  function apply(next: SyncStatus): boolean {
    if (destroyed || !isObject(next) || !STATES.includes(next.state)) return false
    const host = next.host ?? notice.host
    const starts = next.state === 'running' && (notice.state !== 'running' || host !== notice.host)
    if (starts || host !== notice.host) notice.dismissed = false
    if (starts || next.state !== 'running') {
      clearTimeout(reveal)
      notice.revealRunning = false
    }
    if (starts) reveal = setTimeout(() => (notice.revealRunning = true), REVEAL_MS)
    const { state, done, total, lastError } = next
    Object.assign(notice, { state, done, total, host, lastError })
    return true
  }

  /** Asks for the state. A state that was pushed meanwhile is newer than the answer. */
  async function poll(): Promise<void> {
    const own = ++requestId
    const answer = await status()
    if (own === requestId) apply(answer)
  }

  const stopFollowing = onProgress((pushed) => {
    if (apply(pushed)) requestId++
  })

  function dispose(): void {
    destroyed = true
    clearTimeout(reveal)
    stopFollowing()
  }

  return { notice, poll, dispose }
}
