import { useEvent } from '#core/events/eventhub'
import { messageOf } from '#libs/values'
import { computed, onBeforeUnmount, shallowReactive, type ComputedRef } from 'vue'

/** The value that one card shows, and how far reading it has come. */
export interface Reading<Value> {
  /** The last answer; it stays when a later read fails. */
  value: Value
  isLoading: boolean
  /** Has an answer ever come? */
  wasRead: boolean
  error: unknown
  load(): Promise<void>
  /** Shows a value that is known from elsewhere. An answer that is still on its way is older, and dropped. */
  take(value: Value): void
  /** Starts again as if nothing was ever asked. */
  reset(): void
}

/** The parts of a reading that are needed to show it. */
export type ReadingView<Value> = Omit<Reading<Value>, 'take' | 'reset'>

/** The last answer of a reading, also while a new question waits for its own; null after a failure. */
export const lastAnswer = <Value>(reading: ReadingView<Value | null>): ComputedRef<Value | null> =>
  computed((before) => reading.value ?? (reading.error ? null : (before ?? null)))

const FINAL = new Set(['INSUFFICIENT_PERMISSIONS', 'NOT_AVAILABLE_ON_THIS_STORAGE_ENGINE'])

/** Will the cluster give the same refusal however often it is asked? */
export const isFinalRefusal = (error: unknown): boolean => FINAL.has(messageOf(error))

/** Does the reading show an earlier answer because a later one has failed? */
export const isOld = ({ wasRead, error }: ReadingView<unknown>): boolean => wasRead && Boolean(error)

/**
 * Reads a value for as long as the component lives, and again `pause` milliseconds after each answer. It also reads
 * again, even after a failure, when a lost connection or the operator is back.
 */
export function useReading<Value>(read: () => Promise<Value>, first: Value, pause = 0): Reading<Value> {
  let timer: ReturnType<typeof setTimeout> | undefined
  let latest = 0
  let isGone = false

  function settle(answer: Partial<Reading<Value>>): void {
    latest++
    clearTimeout(timer)
    Object.assign(reading, answer, { isLoading: false })
    if (pause && !isGone) timer = setTimeout(load, pause)
  }

  async function load(): Promise<void> {
    if (reading.isLoading || isGone) return
    clearTimeout(timer)
    const own = ++latest
    reading.isLoading = true
    try {
      const value = await read()
      if (own === latest) reading.take(value)
    } catch (error) {
      if (own === latest) settle({ error })
    }
  }

  const nothing = { value: first, isLoading: false, wasRead: false, error: null }
  const reading: Reading<Value> = shallowReactive({
    ...nothing,
    load,
    take: (value: Value) => settle({ value, wasRead: true, error: null }),
    reset() {
      latest++
      clearTimeout(timer)
      Object.assign(reading, nothing)
    },
  })

  const renew = () => void ((reading.wasRead || reading.error) && load())
  useEvent('site:online', renew)
  useEvent('window:back', renew)
  onBeforeUnmount(() => {
    isGone = true
    latest++
    clearTimeout(timer)
  })
  return reading
}
