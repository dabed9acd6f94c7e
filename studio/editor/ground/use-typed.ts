import { onBeforeUnmount } from 'vue'

/**
 * What is typed into a field of a block counts when the field is left, and so it does when the page goes or the block
 * leaves the view meanwhile. `forget` hears that it is settled: what was kept for the case of a crash can go.
 */
export function useTyped(write: () => void, forget = () => {}) {
  let isTyping = false
  // Captured, to come before the listener of the same event that sends the waiting drafts.
  const first = { capture: true }

  function commit(): void {
    write()
    forget()
  }

  function stop(): void {
    isTyping = false
    window.removeEventListener('beforeunload', commit, first)
  }

  function end(): void {
    if (!isTyping) return
    stop()
    commit()
  }

  onBeforeUnmount(() => {
    if (isTyping) loseTyped()
    end()
  })
  return {
    begin(): void {
      isTyping = true
      window.addEventListener('beforeunload', commit, first)
    },
    end,
    /** What was typed is settled in another way, or given up. */
    drop(): void {
      stop()
      forget()
    },
  }
}

const PAUSE_MS = 2000
let lostAt = -Infinity

/** The operator types, and there is no field for it. */
const loseTyped = (): void => void (lostAt = Date.now())

/** Whether the operator still types where no field is: until they pause, their keys are no commands. */
export function isTypedOn(): boolean {
  if (Date.now() - lostAt > PAUSE_MS) return false
  lostAt = Date.now()
  return true
}
