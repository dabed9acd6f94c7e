import { numberOf, recordsIn } from '#components/format/row'
import { tellWindows, updatesOf } from '#core/blueprints/blueprint-channel'
import { untilHeard } from '#core/cluster/channels'
import { NoAnswerError } from '#core/cluster/cluster-rest'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { hashOf } from '#libs/cluster-color'
import { isObject, textOf, listOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { diffFields, isWorkOn, type FieldChange } from '../journal/fields'
import type { ActionRecord } from '../../model/records'
import type { Base, Own, Shown, Theirs } from './glossary'
import { OF_PLACE } from './join-edits'

/** What was set in a block in one go. */
interface ToldEdit {
  /** The connection of the window that told it. Otherwise nobody did: the cluster itself, or `UNHEARD`. */
  readonly sender: unknown
  readonly username?: string
  /** Each field with a short form of its new value. */
  readonly fields: Readonly<Record<string, unknown>>
  /** What its author has seen in these fields until then, in short forms too. */
  readonly seen?: Readonly<Record<string, unknown>>
  /** The fields in which it only undoes something. Like a reset, that is older than any edit. */
  readonly undone?: readonly unknown[]
  readonly at: number
  /** It was found in a copy that came, and so may be older than it seems. */
  readonly isFound?: boolean
}

/** Stands for the sender of what changed while this window had no connection. */
export const UNHEARD = Symbol('unheard')

/** So many edits of each block are remembered. */
const REMEMBERED = 100
/** So long other windows are waited for after a lost connection. */
const ANSWER_MS = 300
/** So long after an edit others may write it along without having set it. */
const ALONG_MS = 60_000
/** All windows hear of an edit within this time, and notice a lost connection. */
const MOMENT_MS = 1000

export const shortForm = (value: unknown): number => hashOf(JSON.stringify(value) ?? '')
const fieldsOf = (changes: readonly FieldChange[]) =>
  Object.fromEntries(changes.map(({ key, newValue }) => [key, shortForm(newValue)]))
const readEdit = ({ sender, username, fields, seen, undone }: Record<string, unknown>): Omit<ToldEdit, 'at'> => ({
  sender: sender ?? undefined,
  username: textOf(username) || undefined,
  fields: isObject(fields) ? fields : {},
  seen: isObject(seen) ? seen : undefined,
  undone: listOf(undone),
})
/** The value that an edit gives a field. The first one of a block holds the whole block as it was before. */
const valueIn = ({ at, fields }: ToldEdit, key: string): unknown =>
  fields[key] ?? (at ? undefined : shortForm(undefined))
function lastSet(edits: readonly ToldEdit[], key: string, value: unknown): number {
  const short = shortForm(value)
  return edits.findLastIndex((edit) => valueIn(edit, key) === short)
}
/** Whether this value of a field was last set by an undo. */
const isUndone = (edits: readonly ToldEdit[], key: string, value: unknown): boolean =>
  edits[lastSet(edits, key, value)]?.undone?.includes(key) ?? false
/** The last time that a window has told this value of a field, by its short form. */
const lastTold = (edits: readonly ToldEdit[], key: string, short: number): number =>
  edits.findLastIndex(({ sender, fields, isFound }) => typeof sender === 'string' && !isFound && fields[key] === short)
/** Whether the copy has all that was set in the edit. */
const isHeldBy = (copy: Partial<ActionRecord>, { fields }: ToldEdit): boolean =>
  Object.entries(fields).every(([key, short]) => shortForm(copy[key]) === short)
/** Whether two windows know the same edit. Its window may set the same again later. */
const isSameEdit = (one: ToldEdit, other: ToldEdit): boolean =>
  one.sender === other.sender &&
  Math.abs(one.at - other.at) < MOMENT_MS &&
  JSON.stringify(one.fields) === JSON.stringify(other.fields)

/**
 * Windows tell each other what they are about to write. A block is written whole, and its copy alone doesn't say which
 * values its author has set, and which are only older than they knew. All windows hear this in the same order, however
 * long the writes themselves take. Whoever had no connection asks the others for what was told meanwhile.
 */
export function createToldEdits(
  { blocks, cluster, state }: Pick<Foundation, 'blocks' | 'cluster' | 'state'>,
  isOpen = () => true,
) {
  /** The edits of each block, the newest last. */
  const told = new Map<string, readonly ToldEdit[]>()
  /** The fields that this window has told since the cluster last took the block from it. */
  const unanswered = new Map<string, ReadonlySet<string>>()
  /** The connections by which this window has told edits. */
  const ownIds = new Set<unknown>()
  /** The connections of windows that have left. */
  const ended = new Set<unknown>()
  let closedAt: number | undefined
  let isOffline = false
  let backAt = -Infinity
  /** After the last lost connection another window has told what was missed. */
  let isCaughtUp = false
  let takeAnswer: ((edits?: readonly Record<string, unknown>[]) => void) | undefined

  const blueprint = () => state.blueprint?._meta.guid ?? ''
  const say = (event: string, message: object) => tellWindows(cluster, blueprint(), event, message)

  /** Notes how a block was before its first edit. */
  function begin(before: ActionRecord | undefined): void {
    if (!before || told.has(before._meta.guid)) return
    told.set(before._meta.guid, [{ sender: undefined, fields: fieldsOf(diffFields({}, before)), at: 0 }])
  }

  function remember(guid: string, edit: Omit<ToldEdit, 'at'>, place = Infinity): void {
    const edits = (told.get(guid) ?? []).toSpliced(place, 0, { ...edit, at: Date.now() })
    told.set(guid, edits.slice(-REMEMBERED))
  }

  /** Puts what was told meanwhile behind what was known before. Another window may know less than this one. */
  function insert(guid: string, missed: readonly ToldEdit[], since: number): void {
    const edits = [...(told.get(guid) ?? [])]
    let place = edits.findLastIndex(({ at }) => at <= since) + 1
    for (const edit of missed) {
      const known = edits.findIndex((other) => isSameEdit(edit, other))
      if (known < 0) edits.splice(place++, 0, edit)
      else place = Math.max(place, known + 1)
    }
    told.set(guid, edits)
  }

  /** Asks the others what was told since then, and answers whether one of them said it in time. */
  async function askSince(since: number, patience = ANSWER_MS): Promise<boolean> {
    await untilHeard(updatesOf(blueprint()))
    const answer = new Promise<readonly Record<string, unknown>[] | undefined>((resolve) => {
      takeAnswer = resolve
      if (isOffline) return resolve(undefined)
      say('edits-asked', { away: Date.now() - since })
      setTimeout(resolve, patience)
    })
    const missed = await answer
    takeAnswer = undefined
    for (const { guid, edits } of isOffline ? [] : (missed ?? [])) {
      const read = recordsIn(edits).flatMap((edit): ToldEdit[] =>
        isObject(edit.fields) ? [{ ...readEdit(edit), at: Date.now() - numberOf(edit.age) }] : [],
      )
      begin(blocks.records.get(textOf(guid)))
      insert(textOf(guid), read, since)
    }
    return missed !== undefined
  }

  return {
    begin,
    /** What differs between a block's `base` and its `copy` is about to be written. */
    tell(
      edits: readonly {
        readonly base: Base
        readonly copy: Own
        readonly seen?: readonly Shown[]
        readonly undone?: readonly string[]
      }[],
    ): void {
      const written = edits.map(({ base, copy, seen = [], undone = [] }) => {
        const { guid } = copy._meta
        begin(base)
        // What was told and then taken back is told again, since the earlier write may still come.
        const keys = new Set([...(unanswered.get(guid) ?? []), ...diffFields(base, copy).map(({ key }) => key)])
        unanswered.set(guid, keys)
        const shortFormIn = (key: string) => (shown: Partial<ActionRecord>) => shortForm(shown[key])
        const fields = [...keys].map((key) => [key, shortFormIn(key)(copy)])
        const texts = [...keys].filter((key) => !OF_PLACE.test(key))
        const before = texts.map((key) => [key, [...new Set(seen.map(shortFormIn(key)))]])
        return { guid, fields: Object.fromEntries(fields), seen: Object.fromEntries(before), undone }
      })
      ownIds.add(cluster.websocket_id)
      // A canvas that was left sends its last edits, and is gone all the same.
      say('blocks-edited', { blocks: written, isLast: !isOpen() })
    },
    /** Whether a write of the block may still come that this window has told. */
    isUnanswered: (guid: string): boolean => unanswered.has(guid),
    /** The cluster has taken the newest write of this block. */
    noteAccepted: (guid: string): void => void unanswered.delete(guid),

    hear({ message, websocket_id: sender }: BroadcastMessage): void {
      if (!isObject(message)) return
      for (const { guid, fields, seen, undone } of recordsIn(message.blocks)) {
        if (!isObject(fields)) continue
        // The timeline shows the blocks of another day.
        if (!state.timelineMode) begin(blocks.records.get(textOf(guid)))
        remember(textOf(guid), readEdit({ sender, username: message.username, fields, seen, undone }))
      }
    },

    /**
     * Notes that a block has changed. Where its window has told that, or another one will, only values are noted that
     * nobody told. Each stands right behind the one that it replaced: what was told after that is still on its way.
     */
    note(before: ActionRecord, after: ActionRecord, sender: unknown): void {
      const { guid } = after._meta
      begin(before)
      const isUntold = sender === undefined || (sender === UNHEARD && !isCaughtUp)
      for (const change of diffFields(before, after)) {
        const { key, previousValue, newValue } = change
        const known = told.get(guid) ?? []
        if (!isUntold && lastSet(known, key, newValue) >= 0) continue
        const place = lastSet(known, key, previousValue) + 1 || Infinity
        remember(guid, { sender, fields: fieldsOf([change]), isFound: true }, place)
      }
    },

    /** Whether their value of a field was set later than another one. Undefined where nobody can say. */
    isNewer(theirs: Theirs, sender: unknown, key: string, other: unknown): boolean | undefined {
      if (sender === undefined || (sender === UNHEARD && !isCaughtUp)) return undefined
      const edits = told.get(theirs._meta.guid) ?? []
      const values: Partial<ActionRecord> = theirs
      const write = edits.findLastIndex((edit) => edit.sender === sender && isHeldBy(values, edit))
      if (write < 0 && sender !== UNHEARD) return undefined
      // Their copy can't hold what was told only after it.
      const until = write < 0 ? edits : edits.slice(0, write + 1)
      const [theirTime, otherTime] = [lastSet(until, key, values[key]), lastSet(edits, key, other)]
      const { sender: setter, username: who, undone = [] } = edits[otherTime] ?? { sender }
      // What the cluster itself has set, as by a reset, was there before any write that is heard now.
      const isOverReset = setter === undefined || undone.includes(key)
      if (write >= 0 && Object.hasOwn(edits[write]!.fields, key)) {
        // To undo an edit takes back nothing that somebody else has set.
        const isUndo = edits[write]!.undone?.includes(key) && who !== undefined && who !== edits[write]!.username
        return (write > otherTime && !isUndo) || isOverReset
      }
      // They know what they have written before.
      if (write > otherTime && edits[otherTime]?.sender === sender) return true
      return theirTime < 0 || otherTime < 0 ? undefined : theirTime > otherTime
    },

    /** Whether the copy has an edit of this field by its window, and not only an undo. Nobody tells of what agents do. */
    isEditedIn(theirs: Theirs, sender: unknown, key: string): boolean {
      const edits = (told.get(theirs._meta.guid) ?? []).filter((edit) => edit.sender === sender)
      return !isUndone(edits, key, (theirs as Partial<ActionRecord>)[key])
    },

    /** Whether a copy holds work of its author. To undo an edit is none: it keeps no block that somebody else removes. */
    isWorkOn(base: Base, copy: ActionRecord): boolean {
      const edits = told.get(copy._meta.guid) ?? []
      // Whoever takes their own removal back wants the block.
      const isKept = edits.findLast(({ fields }) => Object.hasOwn(fields, 'is_removed'))?.undone?.includes('is_removed')
      const undone = isKept ? [] : diffFields(base, copy).filter(({ key, newValue }) => isUndone(edits, key, newValue))
      const before = Object.fromEntries(undone.map(({ key, previousValue }) => [key, previousValue]))
      return isWorkOn(base, { ...copy, ...before })
    },

    /** Whether their copy is a write that has set this field, told after the other value was. */
    isSetIn(theirs: Theirs, sender: unknown, key: string, other: unknown): boolean {
      if (sender === undefined) return false
      const edits = told.get(theirs._meta.guid) ?? []
      const isTheirs = (one: unknown) =>
        sender === UNHEARD ? typeof one === 'string' && !ownIds.has(one) : one === sender
      const write = edits.findLastIndex((edit) => isTheirs(edit.sender) && !edit.isFound && isHeldBy(theirs, edit))
      return write > lastSet(edits, key, other) && Object.hasOwn(edits[write]!.fields, key)
    },

    /**
     * Whether a window has told this value of a field after another one, and can still write it over that. Only where
     * both were told.
     */
    isToldAfter(guid: string, key: string, value: unknown, other: unknown): boolean {
      const edits = told.get(guid) ?? []
      const [time, otherTime] = [lastTold(edits, key, shortForm(value)), lastTold(edits, key, shortForm(other))]
      return otherTime >= 0 && time > otherTime && !ended.has(edits[time]!.sender)
    },

    /**
     * Who has set this value of a field. Others may have written it along within a minute, or put it back; whoever tells
     * later what stood there before has set it themselves.
     */
    tellerOf(guid: string, key: string, value: unknown): string | undefined {
      const short = shortForm(value)
      const tellers = (told.get(guid) ?? []).filter(({ fields, username }) => username && fields[key] === short)
      const first = tellers.find(({ at }) => at > Date.now() - ALONG_MS)
      return (first ?? tellers.at(-1))?.username
    },
    noteEnded: (sender: unknown): void => void ended.add(sender),
    noteBack: (sender: unknown): void => void ended.delete(sender),

    /** Who has told this value of a field, whether after another one, and whether they had seen that. */
    replacerOf(guid: string, key: string, value: unknown, other: number) {
      const edits = told.get(guid) ?? []
      const [time, otherTime] = [lastTold(edits, key, shortForm(value)), lastTold(edits, key, other)]
      if (time < 0) return undefined
      const { username: who, seen = {} } = edits[time]!
      return { who, isNewer: otherTime >= 0 && time > otherTime, hasSeen: [seen[key]].flat().includes(other) }
    },

    /** Whether another window was the last to tell this value of a field. */
    isSetByOthers(guid: string, key: string, value: unknown): boolean {
      const edits = told.get(guid) ?? []
      const sender = edits[lastSet(edits, key, value)]?.sender
      return typeof sender === 'string' && !ownIds.has(sender)
    },

    /** Whether the copy may be what a window has written. A reset is told by none. */
    isWritten: (copy: Theirs): boolean =>
      (told.get(copy._meta.guid) ?? []).some((edit) => typeof edit.sender === 'string' && isHeldBy(copy, edit)),

    noteConnection(isOpen: boolean): void {
      isOffline = !isOpen
      if (isOpen) return void (backAt = Date.now())
      closedAt ??= Date.now()
      takeAnswer?.()
    },

    /** What was told in the moment in which the connection came back may not have been heard. */
    mayLack: (): boolean => Date.now() < backAt + MOMENT_MS,

    /**
     * Asks the others what was told while there was no connection. Ends without an answer if none comes soon. Fails if
     * the connection is lost again: what is read then may be newer than all that is known. The next one asks anew.
     */
    async catchUp(): Promise<void> {
      if (closedAt === undefined) return
      const isAnswered = await askSince(closedAt)
      if (isOffline) throw new NoAnswerError()
      closedAt = undefined
      isCaughtUp = isAnswered
    },
    askSince,

    hearAsked({ message, websocket_id: to }: BroadcastMessage): void {
      // Who was away as well doesn't know it.
      if (!isObject(message) || to === cluster.websocket_id || closedAt !== undefined) return
      // The connection was lost a moment before its window noticed.
      const since = Date.now() - Number(message.away) - MOMENT_MS
      const missed = [...told].map(([guid, edits]) => ({
        guid,
        // What was only found in a copy may be older than what was told. No window tells what the cluster itself does.
        edits: edits
          .filter(({ at, sender, isFound }) => at > since && (!isFound || sender === undefined))
          .map(({ sender, username, fields, seen, undone, at }) => {
            return { sender: sender ?? null, username, fields, seen, undone, age: Date.now() - at }
          }),
      }))
      say('edits-told', { to, blocks: missed.filter(({ edits }) => edits.length) })
    },
    hearAnswer({ message }: BroadcastMessage): void {
      if (isObject(message) && message.to === cluster.websocket_id) takeAnswer?.(recordsIn(message.blocks))
    },
  }
}

export type ToldEdits = ReturnType<typeof createToldEdits>
