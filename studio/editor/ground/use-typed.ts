import { onBeforeUnmount } from 'vue'

/**
 * Saves what is typed into a field of a block: when the field is left, when the page ends, and when the block goes out
 * of view. `forget` is called when the text is settled, so that the copy for the case of a crash can go.
 */
export function useTyped(write: () => void, forget = () => {}) {
  let isTyping = false
  // Captured, so that this comes before the listener that sends waiting drafts at the same event.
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
    /** Ends the typing without saving, because the text was settled in another way or given up. */
    drop(): void {
      stop()
      forget()
    },
  }
}

const PAUSE_MS = 2000
let lostAt = -Infinity

/** Notes that the field in which the operator types is gone. */
const loseTyped = (): void => void (lostAt = Date.now())

/** Whether the operator still types although the field is gone. Until they pause, their keys are no shortcuts. */
export function isTypedOn(): boolean {
  if (Date.now() - lostAt > PAUSE_MS) return false
  lostAt = Date.now()
  return true
}
