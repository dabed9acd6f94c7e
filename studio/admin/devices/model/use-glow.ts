import { onScopeDispose, shallowReactive } from 'vue'

/** Remembers what has just changed, each key for so many milliseconds. */
export function useGlow(milliseconds: number): { light(key: string): void; isLit(key: string): boolean } {
  const timers = shallowReactive(new Map<string, ReturnType<typeof setTimeout>>())
  onScopeDispose(() => timers.forEach(clearTimeout))
  return {
    light(key) {
      clearTimeout(timers.get(key))
      timers.set(
        key,
        setTimeout(() => timers.delete(key), milliseconds),
      )
    },
    isLit: (key) => timers.has(key),
  }
}
