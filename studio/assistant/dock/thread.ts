import { computed, shallowRef, type ComputedRef, type ShallowRef } from 'vue'
import { createTalk, type Talk } from './talk'

/** The conversation that the panel shows. */
export function createThread() {
  const talk: ShallowRef<Talk> = shallowRef(createTalk(null))
  const drawn = shallowRef(0)
  let isDue = false

  /** The record has changed. It is drawn once in each frame, however many events came. */
  function changed(): void {
    if (isDue) return
    isDue = true
    requestAnimationFrame(() => {
      isDue = false
      drawn.value++
    })
  }

  /** The view follows the end. */
  const isPinned = shallowRef(true)

  return {
    talk: talk as Readonly<typeof talk>,
    /** Counts the frames in which something has changed. */
    drawn: drawn as Readonly<typeof drawn>,
    changed,
    /** A value of the conversation's record, which is plain, as it stands in each frame. */
    read: <T>(value: (talk: Talk) => T): ComputedRef<T> => computed(() => (void drawn.value, value(talk.value))),
    show(next: Talk): void {
      talk.value = next
      changed()
    },
    isPinned,
    /** At once: the operator has done something, and their next key may be meant for it. */
    toEnd(): void {
      isPinned.value = true
      drawn.value++
    },
  }
}

export type Thread = ReturnType<typeof createThread>
