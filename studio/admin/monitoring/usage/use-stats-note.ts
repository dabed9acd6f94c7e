import { shallowRef } from 'vue'
import { statsNote, type StatsNote } from '../cluster-stats'

/** The reason why a page's statistics can't be read. The first one stays until the page is left. */
export function useStatsNote(kind: 'Memory' | 'Usage') {
  const note = shallowRef<StatsNote | null>(null)
  /** Wraps a request, so that the page notes its failure. */
  const noting =
    <Answer>(read: () => Promise<Answer>) =>
    async (): Promise<Answer> => {
      try {
        return await read()
      } catch (error) {
        note.value ??= statsNote(kind, error)
        throw error
      }
    }
  return { note, noting }
}
