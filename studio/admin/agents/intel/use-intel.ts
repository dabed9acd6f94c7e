import { useReading } from '#components/reading/use-reading'
import { computed, reactive, ref, watch } from 'vue'
import {
  findLearnings,
  initializeIntel,
  intelFailure,
  readFilters,
  readStatus,
  type Learning,
  type LearningFilters,
} from './learnings'

const UNKNOWN = { isInitialized: false, entries: 0, schema: 1 }
const NOTHING = { learnings: [] as readonly Learning[], total: 0 }

/** The cluster's store of learnings, and those that match. Each answer about the store is followed by a search. */
export function useIntel(filters: () => LearningFilters = () => readFilters('')) {
  const status = useReading(readStatus, UNKNOWN)
  const found = useReading(() => findLearnings(filters()), NOTHING)
  const isChanging = ref(false)
  /** Why the last change was refused. */
  const refusal = ref('')
  const error = computed(() => {
    const failed = status.error ?? found.error
    return refusal.value || (failed ? intelFailure(failed) : '')
  })

  /** Drops the answer to what was asked before, whatever it will be. */
  function forget(): void {
    if (found.isLoading) found.take(found.value)
  }
  function search(): void {
    refusal.value = ''
    forget()
    void found.load()
  }
  watch(
    () => status.value,
    // A store that was taken back has no failed search to show.
    ({ isInitialized }) => (isInitialized ? search() : found.reset()),
  )

  function load(): Promise<void> {
    refusal.value = ''
    return status.load()
  }

  /** Changes the store, and reads it again. */
  async function change(ask: () => Promise<unknown>): Promise<void> {
    isChanging.value = true
    refusal.value = ''
    try {
      await ask()
      await status.load()
    } catch (error) {
      refusal.value = intelFailure(error, 'change')
    }
    isChanging.value = false
  }

  void load()
  const initialize = () => change(initializeIntel)
  return reactive({ status, found, error, refusal, isChanging, load, search, forget, change, initialize })
}

export type Intel = ReturnType<typeof useIntel>
