import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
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
    toldEdits: Pick<ToldEdits, 'askSince' | 'replacerOf'>
    news: Pick<ColleagueNews, 'tellAll'>
    putOff: Pick<PutOff, 'onceSettled'>
    returned: Pick<ReturnedWork, 'isLost'>
  }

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

  /** Who has set what stands in the text's place now. */
  function replacerOf({ guid, name, before, field }: OwnText, shown: Shown) {
    const key = fieldOf(name)
    const replacer = toldEdits.replacerOf(guid, key, settingsOf(shown)[key], field)
    // Unless a window has set it again, what was there before comes back by a reset: that is told as such.
    const isReset = shortForm(valuesOf(shown)[name]) === before && !replacer?.isNewer
    return isReset ? undefined : replacer
  }

  /** Tells of those texts that somebody has replaced without having seen them. */
  function tellLost(texts: readonly OwnText[], isSettled = false): void {
    const over: OwnText[] = []
    const lost: { guid: string; told: News; place: number }[] = []
    for (const text of texts) {
      const { guid, name, text: was } = text
      const shown = blocks.records.get(guid)
      if (!shown || shown.is_removed || holds(shown, text)) continue
      const replacer = replacerOf(text, shown)
      // An earlier text that comes late soon gives way again.
      if (replacer && !replacer.isNewer && !isSettled) {
        putOff.onceSettled(() => own.has(text) && tellLost([text], true))
        continue
      }
      if (replacer || !shown.modified_user) over.push(text)
      if (!replacer || replacer.hasSeen || replacer.who === username()) continue
      const told: News = { kind: 'overridden', who: replacer.who, was, tells: 'replaced' }
      lost.push({ guid, told, place: Object.keys(valuesOf(shown)).indexOf(name) })
    }
    own.forget(over)
    // Of several texts of a block the notice names the first one, as the other window does: it comes last here.
    lost.sort((one, other) => other.place - one.place)
    news.tellAll(new Map(lost.map(({ guid, told }) => [guid, told])))
  }

  /** The next page needn't ask for what the other window has told. */
  const forgetTold = () => own.forget(own.all().filter(({ guid, text }) => returned.isLost(guid, text)))

  return {
    hasSet: own.hasSet,
    noteEdit: own.noteEdit,
    forgetTold,

    follow(changes: readonly BlockChange[]): void {
      const texts = own.all()
      // The timeline shows the blocks of another day.
      if (!texts.length || state.timelineMode) return
      const before = new Map(changes.map((change) => [change.guid, change.before]))
      tellLost(texts.filter((text) => holds(before.get(text.guid), text)))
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
