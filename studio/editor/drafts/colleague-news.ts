import type { BroadcastMessage } from '#core/cluster-socket'
import { isObject, textOf } from '#libs/values'
import type { Foundation } from '../foundation'
import { isSameWork } from '../journal/fields'
import type { ActionRecord } from '../model/records'
import { wiredGuids } from '../model/wires'
import { cut } from '../model/words'
import { dropChange, type ValidationState } from './validation-state'

export type ColleagueNewsOptions = Pick<
  Foundation,
  'blocks' | 'cluster' | 'hub' | 'notify' | 'people' | 'selection' | 'state' | 'types' | 'username'
> & { validation: ValidationState }

/** What a colleague did to blocks on which this operator works too, or the operator to theirs. */
const NEWS = {
  kept: (who: string, what: string) => `${who} had removed ${what}. Your edit keeps it.`,
  bare: (who: string, what: string) => `${who} had removed ${what}. Your edit keeps it, but without its wires.`,
  replaced: (who: string, what: string) => `Your edit of ${what} replaced what ${who} had changed there meanwhile.`,
  overridden: (who: string, what: string) => `${who} replaced what you had changed in ${what} meanwhile.`,
  stays: (who: string, what: string) => `${who} works on ${what}, which you had removed. It stays.`,
  removed: (who: string, what: string) => `${who} removed ${what}, with unsaved changes of yours. An edit keeps it.`,
  gone: (who: string, what: string) => `${who} removed ${what}, and your unsaved changes with it.`,
  saved: (who: string, what: string) => `${who} saved ${what}, with unsaved changes of yours.`,
  reset: (who: string, what: string) => `${who} reset ${what}. Your unsaved changes there are gone.`,
  unheard: (_: string, what: string) =>
    `While there was no connection ${what} was reset or removed. Your unsaved changes there are gone.`,
  away: (_: string, what: string) =>
    `While you were away ${what} was reset or removed. Your unsaved changes there are gone.`,
  restored: (who: string, what: string) => `${who} went back to a snapshot. Your unsaved changes to ${what} are gone.`,
}
type Kind = keyof typeof NEWS
const LOSSES: readonly Kind[] = ['gone', 'reset', 'unheard', 'away', 'restored']
export const SOMEBODY = 'Somebody'

export interface News {
  readonly kind: Kind
  /** Unknown where the cluster speaks for somebody. */
  readonly who?: string
  /** What the block was called, where it isn't there any more. */
  readonly name?: string
  /** The value that gave way. */
  readonly was?: string
}

export interface ForeignChange {
  readonly method: unknown
  /** What the cluster did itself: it saved a draft, or went back to a snapshot. */
  readonly isSystem: boolean
  readonly username: string
  /** There is unsaved work of this operator in the block. */
  readonly hasOwnWork: boolean
}

/** What the operator has to hear of a block that was `shown` and is replaced by `next`, or goes. */
export function newsOf(change: ForeignChange, shown: ActionRecord, next: ActionRecord | null): News | null {
  const { method, isSystem, username, hasOwnWork } = change
  const isOwnRemoval = shown.is_removed && shown.modified_user === username
  if (!isSystem && next && method === 'updated') {
    if (isOwnRemoval && !next.is_removed) return { kind: 'stays', who: next.modified_user }
    return hasOwnWork && next.is_removed && !shown.is_removed ? { kind: 'removed', who: next.modified_user } : null
  }
  if (!hasOwnWork || (!next && isOwnRemoval)) return null
  // A draft is reset or saved by whoever wrote it last.
  if (next && isSameWork(shown, next))
    return isSystem && !isBy(shown, username) ? { kind: 'saved', who: shown.modified_user } : null
  if (!isSystem) return { kind: 'reset', who: shown.modified_user }
  if (next) return { kind: 'restored' }
  return { kind: 'gone', who: shown.is_removed ? shown.modified_user : undefined }
}

/** The operator's agent is the operator. */
const isBy = ({ modified_user: by = '' }: ActionRecord, username: string) =>
  !by || by === username || by.startsWith(`${username} - `)

/** The same of a block that has an edit on its way from here, and took in `theirs`. */
export function newsOfJoined(shown: ActionRecord, joined: ActionRecord, theirs: ActionRecord): News | null {
  if (joined.is_removed || !shown.is_removed === !theirs.is_removed) return null
  const isBare = wiredGuids(joined).length < wiredGuids(shown).length
  return { kind: !theirs.is_removed ? 'stays' : isBare ? 'bare' : 'kept', who: theirs.modified_user }
}

