import { NOTICE_S } from '#core/notices/notify'
import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { firstText } from './colleague-news'
import { setValues } from './join-edits'
import { dismissDropped, type ValidationState } from './validation-state'

/** What the operator has lost to somebody else, and the notice that tells of it. */
interface LostWork {
  readonly guid: string
  /** The text that gave way. Missing where the whole block did. */
  readonly was?: string
  /** The notice says how to keep the block: that is over when the block has left the canvas. */
  readonly isOverOnceGone: boolean
  readonly notice: LostWorkNotice
}

interface LostWorkNotice {
  readonly id: string
  readonly since: number
  /** Shows the notice again, with only these blocks. */
  tellAgain(id: string, guids: readonly string[]): void
}

export type ReturnedWorkOptions = Pick<Foundation, 'blocks' | 'hub' | 'state'> & { validation: ValidationState }

const isOpen = ({ since }: LostWorkNotice): boolean => Date.now() < since + 1000 * NOTICE_S

/** Whether the text stands in this copy of a block, and not in the other one. */
export const standsOnlyIn = (copy: ActionRecord, other: ActionRecord | undefined, text: string): boolean =>
  setValues(other, copy).some(({ newValue }) => firstText([newValue]) === text)

/** Takes the news of lost work back once that is there again: after an undo, a reset, or typed anew. */
export function createReturnedWork({ blocks, hub, state, validation }: ReturnedWorkOptions) {
  let missing: readonly LostWork[] = []
  let notices = 0

  const isOver = ({ guid, before, after }: BlockChange, lost: LostWork): boolean => {
    if (guid !== lost.guid) return false
    if (!after) return lost.isOverOnceGone
    if (after.is_removed) return false
    if (lost.was === undefined) return !before || before.is_removed === true
    return standsOnlyIn(after, before, lost.was)
  }

  function takeBack(back: readonly LostWork[]): void {
    missing = missing.filter((lost) => !back.includes(lost))
    for (const { guid, was, isOverOnceGone } of back) if (!isOverOnceGone) dismissDropped(validation, guid, was)
    for (const notice of new Set(back.map((lost) => lost.notice))) {
      const rest = missing.filter((lost) => lost.notice === notice)
      if (!rest.length) hub.emit('notifications:close', { id: notice.id })
      else if (isOpen(notice))
        notice.tellAgain(
          notice.id,
          rest.map(({ guid }) => guid),
        )
    }
  }

  function stands(guid: string, text: string): boolean {
    const block = blocks.records.get(guid)
    return block !== undefined && standsOnlyIn(block, undefined, text)
  }

  return {
    /** Whether today's canvas shows the text. */
    isShown: (guid: string, text: string): boolean => !state.timelineMode && stands(guid, text),

    /** Whether a notice tells that this text is lost. */
    isLost: (guid: string, text: string): boolean => missing.some((lost) => lost.guid === guid && lost.was === text),

    /** Answers a name for the notice that tells of it. */
    noteLost(works: readonly Omit<LostWork, 'notice'>[], tellAgain: LostWorkNotice['tellAgain']): string {
      const notice = { id: `lost-work-${++notices}`, since: Date.now(), tellAgain }
      missing = [...missing, ...works.map((work) => ({ ...work, notice }))]
      return notice.id
    },

    follow(changes: readonly BlockChange[]): void {
      // The timeline shows the blocks of another day.
      if (!missing.length || state.timelineMode) return
      takeBack(missing.filter((lost) => changes.some((change) => isOver(change, lost))))
    },

    /** The timeline has closed. A text that was replaced and given back meanwhile has never left today's canvas. */
    followPutOff(): void {
      takeBack(missing.filter(({ guid, was }) => was !== undefined && stands(guid, was)))
    },
  }
}

export type ReturnedWork = ReturnType<typeof createReturnedWork>
