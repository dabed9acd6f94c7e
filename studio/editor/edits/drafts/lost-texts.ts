import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import { isAgentAuthor } from '#libs/agent-drafts'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { ColleagueNews, News } from './colleague-news'
import type { Shown } from './glossary'
import { fieldOf, valuesOf } from './join-edits'
import { createOwnTexts, type OwnText, type OwnTextsOptions } from './own-texts'
import type { PutOff } from './put-off'
import type { ReturnedWork } from './returned-work'
import { shortForm, type ToldEdits } from './told-edits'

type LostTextsOptions = OwnTextsOptions &
  Pick<Foundation, 'blocks'> & {
    toldEdits: Pick<ToldEdits, 'askSince' | 'mayLack' | 'replacerOf'>
    news: Pick<ColleagueNews, 'tellAll'>
    putOff: Pick<PutOff, 'onceSettled'>
    returned: Pick<ReturnedWork, 'isLost'>
  }

type Replacer = NonNullable<ReturnType<ToldEdits['replacerOf']>>

const holds = (block: ActionRecord | undefined, { name, short }: OwnText): boolean =>
  block !== undefined && shortForm(valuesOf(block)[name]) === short

/** Nobody waits for what others have to say of an earlier page. */
const ANSWER_MS = 3000

/**
 * Tells the operator when somebody replaces a text of theirs without having seen it. The other window tells it too, but
 * only once the cluster has answered: by then it may have ended, or the operator's own.
 */
export function createLostTexts(options: LostTextsOptions) {
  const { blocks, state, username, toldEdits, news, putOff, returned } = options
  const own = createOwnTexts(options)
  /** Texts that gave way to an earlier one, which soon gives way again itself, and who has set that. */
  const unsure = new Map<OwnText, Replacer>()
  /** Texts that went while nobody was named for it. The next copy of the block may say who it was. */
  const unnamed = new Set<OwnText>()

  /** Who has set what stands in the text's place now. */
  function replacerOf({ guid, name, before, field }: OwnText, shown: Shown): Replacer | undefined {
    const key = fieldOf(name)
    const replacer = toldEdits.replacerOf(guid, key, settingsOf(shown)[key], field)
    // Unless a window has set it again, what was saved or there before comes back by a reset: that is told as such.
    const isBack = !shown.modified_user || shortForm(valuesOf(shown)[name]) === before
    if (isBack && !replacer?.isNewer) return undefined
    const { modified_user: author } = shown
    // Without a word of theirs the block's author counts, unless that is only this window, which has taken theirs in.
    const isUnheard = author && author !== username() && !isAgentAuthor(author) && toldEdits.mayLack()
    return isUnheard ? (replacer ?? { who: author, isNewer: true, hasSeen: false }) : replacer
  }

  /** Follows these texts no longer, and tells who has replaced those that are `lost`. */
  function finish(over: readonly OwnText[], lost: readonly (readonly [OwnText, Replacer])[]): void {
    own.forget(over)
    function placeOf({ guid, name }: OwnText): number {
      const block = blocks.records.get(guid)
      return block ? Object.keys(valuesOf(block)).indexOf(name) : -1
    }
    // Of several texts of a block the notice names the first one, as the other window does: it comes last here.
    const sorted = lost.toSorted(([one], [other]) => placeOf(other) - placeOf(one))
    const told = sorted.map(([{ guid, text: was }, { who }]): [string, News] => {
      return [guid, { kind: 'overridden', who, was, tells: 'replaced' }]
    })
    news.tellAll(new Map(told))
  }

  /** Tells of those texts that somebody has replaced without having seen them. */
  function tellLost(texts: readonly OwnText[], isSettled = false): void {
    const over: OwnText[] = []
    const lost: [OwnText, Replacer][] = []
    for (const text of texts) {
      const shown = blocks.records.get(text.guid)
      if (!shown || shown.is_removed || holds(shown, text)) continue
      const replacer = replacerOf(text, shown)
      const isNews = replacer && !replacer.hasSeen && replacer.who !== username()
      if (isNews && !replacer.isNewer && !isSettled) {
        unsure.set(text, replacer)
        putOff.onceSettled(() => unsure.delete(text) && finish([text], [[text, replacer]]))
        continue
      }
      if (replacer || !shown.modified_user) over.push(text)
      else unnamed.add(text)
      if (isNews) lost.push([text, replacer])
    }
    finish(over, lost)
  }

  /** The next page needn't ask for what the other window has told. */
  const forgetTold = () => own.forget(own.all().filter(({ guid, text }) => returned.isLost(guid, text)))

  return {
    hasSet: own.hasSet,
    noteEdit: own.noteEdit,
    forgetTold,
    /** The operator gives up what the cluster has refused in these blocks. Nobody has replaced it. */
    forgetIn: (guids: readonly string[]): void => own.forget(own.all().filter(({ guid }) => guids.includes(guid))),
    /** What an undo would have brought back to these fields is no text that anybody has seen. */
    forgetUndone: (guid: string, keys: readonly string[]): void =>
      own.forget(own.all().filter((text) => text.guid === guid && keys.includes(fieldOf(text.name)))),

    follow(changes: readonly BlockChange[]): void {
      const texts = own.all()
      // The timeline shows the blocks of another day.
      if (!texts.length || state.timelineMode) return
      const before = new Map(changes.map((change) => [change.guid, change.before]))
      for (const text of unsure.keys()) if (holds(blocks.records.get(text.guid), text)) unsure.delete(text)
      const isGone = (text: OwnText) => holds(before.get(text.guid), text) || unnamed.delete(text)
      tellLost(texts.filter((text) => before.has(text.guid) && isGone(text)))
    },

    /** Tells what became of the texts with which the last page has ended, and follows those that still stand. */
    async followLeft(): Promise<void> {
      const texts = own.takeLeft()
      if (!texts.length) return
      own.goOnWith(texts)
      forgetTold()
      const isAnswered = await toldEdits.askSince(Math.min(...texts.map(({ at }) => at)), ANSWER_MS)
      // Otherwise the next page asks again.
      if (isAnswered) tellLost(texts.filter(own.has), true)
    },
  }
}

export type LostTexts = ReturnType<typeof createLostTexts>
