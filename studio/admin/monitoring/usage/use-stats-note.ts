import { shallowRef } from 'vue'
import { statsNote, type StatsNote } from '../cluster-stats'

/** Why a page's statistics can't be read: the first reason stays until the page is left. */
export function useStatsNote(kind: 'Memory' | 'Usage') {
  const note = shallowRef<StatsNote | null>(null)
  /** The same request, whose failure the page notes. */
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
