import { recordsIn } from '#components/format/row'
import { excerpt } from '#components/format/texts'
import { tellWindows } from '#core/blueprints/blueprint-channel'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { isObject, textOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { diffWork, isSameValue, isSameWork, isWorkOn, type FieldChange } from '../journal/fields'
import type { ActionRecord } from '../../model/records'
import { isTakenBack } from '../../model/wire-rules'
import { wiredGuids } from '../../model/wires'
import type { Joined, Own, Shown, Theirs } from './glossary'
import { replacedValues, setValues } from './join-edits'
import { SETTLED_MS } from './put-off'
import type { ReturnedWork } from './returned-work'
import { READ_MS, type UnreadNews } from './unread-news'
import { dropChange, type ValidationState } from './validation-state'

export type ColleagueNewsOptions = Pick<
  Foundation,
  'blocks' | 'cluster' | 'hub' | 'notify' | 'people' | 'selection' | 'state' | 'types' | 'username'
> & {
  returned: Pick<ReturnedWork, 'isLost' | 'isShown' | 'noteLost'>
  unread: Pick<UnreadNews, 'note'>
  validation: ValidationState
}

/** What the operator hears when a colleague and they have worked on the same blocks, by kind. */
const NEWS = {
  kept: (who: string, what: string) => `${who} had removed ${what}. Your edit keeps it.`,
  bare: (who: string, what: string) => `${who} had removed ${what}. Your edit keeps it, but without its wires.`,
  replaced: (who: string, what: string) => `Your edit of ${what} replaced what ${who} had changed there meanwhile.`,
  ownReplaced: (_: string, what: string) =>
    `Your text in ${what} replaced what you had typed there meanwhile in another window.`,
  overridden: (who: string, what: string) => `${who} replaced what you had changed in ${what} meanwhile.`,
  stays: (who: string, what: string) => `${who} works on ${what}, which you had removed. It stays.`,
  removed: (who: string, what: string) => `${who} removed ${what}, which you had worked on. An edit keeps it.`,
  gone: (who: string, what: string) => `${who} removed ${what}, which you had worked on.`,
  saved: (who: string, what: string) => `${who} saved ${what}, which you had worked on too.`,
  reset: (who: string, what: string, isRest?: boolean) => {
    const lost = isRest
      ? 'Your last edit there stays, but what was unsaved before it is'
      : 'All unsaved changes there are'
    return `${who} reset ${what}, which you had worked on too. ${lost} gone.`
  },
  unheard: (_: string, what: string) =>
    `While there was no connection ${what}, which you had worked on, was changed back or removed.`,
  away: (_: string, what: string) =>
    `While you were away ${what}, which you had worked on, was changed back or removed.`,
  waits: (_: string, what: string) =>
    `Your account may not change blueprints any more. Your last changes to ${what} are kept on this device until it may.`,
  restored: (who: string, what: string) =>
    `${who} went back to a snapshot. Your changes to ${what}, saved or not, are gone unless it has them.`,
  newer: (who: string, what: string) => `${who} changed ${what} since, so your last edit of it could not be put back.`,
}
type Kind = keyof typeof NEWS
/** Kinds that a colleague's window can't know of by itself, and is told by this one. */
const TOLD: readonly Kind[] = ['overridden', 'replaced', 'kept', 'bare', 'saved']
/** Kinds by which unsaved changes are lost. */
const LOSSES: readonly Kind[] = ['gone', 'reset', 'unheard', 'away', 'restored', 'newer']
export const SOMEBODY = 'Somebody'
/** So many saves are searched for whoever saved a block last. */
const SAVES = 50
/** The cluster notes a return to a snapshot as a save with this message. Nothing else in its record tells them apart. */
const RETURN = 'Back to the snapshot '

interface Save {
  readonly who: string
  readonly time: unknown
  readonly isReturn: boolean
  readonly guids: ReadonlySet<unknown>
}

/** The first of the values that can be read, as a short text. */
export function firstText(values: readonly unknown[]): string | undefined {
  const text = values.map((value) => [value].flat().map(textOf).filter(Boolean).join(', ')).find(Boolean)
  return text && excerpt(text)
}

export interface News {
  readonly kind: Kind
  /** Whose doing it was. Missing where the cluster doesn't say: then it is looked up among the saves. */
  readonly who?: string
  /** What the block was called, where it is gone. */
  readonly name?: string
  /** The value that gave way. */
  readonly was?: string
  /** What `who` hears of the same. */
  readonly tells?: Kind
  /** The last edit is still pending, and stays: only what the operator had done before it is lost. */
  readonly isRest?: boolean
  /**
   * When the cluster had last written the block, as far as this window knew without a connection. If somebody went back
   * to a snapshot after that, this is told. A `restored` with this is only a guess, and no news otherwise.
   */
  readonly since?: number
}
type Told = readonly [guid: string, news: News]
type AllNews = Iterable<readonly [guid: string, news: News | null]>

/** A change of somebody else's. */
export interface ForeignChange {
  readonly method: unknown
  /** No window did it: an agent, or the cluster itself, which saved a draft or went back to a snapshot. */
  readonly isSystem: boolean
  readonly username: string
  /** There is unsaved work of this operator in the block. */
  readonly hasOwnWork: boolean
  /** The canvas shows the block as it was before a lost connection. More may have happened to it since. */
  readonly isBehind?: boolean
  /** Whether the operator has set this value. A draft that they signed also holds what others did. */
  readonly isOwn?: (value: FieldChange) => boolean
  /** The block as it was saved, where this window has seen that. */
  readonly saved?: ActionRecord
  /** As it was before its removal, with its wires. */
  readonly standing?: ActionRecord
}

/** Where nobody knows when it was, nothing has happened since. */
export const timeOf = ({ _meta }: Shown): number => _meta.updated ?? Number.MAX_VALUE

/** Somebody has done more to the block than take a wire off: that also happens when its neighbour is removed. */
const isWorkedOn = (saved: ActionRecord | undefined, copy: ActionRecord): boolean =>
  !saved || isWorkOn(saved, { ...copy, is_removed: saved.is_removed })

const isOwnRemoval = (username: string, shown: Shown) => shown.is_removed && shown.modified_user === username

type Known = Pick<ForeignChange, 'isOwn' | 'saved' | 'standing' | 'username'>

/** Whether work of the operator goes with the block, which they haven't heard yet. */
const isWorkGone = ({ username, saved, standing }: Known, shown: Shown): boolean =>
  !isOwnRemoval(username, shown) && !isTakenBack(shown) && isWorkedOn(saved, standing ?? shown)

/** What the operator has to hear when `next` takes the place of the block that was `shown`, or the block goes. */
export function newsOf(change: ForeignChange, shown: Shown, next: Theirs | null): News | null {
  const { method, username, hasOwnWork, saved } = change
  // Agents sign their drafts, and only they reset one without a window.
  const isByAgent = change.isSystem && (method === 'undo' || !!next?.modified_user)
  const isSystem = change.isSystem && !isByAgent
  if (!isSystem && next && method === 'updated') {
    if (!shown.is_removed === !next.is_removed) return isByAgent ? newsOfAlone(change, shown, next) : null
    // One that was never saved is drawn no longer, so no edit can keep it.
    const kind = isTakenBack(next) ? 'gone' : 'removed'
    if (next.is_removed) return hasOwnWork && isWorkedOn(saved, shown) ? { kind, who: next.modified_user } : null
    return isOwnRemoval(username, shown) && isWorkedOn(saved, next) ? { kind: 'stays', who: next.modified_user } : null
  }
  const hasUnsaved = hasOwnWork && (next !== null || isWorkGone(change, shown))
  if (!hasUnsaved) return isSystem ? newsOfSaved(change, shown, next) : null
  if (change.isBehind) return newsOfUnheard(change, shown, next)
  // Whoever wrote the draft last can save it, and everybody by going back to a snapshot that has it.
  if (next && isSameWork(shown, next)) return isSystem && !isBy(shown, username) ? { kind: 'saved' } : null
  const was = next ? firstText(lostValues(change, shown, next)) : undefined
  // Only its last author can reset it.
  if (!isSystem) return { kind: 'reset', who: shown.modified_user, was }
  if (next) return { kind: 'restored', was }
  return { kind: 'gone', who: shown.is_removed ? shown.modified_user : undefined }
}

/** The news of an edit that an agent replaced, or a window that has ended: these can't tell it themselves. */
export function newsOfAlone({ username, saved, isOwn }: ForeignChange, shown: Shown, next: Theirs): News | null {
  if (shown.modified_user !== username) return null
  // Where the draft is older than this window, nobody knows what was saved before it: then every replaced value counts.
  const was = firstText(replacedValues(saved ?? next, next, shown, isOwn))
  return was ? { kind: 'overridden', who: next.modified_user, was } : null
}

/** What the operator has set in the block, and `next` lacks. */
const lostValues = ({ isOwn = () => false }: Pick<ForeignChange, 'isOwn'>, shown: Shown, next?: Theirs): unknown[] =>
  setValues(next, shown).flatMap((value) => (isOwn(value) ? [value.newValue] : []))

/**
 * The news of work that the operator had saved. Only a return to a snapshot takes that back at once. After a lost
 * connection it may also have been edited and saved.
 */
export function newsOfSaved(
  change: Pick<ForeignChange, 'isBehind' | 'isOwn' | 'saved'>,
  shown: Shown,
  next: Theirs | null,
): News | null {
  // A colleague has saved what the canvas shows already.
  if (next ? isSameWork(shown, next) : shown.is_removed) return null
  // Others may have typed over it since, without saving that.
  const lost = lostValues(change, change.saved ?? shown, next ?? undefined)
  if (!lost.length) return null
  const was = next ? firstText(lost) : undefined
  if (change.isBehind) return { kind: 'restored', was, since: timeOf(shown) }
  return next ? { kind: 'restored', was } : { kind: 'gone' }
}

/** Whether the draft is the operator's, or of one of their agents. */
const isBy = ({ modified_user: by = '' }: ActionRecord, username: string) =>
  !by || by === username || by.startsWith(`${username} - `)

/** The news of a block that one has removed while the other edited it: the edit counts. */
export function newsOfJoined(own: Own, joined: Joined, theirs: Theirs): News | null {
  if (joined.is_removed || !own.is_removed === !theirs.is_removed) return null
  const who = theirs.modified_user
  const keptOf = (copy: ActionRecord) => (wiredGuids(joined).length < wiredGuids(copy).length ? 'bare' : 'kept')
  return theirs.is_removed ? { kind: keptOf(own), who } : { kind: 'stays', who, tells: keptOf(theirs) }
}

/** The news of values of somebody else's that an edit from here has replaced: both hear of it. */
export const newsOfReplaced = (who: string | undefined, values: readonly unknown[]): News | null =>
  values.length ? { kind: 'replaced', who, was: firstText(values), tells: 'overridden' } : null

/**
 * The news of a text that the operator had typed in another window, while they typed here. Of other edits there it is no
 * news what an edit from here replaces: one who goes from window to window knows.
 */
export const newsOfOwnReplaced = (who: string | undefined, values: readonly unknown[]): News | null =>
  values.length ? { kind: 'ownReplaced', who, was: firstText(values) } : null

/**
 * The news of work that was taken back or removed while there was no connection. The cluster doesn't say by whom.
 */
export function newsOfUnheard(known: Known, shown: Shown, next: Theirs | null): News | null {
  const { saved, isOwn } = known
  const was = next ? firstText(lostValues(known, shown, next)) : undefined
  const since = timeOf(shown)
  const lost: News = { kind: 'unheard', who: SOMEBODY, was, since }
  if (!next || isTakenBack(next)) {
    if (!isWorkGone(known, shown)) return null
    return shown.is_removed ? { kind: 'gone' } : lost
  }
  if (next.is_removed)
    return shown.is_removed || !isWorkedOn(saved, shown) ? null : { kind: 'removed', who: next.modified_user }
  if (!saved) return null
  const changes = diffWork(shown, next)
  /** A colleague who had not heard of the operator's edit may have saved the block without it. */
  const isBack = ({ key, previousValue, newValue }: FieldChange) =>
    isSameValue(saved[key], newValue) && isOwn?.({ key, newValue: previousValue })
  if ((changes.length && isSameWork(saved, next)) || changes.some(isBack)) return lost
  if (!was) return null
  // Somebody has typed over it. That is news where they have saved theirs, and the operator's was not saved before.
  const unsaved = setValues(saved, shown).map(({ key }) => key)
  const isLost = (value: FieldChange) => unsaved.includes(value.key) && isOwn?.(value)
  const isNews = !next.modified_user && setValues(next, shown).some(isLost)
  return { kind: isNews ? 'saved' : 'restored', was, since }
}

/** Tells the news. A click on a notice leads to its blocks, since many of them are called the same. */
export function createColleagueNews(options: ColleagueNewsOptions) {
  const { blocks, cluster, hub, notify, people, selection, returned, state, types, unread, username, validation } =
    options

  /** The name of the block in a sentence. */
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

  /** The newest saves of these blocks, the last one first. */
  async function savesOf(guids: readonly string[]): Promise<readonly Save[]> {
    const must = [{ terms: { 'action_guids.keyword': guids } }]
    const fields = ['_meta', 'created_by', 'action_guids', 'message']
    const body = { limit: SAVES, bool: { must }, sort: { '_meta.created': 'desc' }, fields }
    const records = await cluster.request('POST', 'blueprintchanges/search', { body }).catch(() => null)
    return recordsIn(records).flatMap(({ _meta, created_by, action_guids, message }): Save[] => {
      const author = isObject(created_by) && created_by.user
      if (!isObject(author) || !author.username || !Array.isArray(action_guids)) return []
      people.meet(author)
      const time = isObject(_meta) ? _meta.created : undefined
      const isReturn = textOf(message).startsWith(RETURN)
      return [{ who: textOf(author.username), time, isReturn, guids: new Set(action_guids) }]
    })
  }

  /** The news with whoever did it, as the saves say. None where it was only a guess. */
  function explained([guid, { since, ...news }]: Told, all: readonly Save[]): Told[] {
    const saves = all.filter(({ guids }) => guids.has(guid))
    // Of two saves in the same second the other one is news.
    const last = saves.find(({ who, time }) => who !== username() && time === saves[0]!.time) ?? saves[0]
    const isUnheard = ({ time }: Save) =>
      since !== undefined &&
      (Number(time) > since || (time === since && saves.some((other) => other.time === since && !other.isReturn)))
    // Nobody saves a block that is gone, and an edit that keeps one is signed, unless somebody has saved it at once.
    const isAboutLast = news.kind === 'gone' || news.kind === 'stays'
    const back = saves.find((save) => save.isReturn && (isAboutLast ? save === last : isUnheard(save)))
    if (back) return [[guid, { ...news, kind: 'restored', who: back.who, tells: undefined }]]
    const isGuess = news.kind === 'restored' && since !== undefined
    return isGuess ? [] : [[guid, { ...news, who: news.who ?? last?.who ?? SOMEBODY }]]
  }

  /** Tells a colleague's windows. The message reaches all windows on the blueprint, and says whom it is for. */
  function tellColleague(to: string, kind: Kind, told: readonly Told[]): void {
    const message = { to, kind, blocks: told.map(([guid, { was }]) => ({ guid, was })) }
    tellWindows(cluster, state.blueprint?._meta.guid ?? '', 'edit-replaced', message)
  }

  const byOf = ([, { who = SOMEBODY }]: Told): string => (who === username() ? 'You' : people.nameOf(who))
  const lostIn = (told: readonly Told[]): string[] => told.flatMap(([, { was }]) => (was ? `“${was}”` : []))

  /** Shows one notice for all these blocks. */
  function open(told: readonly Told[], id?: string): void {
    const [, { kind, name: first, isRest }] = told[0]!
    const what = `“${first}”${told.length > 1 ? ` and ${told.length - 1} more` : ''}`
    const lost = lostIn(told)
    const text = NEWS[kind](byOf(told[0]!), what, isRest)
    const all = lost.length ? `${text} It was: ${lost.join(', ')}` : text
    notify({ id, text: all, tone: 'yellow', click: () => show(told.map(([guid]) => guid)) })
  }

  function tell(told: readonly Told[]): void {
    const [, { kind, who = SOMEBODY, tells, isRest }] = told[0]!
    if ((tells || kind === 'saved') && who === username()) return
    if (tells) tellColleague(who, tells, told)
    // This is told at each opening, as long as it is so.
    if (kind !== 'waits') unread.note(told)
    // The operator may have done it in another window, or on another device.
    const by = byOf(told[0]!)
    for (const [guid, { name = '', was }] of told) {
      // Of what is held, or couldn't be put back, it is known that it was the operator's.
      const isOwn = kind === 'newer' || validation.held.has(guid)
      const text = isOwn ? undefined : NEWS[kind](by, 'this block')
      // Only this value is lost: other edits of the block stay pending.
      if (isRest || kind === 'overridden') validation.dropped.push({ guid, name, by, was })
      else if (LOSSES.includes(kind)) dropChange(validation, { guid, name, by, was, text })
    }
    const isLoss = lostIn(told).length || /^(?:removed|gone|restored)$/.test(kind)
    if (!isLoss) return open(told)
    const works = told.map(([guid, { was }]) => ({ guid, was, isOverOnceGone: kind === 'removed' }))
    const tellAgain = (id: string, guids: readonly string[]) =>
      open(
        told.filter(([guid]) => guids.includes(guid)),
        id,
      )
    open(told, returned.noteLost(works, tellAgain))
  }

  /** One notice for all blocks of which there is the same to say. */
  function tellNamed(all: readonly Told[]): void {
    const same = new Map<string, Told[]>()
    for (const one of all) {
      const { kind, who, tells, isRest } = one[1]
      const key = `${kind} ${who} ${tells} ${isRest}`
      same.set(key, [...(same.get(key) ?? []), one])
    }
    same.forEach(tell)
  }

  /** Both windows may tell that a text was replaced. */
  const isTold = (guid: string, { kind, was }: News): boolean =>
    /^(?:newer|overridden|replaced)$/.test(kind) && was !== undefined && returned.isLost(guid, was)
  const named = (all: AllNews): Told[] =>
    [...all].flatMap(([guid, news]) =>
      news && !isTold(guid, news) ? [[guid, { ...news, name: news.name ?? validationName(guid) }]] : [],
    )
  const isExplained = ([, { who, since }]: Told) => who !== undefined && since === undefined

  /** Looks up among the saves what nobody has signed, and whether somebody went back to a snapshot meanwhile. */
  async function explain(all: AllNews): Promise<readonly Told[]> {
    const told = named(all)
    const unknown = told.filter((one) => !isExplained(one))
    unread.note(unknown, SETTLED_MS + READ_MS)
    const saves = unknown.length ? await savesOf(unknown.map(([guid]) => guid)) : []
    return told.flatMap((one) => (isExplained(one) ? [one] : explained(one, saves)))
  }

  /** Tells the news of all blocks, at once where it is known whose doing it was. */
  function tellAll(all: AllNews): void {
    const told = named(all)
    tellNamed(told.filter(isExplained))
    void explain(told.filter((one) => !isExplained(one))).then(tellNamed)
  }

  return {
    nameOf,
    validationName,
    explain,
    tellAll,

    /**
     * Tells who has removed blocks that the operator was dragging. A drag is no edit yet: only of those with other work
     * of theirs they have heard it by now.
     */
    tellGone(dragged: readonly Shown[]): void {
      const untold = dragged.filter(({ _meta }) => !validation.dropped.some(({ guid }) => guid === _meta.guid))
      const told = untold.map((block): Told => {
        const { is_created, is_removed, modified_user } = blocks.records.get(block._meta.guid) ?? block
        // One that was never saved can also have been reset, but only by its last author.
        const who = is_removed || is_created ? modified_user : undefined
        return [block._meta.guid, { kind: 'gone', name: nameOf(block), who }]
      })
      tellAll(told.filter(([, { who }]) => who !== username()))
    },

    /** Tells colleagues that the operator's return to a snapshot has saved drafts of theirs, since it held them. */
    tellSaved(drafts: readonly Shown[]): void {
      for (const author of new Set(drafts.map(({ modified_user }) => modified_user!))) {
        const theirs = drafts.filter(({ modified_user }) => modified_user === author)
        const told = theirs.map(({ _meta }): Told => [_meta.guid, { kind: 'saved' }])
        tellColleague(author, 'saved', told)
      }
    },

    hearReplaced({ message }: BroadcastMessage): void {
      if (!isObject(message) || message.to !== username() || !Array.isArray(message.blocks)) return
      const kind = TOLD.find((one) => one === message.kind)
      if (!kind) return
      people.meet(message)
      const who = textOf(message.username)
      // A text that was put back by then stands again.
      const isBack = ({ guid, was }: Record<string, unknown>) =>
        kind === 'overridden' && textOf(was) !== '' && returned.isShown(textOf(guid), textOf(was))
      const told = recordsIn(message.blocks).filter((one) => !isBack(one))
      tellAll(new Map(told.map(({ guid, was }): Told => [textOf(guid), { kind, who, was: textOf(was) }])))
    },

    /** A colleague has removed the whole blueprint. The notice stands until it is restored, or the page is left. */
    hearRemoved({ message }: BroadcastMessage): void {
      // The operator removed it in this window, which is about to close.
      if (!isObject(message) || state.isRemoved) return
      people.meet(message)
      const text = `${people.nameOf(textOf(message.username))} removed this blueprint. Restore it to go on working here.`
      notify({ id: 'blueprint-removed', text, tone: 'red', seconds: 0 })
      Object.assign(state, { removeModalActive: false, isGone: true })
    },

    hearRestored({ message }: BroadcastMessage): void {
      if (!isObject(message)) return
      people.meet(message)
      const text = `${people.nameOf(textOf(message.username))} restored this blueprint.`
      notify({ id: 'blueprint-removed', text, tone: 'green', seconds: 4 })
      state.isGone = false
    },
  }
}

export type ColleagueNews = ReturnType<typeof createColleagueNews>
