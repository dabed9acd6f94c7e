// What a detail page knows of one record, and what it does to it: docs/detail-pages.md.

import { onBeforeUnmount, shallowRef, watch } from 'vue'
import { refusalOf, type Refusal } from '../form/refusal'
import { useReading, type Reading } from './use-reading'

/** How far something that the page does has come. */
export interface Progress {
  isRunning?: boolean
  isDone?: boolean
  refusal?: Refusal
}

export interface RecordOptions<Value> {
  /** Where the record is. The page shows another one as soon as it changes, and none while it is empty. */
  path(): string
  read(path: string): Promise<Value>
  /** Reads it again so many milliseconds after each answer. */
  pause?: number
}

export interface RecordReading<Value> extends Reading<Value | null> {
  /**
   * Does something to the record, each thing once at a time. The record that `action` answers is shown from then on.
   * After a refusal it is read again, since the page may be old; the refusal goes once the record changes. True when it
   * was done and the page still shows the record.
   */
  run(name: string, action: () => Promise<Value | void>): Promise<boolean>
  /** Of what `run` did last under this name. */
  progress(name: string): Progress
}

export function useRecord<Value>({ path, read, pause }: RecordOptions<Value>): RecordReading<Value> {
  const reading = useReading<Value | null>(() => read(path()), null, pause)
  const actions = shallowRef<Readonly<Record<string, Progress>>>({})
  /** Moves when the page leaves a record: what is answered about that one comes too late. */
  let visit = 0
  /** Readings on their way that follow a refusal: it speaks of the record that they bring. */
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
