import { ClusterRest } from '#core/cluster/cluster-rest'
import { maskSecret } from '#core/text/secrets'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { hashOf } from '#libs/cluster-color'
import { isObject } from '#libs/values'
import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import { diffWork, isSameValue, type FieldChange } from '../journal/fields'
import type { Journal } from '../journal/journal'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { Authors } from './authors'
import { firstText, SOMEBODY, timeOf, type ColleagueNews, type News } from './colleague-news'
import type { Contributors } from './contributors'
import type { Shown } from './glossary'
import { OF_PLACE, setValues, valuesOf } from './join-edits'
import type { UnreadNews } from './unread-news'

type LeftWorkOptions = Pick<Foundation, 'blocks' | 'isReadOnly' | 'state' | 'username'> & {
  journal: Pick<Journal, 'savePoint'>
  authors: Pick<Authors, 'hasSet'>
  contributors: Pick<Contributors, 'hasOwnWork'>
  news: Pick<ColleagueNews, 'validationName'>
  unread: Pick<UnreadNews, 'takeLeft'>
}

/** The unsaved work in one block. */
interface LeftBlock {
  /** What the block was called. */
  readonly name: string
  /** The fields that were changed, with their values from before. */
  readonly before: Readonly<Record<string, unknown>>
  /** A short form of the values that they were left with. */
  readonly after?: Readonly<Record<string, number>>
  /** What the operator has set in it, as `valuesOf` names it. */
  readonly texts?: Readonly<Record<string, LeftText>>
  /** When the cluster had last written the block. */
  readonly since?: number
}
interface LeftText {
  readonly text: string
  readonly short: number
}
type LeftBlocks = Readonly<Record<string, LeftBlock>>

/** Of more blocks the work is remembered only when the page is left, since each write would take its time. */
const MANY = 200

const shortForm = (value: unknown): number => hashOf(JSON.stringify(value ?? null))

