import { ClusterRest } from '#core/cluster/cluster-rest'
import { maskSecret } from '#core/text/secrets'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { isObject } from '#libs/values'
import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import { diffFields, type FieldChange } from '../journal/fields'
import type { Edit } from '../journal/journal'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { Authors } from './authors'
import { firstText, type ColleagueNews, type News } from './colleague-news'
import type { Own } from './glossary'
import { fieldOf, OF_PLACE, setValues, valuesOf } from './join-edits'
import type { PutOff } from './put-off'
import { shortForm, type ToldEdits } from './told-edits'

type LostTextsOptions = Pick<Foundation, 'blocks' | 'state' | 'username'> & {
  authors: Pick<Authors, 'hasSet'>
  toldEdits: Pick<ToldEdits, 'askSince' | 'replacerOf'>
  news: Pick<ColleagueNews, 'tellAll'>
  putOff: Pick<PutOff, 'onceSettled'>
}

/** A text that the operator has set a moment ago. */
interface OwnText {
  readonly guid: string
  /** As `valuesOf` knows it. */
  readonly name: string
  readonly text: string
  readonly short: number
  /** What it has replaced itself. */
  readonly before: number
  /** The whole field, which may hold more than this text. */
  readonly field: number
  readonly at: number
}

const holds = (block: ActionRecord | undefined, { name, short }: OwnText): boolean =>
  block !== undefined && shortForm(valuesOf(block)[name]) === short

/** So long a text may be replaced by somebody who hasn't seen it. */
const UNSEEN_MS = 60_000
/** Nobody waits for what others have to say of an earlier page. */
const ANSWER_MS = 3000

/**
 * Tells the operator when somebody replaces a text of theirs without having seen it. The other window tells it too, but
 * only once the cluster has answered: by then it may have ended, or the operator's own.
 */
export function createLostTexts(
  { blocks, state, username, authors, toldEdits, news, putOff }: LostTextsOptions,
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
) {
  const own = new Map<string, OwnText>()
  /** Those with which the last page has ended. */
  let left: readonly OwnText[] | undefined
  const [host, user] = [ClusterRest.customHost, username()]
  const key = () => scopedStorageKey(host, `bp_texts_${user}_${state.blueprint?._meta.guid}`)
  const placeOf = ({ guid, name }: Pick<OwnText, 'guid' | 'name'>): string => `${guid} ${name}`

  function recall(): OwnText[] {
    try {
      const stored: unknown = JSON.parse(storage.getItem(key()) ?? '[]')
      return Array.isArray(stored) ? stored.filter((one) => isObject(one) && typeof one.at === 'number') : []
    } catch {
      return []
    }
  }

  function remember(): void {
    left ??= recall()
    try {
      storage.setItem(key(), JSON.stringify([...own.values()]))
    } catch {
      // Without room on this device the next page doesn't know them.
    }
  }

  /** To undo, and to put back after a crash, may also give a colleague's text back. */
  function isOwn(guid: string, change: FieldChange): boolean {
    const place = placeOf({ guid, name: change.key })
    const wasLeft = left?.find((one) => placeOf(one) === place)?.short === shortForm(change.newValue)
    return wasLeft || authors.hasSet(guid, change)
  }

  function noteText(after: Own, change: FieldChange, isNew: boolean): void {
    const { key: name, previousValue, newValue } = change
    const { guid } = after._meta
    own.delete(placeOf({ guid, name }))
    const text = firstText([maskSecret(name, newValue)])
    if (!text || !(isNew || isOwn(guid, change))) return
    own.set(placeOf({ guid, name }), {
      guid,
      name,
      text,
      short: shortForm(newValue),
      before: shortForm(previousValue),
      field: shortForm(settingsOf(after)[fieldOf(name)]),
      at: Date.now(),
    })
  }

  /** Tells of those texts that somebody has replaced without having seen them. */
  function tellLost(texts: readonly OwnText[], isSettled = false): void {
    const { size } = own
    const lost = texts.flatMap((one): [guid: string, news: News, place: number][] => {
      const { guid, name, field, before, text: was } = one
      const block = blocks.records.get(guid)
      if (!block || block.is_removed || holds(block, one)) return []
      const key = fieldOf(name)
      const found = toldEdits.replacerOf(guid, key, settingsOf(block)[key], field)
      // Unless a window has set it again, what was there before comes back by a reset: that is told as such.
      const isReset = shortForm(valuesOf(block)[name]) === before && !found?.isNewer
      const replacer = isReset ? undefined : found
      // An earlier text that comes late soon gives way again.
      if (replacer && !replacer.isNewer && !isSettled) {
        putOff.onceSettled(() => own.get(placeOf(one)) === one && tellLost([one], true))
        return []
      }
      if (replacer || !block.modified_user) own.delete(placeOf(one))
      const isNews = replacer && !replacer.hasSeen && replacer.who !== username()
      const place = Object.keys(valuesOf(block)).indexOf(name)
      return isNews ? [[guid, { kind: 'overridden', who: replacer.who, was, tells: 'replaced' }, place]] : []
    })
    // Of several texts of a block the notice names the first one, as the other window does.
    const first = lost.toSorted(([, , one], [, , other]) => other - one)
    if (own.size !== size) remember()
    news.tellAll(new Map(first.map(([guid, one]) => [guid, one])))
  }

  return {
    /** Whether the operator has set this value a moment ago, perhaps on an earlier page. */
    hasSet: (guid: string, { key, newValue }: FieldChange): boolean =>
      own.get(placeOf({ guid, name: key }))?.short === shortForm(newValue),

    /** The operator edits blocks. The canvas doesn't show it yet. */
    noteEdit(changes: Edit['changes'], isNew: boolean): void {
      const { size } = own
      let isChanged = false
      for (const { before, after } of changes) {
        const isMore = diffFields(before, after).some(({ key }) => !OF_PLACE.test(key))
        const texts = isMore ? setValues(before, after) : []
        for (const change of texts) noteText(after, change, isNew)
        isChanged ||= texts.length > 0
      }
      for (const [place, { at }] of own) if (at < Date.now() - UNSEEN_MS) own.delete(place)
      if (isChanged || own.size !== size) remember()
    },

    follow(changes: readonly BlockChange[]): void {
      // The timeline shows the blocks of another day.
      if (!own.size || state.timelineMode) return
      const before = new Map(changes.map((change) => [change.guid, change.before]))
      tellLost([...own.values()].filter((one) => holds(before.get(one.guid), one)))
    },

    /** Tells what became of the texts with which the last page has ended, and follows those that still stand. */
    async followLeft(): Promise<void> {
      const texts = (left ?? recall()).filter((one) => !own.has(placeOf(one)))
      left = []
      if (!texts.length) return
      const isAnswered = await toldEdits.askSince(Math.min(...texts.map(({ at }) => at)), ANSWER_MS)
      for (const one of texts) if (!own.has(placeOf(one))) own.set(placeOf(one), one)
      // Otherwise the next page asks again.
      if (isAnswered) tellLost(texts, true)
      remember()
    },
  }
}

export type LostTexts = ReturnType<typeof createLostTexts>
