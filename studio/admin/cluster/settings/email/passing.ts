import { onBeforeUnmount, shallowRef, type ShallowRef } from 'vue'

/** A message to the operator that goes by itself. */
export function usePassing<Said>(): { said: ShallowRef<Said | null>; say(next: Said | null, ms?: number): void } {
  const said = shallowRef<Said | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  onBeforeUnmount(() => clearTimeout(timer))
  return {
    said,
    say(next, ms = 0) {
      clearTimeout(timer)
      said.value = next
      if (next !== null) timer = setTimeout(() => (said.value = null), ms)
    },
  }
}
