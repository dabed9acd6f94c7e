import { Logger } from '#core/events/logger'
import type { Lifetime } from '#core/events/lifetime'
import type { Foundation } from '../../ground/foundation'
import type { ColleagueNews, News } from './colleague-news'
import type { ReturnedWork } from './returned-work'

const log = new Logger('BlueprintView')

/** In this time a colleague's window writes its newest edit over a late write. */
export const SETTLED_MS = 10_000

export type PutOffOptions = Pick<Foundation, 'blocks' | 'state'> & {
  lifetime: Pick<Lifetime, 'after'>
  news: Pick<ColleagueNews, 'tellAll' | 'validationName'>
  returned: Pick<ReturnedWork, 'followPutOff'>
}

/** Puts off what others do while the timeline shows the blocks of another day, until today's are there again. */
export function createPutOff({ blocks, lifetime, news, returned, state }: PutOffOptions) {
  const deeds: (() => unknown)[] = []
  /** The newest news of each block, while the deeds are done. */
  let toTell: Map<string, News> | undefined

  const onceToday = <Result>(deed: () => Result): Result | undefined =>
    state.timelineMode || toTell ? void deeds.push(deed) : deed()

  return {
    onceToday,
    /** Does it once other windows have had time to write their newest edits. */
    onceSettled: (deed: () => unknown): unknown => lifetime.after(SETTLED_MS, () => onceToday(deed)),

    tellAll(told: ReadonlyMap<string, News | null>): void {
      if (!toTell) return news.tellAll(told)
      for (const [guid, one] of told) if (one) toTell.set(guid, { ...one, name: one.name ?? news.validationName(guid) })
    },

    /** The timeline has closed. */
    async takePutOff(): Promise<void> {
      if (toTell) return
      const told = (toTell = new Map())
      // One after the other, as they came: each is judged by what the one before has left on the canvas.
      for (let deed; (deed = deeds.shift());)
        try {
          await deed()
        } catch (error) {
          log.error('Could not take in what was put off:', error)
        }
      toTell = undefined
      returned.followPutOff()
      // A removal that was taken back is no news.
      news.tellAll([...told].filter(([guid, { kind }]) => kind !== 'removed' || blocks.records.get(guid)?.is_removed))
    },
  }
}

export type PutOff = ReturnType<typeof createPutOff>
