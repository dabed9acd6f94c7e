import { eventhub } from '#core/eventhub'
import { onBeforeUnmount, shallowReactive } from 'vue'

/** What one card shows, and how far reading it has come. */
export interface Reading<Value> {
  /** The last answer; it stays when a later read fails. */
  value: Value
  isLoading: boolean
  /** Whether an answer has ever come. */
  wasRead: boolean
  error: unknown
  load(): Promise<void>
}

/**
 * Reads for as long as the component lives, and again `pause` milliseconds after each answer. A read that failed is
 * made again as soon as the connection is back.
 */
export function useReading<Value>(read: () => Promise<Value>, first: Value, pause = 0): Reading<Value> {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isGone = false

  async function load(): Promise<void> {
    if (reading.isLoading || isGone) return
    clearTimeout(timer)
    reading.isLoading = true
    try {
      reading.value = await read()
      reading.wasRead = true
      reading.error = null
    } catch (error) {
      reading.error = error
    }
    reading.isLoading = false
    if (pause && !isGone) timer = setTimeout(load, pause)
  }

  const reading: Reading<Value> = shallowReactive({ value: first, isLoading: false, wasRead: false, error: null, load })
  const retry = () => void (reading.error && load())
  eventhub.on('site:online', retry)
  onBeforeUnmount(() => {
    isGone = true
    clearTimeout(timer)
    eventhub.off('site:online', retry)
  })
  return reading
}
