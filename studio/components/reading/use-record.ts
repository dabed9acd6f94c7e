// The record of a detail page, and the actions on it: docs/detail-pages.md.

import { onBeforeUnmount, shallowRef, watch } from 'vue'
import { refusalOf, type Refusal } from '../form/refusal'
import { useReading, type Reading } from './use-reading'

/** The progress of an action on the record. */
export interface Progress {
  isRunning?: boolean
  isDone?: boolean
  refusal?: Refusal
}

export interface RecordOptions<Value> {
  /** The cluster's path of the record. The page shows another one as soon as it changes, and none while it is empty. */
  path(): string
  read(path: string): Promise<Value>
  /** Reads the record again so many milliseconds after each answer. */
  pause?: number
}

export interface RecordReading<Value> extends Reading<Value | null> {
  /**
   * Runs an action on the record, each name once at a time. The record that `action` answers is shown from then on.
   * After a refusal the record is read again, since the page may be old; the refusal goes once the record changes. True
   * when the action was done and the page still shows the record.
   */
  run(name: string, action: () => Promise<Value | void>): Promise<boolean>
  /** The progress of the last action under this name. */
  progress(name: string): Progress
}

export function useRecord<Value>({ path, read, pause }: RecordOptions<Value>): RecordReading<Value> {
  const reading = useReading<Value | null>(() => read(path()), null, pause)
  const actions = shallowRef<Readonly<Record<string, Progress>>>({})
  /** Counts the records that the page went to. Answers about an earlier one come too late. */
  let visit = 0
  /** Counts readings that follow a refusal. The refusal is about the record that they bring, so it stays. */
  let followUps = 0

  const note = (name: string, progress: Progress) => void (actions.value = { ...actions.value, [name]: progress })

  async function run(name: string, action: () => Promise<Value | void>): Promise<boolean> {
    if (actions.value[name]?.isRunning) return false
    const own = visit
    note(name, { isRunning: true })
    try {
      const value = await action()
      if (own !== visit) return false
      if (value) reading.take(value)
      note(name, { isDone: true })
      return true
    } catch (error) {
      if (own !== visit) return false
      note(name, { refusal: refusalOf(error) })
      followUps++
      void reading.load().finally(() => followUps--)
      return false
    }
  }

  watch(
    () => path(),
    (now) => {
      visit++
      actions.value = {}
      reading.reset()
      if (now) void reading.load()
    },
    { immediate: true },
  )
  watch(
    () => JSON.stringify(reading.value),
    () => {
      const standing = Object.entries(actions.value).filter(([, { refusal }]) => !refusal)
      if (!followUps) actions.value = Object.fromEntries(standing)
    },
    { flush: 'sync' },
  )
  onBeforeUnmount(() => visit++)
  return Object.assign(reading, { run, progress: (name: string) => actions.value[name] ?? {} })
}