/** Remembers the unsaved work with which the operator leaves, to tell at the next opening what was reset or removed. */
export function createLeftWork(
  { blocks, isReadOnly, state, username, journal, authors, contributors, news, unread }: LeftWorkOptions,
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
) {
  /** The work with which an earlier page has ended. */
  let left: LeftBlocks | undefined
  /** Whether the blocks were compared with it. */
  let isCompared = false
  /** What the next page finds, should this one crash. */
  let remembered: LeftBlocks = {}
  // Read now: when the page is left, the operator may have signed out.
  const [host, user] = [ClusterRest.customHost, username()]
  const key = () => scopedStorageKey(host, `bp_left_${user}_${state.blueprint!._meta.guid}`)

  function recall(): LeftBlocks {
    try {
      const stored: unknown = JSON.parse(storage.getItem(key()) ?? '{}')
      const isLeft = (row: unknown) => isObject(row) && isObject(row.before)
      return isObject(stored) && Object.values(stored).every(isLeft) ? (stored as LeftBlocks) : {}
    } catch {
      return {}
    }
  }

  function remember(work: LeftBlocks): void {
    remembered = work
    try {
      storage.setItem(key(), JSON.stringify(work))
    } catch {
      // Without room on this device the next opening tells nothing.
    }
  }

  function forget(guids: readonly string[]): void {
    const over = new Set(guids.filter((guid) => remembered[guid]))
    if (over.size) remember(Object.fromEntries(Object.entries(remembered).filter(([guid]) => !over.has(guid))))
  }

  /** Whether the operator had set this value when an earlier page ended. */
  function hasSet(guid: string, { key, newValue }: FieldChange): boolean {
    left ??= recall()
    return left[guid]?.texts?.[key]?.short === shortForm(newValue)
  }

  function newsOfLeft(guid: string, { name, before, after = {}, texts = {}, since }: LeftBlock): News | null {
    const block = blocks.records.get(guid)
    if (!block) {
      if ('is_removed' in before) return null
      return 'type' in before ? { kind: 'away', who: SOMEBODY, name } : { kind: 'gone', name }
    }
    const settings = settingsOf(block)
    const isBack = Object.entries(before).some(([field, value]) => isSameValue(settings[field] ?? null, value))
    // A reset leaves nothing. Where something stands, a colleague went on by hand, and may have taken back their own.
    const isLeft = Object.entries(after).some(([field, short]) => shortForm(settings[field]) === short)
    if (isLeft || block.modified_user === user) return null
    const values = valuesOf(block)
    const was = Object.entries(texts).find(([key, { short }]) => shortForm(values[key]) !== short)?.[1].text
    if (isBack) return { kind: 'away', who: SOMEBODY, was, since }
    // Somebody has typed over it, which is no news, or went back to a snapshot that is older.
    return was ? { kind: 'restored', was, since } : null
  }

  /** The texts in the block that the operator has set, on this page or an earlier one. */
  function textsIn(block: Shown): Record<string, LeftText> {
    const { guid } = block._meta
    const isOwn = (value: FieldChange) => authors.hasSet(guid, value) || hasSet(guid, value)
    const texts = setValues(journal.savePoint.savedCopy(guid), block).flatMap((value): [string, LeftText][] => {
      const text = isOwn(value) && firstText([maskSecret(value.key, value.newValue)])
      return text ? [[value.key, { text, short: shortForm(value.newValue) }]] : []
    })
    return Object.fromEntries(texts)
  }

  /** The unsaved work of the operator in these blocks. */
  function workIn(shown: Iterable<Shown>): Record<string, LeftBlock> {
    const own = [...shown].filter(({ _meta }) => contributors.hasOwnWork(_meta.guid))
    const changes = new Map(
      journal.savePoint.operationsOn(own).map((operation) => [operation.actionGuid, operation.changes]),
    )
    const work = own.map((block): [string, LeftBlock] => {
      const { guid } = block._meta
      const fields = changes.get(guid) ?? []
      // Where the draft is older than this page, only an earlier page knows what was saved before it.
      const earlier = journal.savePoint.savedCopy(guid) ? undefined : left![guid]
      const before = Object.fromEntries(fields.map(({ key, previousValue }) => [key, previousValue ?? null]))
      const after = Object.fromEntries(fields.map(({ key, newValue }) => [key, shortForm(newValue)]))
      const all = { before: { ...before, ...earlier?.before }, after: { ...after, ...earlier?.after } }
      const texts = Object.keys(all.after).every((key) => OF_PLACE.test(key)) ? {} : textsIn(block)
      return [guid, { name: news.validationName(guid), ...all, texts, since: timeOf(block) }]
    })
    return Object.fromEntries(work)
  }

  return {
    hasSet,
    /** Whether a draft is as the operator has left it on an earlier page, whoever has signed it since. */
    isAsLeft(draft: ActionRecord): boolean {
      left ??= recall()
      const { guid } = draft._meta
      const after = left[guid]?.after ?? {}
      const changes = diffWork(journal.savePoint.savedCopy(guid) ?? {}, draft)
      return changes.length > 0 && changes.every(({ key, newValue }) => after[key] === shortForm(newValue))
    },
    nameOf: (guid: string): string | undefined => left?.[guid]?.name,

    /** To be asked once, when the blocks are as the cluster has them. */
    newsSince(): ReadonlyMap<string, News | null> {
      // A blueprint in production is shown without anybody's unsaved work.
      if (isCompared || !state.blueprint || isReadOnly.value) return new Map()
      isCompared = true
      left = remembered = recall()
      const news = new Map(Object.entries(left).map(([guid, work]) => [guid, newsOfLeft(guid, work)]))
      forget([...news.keys()].filter((guid) => news.get(guid)))
      // Who has heard more of it hears that, and once.
      return new Map([...news, ...unread.takeLeft()])
    },

    /** A draft that was saved, reset or removed while the page was there is no news after a crash. */
    follow(changes: readonly BlockChange[]): void {
      if (!state.timelineMode) forget(changes.flatMap(({ guid, after }) => (after?.modified_user ? [] : guid)))
    },

    /** The cluster has the work in these blocks: from now on somebody may reset it, and this page may crash. */
    noteAccepted(guids: readonly string[]): void {
      if (!isCompared || state.timelineMode || guids.length + Object.keys(remembered).length > MANY) return
      remember({ ...remembered, ...workIn(guids.flatMap((guid) => blocks.records.get(guid) ?? [])) })
    },

    /** `isGivenUp`: the operator has asked for a reset of all that, which has no answer yet. */
    leave(isGivenUp: boolean): void {
      if (isCompared && state.blueprint && !state.timelineMode)
        remember(isGivenUp ? {} : workIn(blocks.records.values()))
    },
  }
}

export type LeftWork = ReturnType<typeof createLeftWork>
