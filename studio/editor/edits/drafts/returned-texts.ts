import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import { firstText } from './colleague-news'
import { setValues } from './join-edits'
import { dismissDropped, type ValidationState } from './validation-state'

/** A text that gave way to somebody else's, and the notice that tells of it. */
interface LostText {
  readonly guid: string
  readonly was: string
  readonly notice: string
}

export type ReturnedTextsOptions = Pick<Foundation, 'hub' | 'state'> & { validation: ValidationState }

/** Takes back the news of a text that gave way, once it stands in its block again: after a reset, or typed anew. */
export function createReturnedTexts({ hub, state, validation }: ReturnedTextsOptions) {
  let missing: readonly LostText[] = []
  let notices = 0

  return {
    /** Answers a name for the notice that tells of these texts. */
    noteLost(texts: readonly Omit<LostText, 'notice'>[]): string {
      const notice = `lost-texts-${++notices}`
      missing = [...missing, ...texts.map((text) => ({ ...text, notice }))]
      return notice
    },

    follow(changes: readonly BlockChange[]): void {
      // The timeline shows the blocks of another day.
      if (!missing.length || state.timelineMode) return
      const isBack = ({ guid, was }: LostText) =>
        changes.some(
          ({ guid: changed, before, after }) =>
            changed === guid && after && setValues(before, after).some(({ newValue }) => firstText([newValue]) === was),
        )
      const back = missing.filter(isBack)
      missing = missing.filter((text) => !back.includes(text))
      for (const { guid, was, notice } of back) {
        dismissDropped(validation, guid, was)
        if (!missing.some((text) => text.notice === notice)) hub.emit('notifications:close', { id: notice })
      }
    },
  }
}

export type ReturnedTexts = ReturnType<typeof createReturnedTexts>