/** The same of a block that changed unheard. Whose doing it was the cluster doesn't say. */
export function newsOfUnheard(shown: ActionRecord, next: ActionRecord | undefined, isAsSaved: boolean): News | null {
  const isLost = next ? isAsSaved && !isSameWork(shown, next) : !shown.is_removed
  return isLost ? { kind: 'unheard', who: SOMEBODY } : null
}

/** Tells it by name, and leads to the blocks: without labels many are called the same. */
export function createColleagueNews(options: ColleagueNewsOptions) {
  const { blocks, cluster, hub, notify, people, selection, state, types, username, validation } = options

  /** What a sentence about the block calls it. */
  function validationName(guid: string): string {
    const block = blocks.records.get(guid)
    return block ? nameOf(block) : 'a block'
  }
  const nameOf = ({ label, type }: ActionRecord): string =>
    String(label ?? '').trim() || types.types[type]?.text || type

  function show(guids: readonly string[]): void {
    const present = guids.filter((guid) => blocks.records.has(guid))
    if (present[0]) hub.emit('bp:view:search_make_item_active', present[0])
    selection.select(present)
  }

  async function lastSaver(): Promise<string> {
    const must = [{ term: { 'blueprint_guid.keyword': { value: state.blueprint?._meta.guid } } }]
    const body = { limit: 1, bool: { must }, sort: { '_meta.created': 'desc' }, fields: ['created_by'] }
    const answer = await cluster.request('POST', 'blueprintchanges/search', { body }).catch(() => null)
    const author = Array.isArray(answer) && isObject(answer[0]?.created_by) ? answer[0].created_by.user : null
    if (!isObject(author) || !author.username) return SOMEBODY
    people.meet(author)
    return textOf(author.username)
  }

  /** The cluster hands it to all windows on the blueprint. */
  function tellColleague(to: string, guid: string, was: string | undefined): void {
    const path = `blueprintactions/realtime/${encodeURIComponent(state.blueprint?._meta.guid ?? '')}`
    cluster.request('POST', path, { body: { event: 'edit-replaced', message: { to, guid, was } } }).catch(() => {})
  }

  async function tell(news: News, guids: readonly string[], names: readonly string[]): Promise<void> {
    const { kind, who } = news
    const was = news.was && cut(news.was)
    const author = who ?? (await lastSaver())
    if (kind === 'replaced' && author === username()) return
    if (kind === 'replaced') guids.forEach((guid) => tellColleague(author, guid, was))
    const by = people.nameOf(author)
    if (LOSSES.includes(kind)) guids.forEach((guid, at) => dropChange(validation, { guid, name: names[at]!, by }))
    const what = `“${names[0]}”${guids.length > 1 ? ` and ${guids.length - 1} more` : ''}`
    const text = [NEWS[kind](by, what), was && `It was: “${was}”`].filter(Boolean).join(' ')
    notify({ text, tone: 'yellow', click: () => show(guids) })
  }

  /** One notice for all blocks of which there is the same to say. */
  function tellAll(all: ReadonlyMap<string, News | null>): void {
    const same = new Map<string, { news: News; guids: string[]; names: string[] }>()
    for (const [guid, news] of all) {
      if (!news) continue
      const key = `${news.kind} ${news.who} ${news.was}`
      const { guids, names } = same.get(key) ?? { guids: [], names: [] }
      same.set(key, { news, guids: [...guids, guid], names: [...names, news.name ?? validationName(guid)] })
    }
    for (const { news, guids, names } of same.values()) void tell(news, guids, names)
  }

  return {
    ...{ nameOf, validationName, tellAll },

    /** An edit from here took the place of these values in somebody else's copy: both hear of it. */
    tellReplaced(guid: string, who: string | undefined, values: readonly unknown[]): void {
      const was = values.map((value) => [value].flat().map(textOf).filter(Boolean).join(', ')).find(Boolean)
      if (values.length) tellAll(new Map([[guid, { kind: 'replaced', who, was }]]))
    },

    hearReplaced({ message }: BroadcastMessage): void {
      if (!isObject(message) || message.to !== username()) return
      people.meet(message)
      const news: News = { kind: 'overridden', who: textOf(message.username), was: textOf(message.was) }
      tellAll(new Map([[textOf(message.guid), news]]))
    },
  }
}

export type ColleagueNews = ReturnType<typeof createColleagueNews>
