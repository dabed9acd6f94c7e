import { ClusterRest } from '#core/cluster/cluster-rest'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { isOwnAgentAuthor } from '#libs/agent-drafts'
import { isObject, listOf } from '#libs/values'
import { watch } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { isMoreThanSize, isSameWork, shortWork } from '../journal/fields'
import type { Journal } from '../journal/journal'
import type { ActionRecord } from '../../model/records'
import type { Theirs } from './glossary'

type Names = readonly string[]
type Saved = Partial<ActionRecord>

/** Who has worked on a draft, and what was saved before it. The next draft is made on something else. */
interface Draft {
  readonly names: Names
  /** Missing where this window has only seen drafts of the block. */
  readonly saved: Saved | undefined
}

/** The same for other windows and later pages, with a number in place of what was saved. */
export type ToldContributors = Readonly<Record<string, { readonly names: Names; readonly saved?: number | undefined }>>

/** Stands for what was saved of a new block. */
const NOTHING: Saved = {}
const isSameSaved = (one?: Saved, other?: Saved) => !one || !other || one === other || isSameWork(one, other)
const isName = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Reads what another window or an earlier page says. */
export function readContributors(told: unknown): ToldContributors {
  const rows = Object.entries(isObject(told) ? told : {}).map(([guid, row]) => {
    const { names, saved } = isObject(row) ? row : {}
    return [guid, { names: listOf(names).filter(isName), saved: typeof saved === 'number' ? saved : undefined }]
  })
  return Object.fromEntries(rows) as ToldContributors
}

type ContributorsOptions = Pick<Foundation, 'blocks' | 'state' | 'username'> & { journal: Pick<Journal, 'savePoint'> }

/**
 * Knows who has worked on each block since it was saved, whatever became of that work. A draft names only its last
 * author: this device remembers the others, and asks who is there for those it hasn't seen (`told-contributors.ts`).
 */
export function createContributors(
  { blocks, state, username, journal }: ContributorsOptions,
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
) {
  const drafts = new Map<string, Draft>()
  /** Who had worked on each block's last draft when that ended. */
  const ended = new Map<string, Names>()
  /** Blocks on which the operator has worked, without anything that the cluster took yet. */
  const unsent = new Set<string>()
  const host = ClusterRest.customHost
  const keyOf = (blueprint: string) => scopedStorageKey(host, `bp_contributors_${blueprint}`)
  let remembered: ToldContributors | undefined

  function recallAll(): ToldContributors {
    try {
      remembered ??= readContributors(JSON.parse(storage.getItem(keyOf(state.blueprint!._meta.guid)) ?? '{}'))
    } catch {
      remembered = {}
    }
    return remembered
  }

  const savedOf = ({ _meta, is_created }: ActionRecord): Saved | undefined =>
    journal.savePoint.savedCopy(_meta.guid) ?? (is_created ? NOTHING : undefined)

  /** The names that were told of a draft, unless that was saved since. */
  function namesIn(told: ToldContributors, guid: string, saved?: Saved): Names {
    const { names = [], saved: short } = told[guid] ?? {}
    return saved && short !== undefined && short !== shortWork(saved) ? [] : names
  }

  const withoutOwnAgents = (names: Names = []): Names => names.filter((name) => !isOwnAgentAuthor(name, username()))
  const earlierNames = new Set<string>()
  function setNames(guid: string, names: Names): void {
    const current = names.map((name) => (earlierNames.has(name) ? username() : name))
    drafts.set(guid, { names: [...new Set(current)], saved: drafts.get(guid)?.saved })
  }
  const namesOf = (guid: string): Names => drafts.get(guid)?.names ?? []

  /** Who else is among the authors of these blocks, and of how many of them. */
  function countOthers(guids: Iterable<string>, authorsOf: (guid: string) => Names): ReadonlyMap<string, number> {
    const counts = new Map<string, number>()
    for (const name of [...guids].flatMap(authorsOf))
      if (name !== username()) counts.set(name, (counts.get(name) ?? 0) + 1)
    return counts
  }

  /** Who has worked on which drafts, except where the draft itself says it: one of a single author names them. */
  function unnamed(): ToldContributors {
    const isOfOne = (guid: string, names: Names) => names.join() === blocks.records.get(guid)?.modified_user
    const others = [...drafts].filter(([guid, { names }]) => !isOfOne(guid, names))
    return Object.fromEntries(
      others.map(([guid, { names, saved }]) => [guid, { names, saved: saved && shortWork(saved) }]),
    )
  }

  function remember(): void {
    // This device's old copy knows nothing of drafts that are newer.
    if (state.servingFromCache || !state.blueprint) return
    const shared = unnamed()
    if (JSON.stringify(shared) === JSON.stringify(recallAll())) return
    remembered = shared
    try {
      storage.setItem(keyOf(state.blueprint._meta.guid), JSON.stringify(shared))
    } catch {
      // Without room on this device the authors are known until the page ends.
    }
  }

  const stopWatching = watch(() => state.servingFromCache, remember)
  const stopFollowing = blocks.onChange((changes) => {
    // The timeline shows the blocks of another day.
    if (state.timelineMode || !state.blueprint) return
    for (const { guid, before, after } of changes) {
      const user = after?.modified_user
      if (!user) {
        if (drafts.has(guid)) ended.set(guid, namesOf(guid))
        drafts.delete(guid)
        continue
      }
      const saved = savedOf(after)
      const known = drafts.get(guid)
      // An edit from here goes on in the same draft, and takes in what others have saved meanwhile.
      const isSameDraft = known && (user === username() || isSameSaved(known.saved, saved))
      // Drafts of this device's old copy may have been saved since.
      const names = isSameDraft && !state.servingFromCache ? known.names : namesIn(recallAll(), guid, saved)
      const hasWorked = !before || state.servingFromCache || isMoreThanSize(before, after)
      if (before && user === username() && !names.includes(user)) unsent.add(guid)
      drafts.set(guid, { names: hasWorked && !names.includes(user) ? [...names, user] : names, saved })
    }
    remember()
  })

  return {
    unnamed,
    namesOf,
    /** A pending edit takes in their copy. After a save or a reset only the operator has unsaved work in the block. */
    noteJoined({ _meta: { guid }, modified_user: author }: Theirs): void {
      if (!author) ended.set(guid, namesOf(guid))
      setNames(guid, author ? [...namesOf(guid), author] : [username()])
      remember()
    },
    noteAccepted: (guid: string): void => void unsent.delete(guid),
    /** The cluster refused what the operator did, and nothing is left of it. */
    noteUndone(guid: string): void {
      if (!unsent.delete(guid) || !drafts.has(guid)) return
      setNames(
        guid,
        drafts.get(guid)!.names.filter((name) => name !== username()),
      )
      remember()
    },
    /** The operator's agents have ended their draft, and the operator's own is there again. */
    noteGivenBack({ _meta }: ActionRecord): void {
      setNames(_meta.guid, withoutOwnAgents(namesOf(_meta.guid)))
      remember()
    },
    /** Another window says who has worked on drafts. It can't know which of them the operator's agents gave back. */
    noteTold(told: ToldContributors): void {
      for (const [guid, { names, saved }] of drafts)
        setNames(guid, [...withoutOwnAgents(namesIn(told, guid, saved)), ...names])
      remember()
    },
    /** The operator has another name now. Other windows may still tell the earlier one. */
    rename(earlier: string): void {
      earlierNames.add(earlier)
      for (const [guid, { names }] of drafts) setNames(guid, names)
      remember()
    },
    hasOwnWork: (guid: string): boolean => namesOf(guid).includes(username()),
    /** Who else has worked on these blocks, and on how many of them. */
    othersIn: (guids: Iterable<string>) => countOthers(guids, namesOf),
    /** The same for blocks that were saved just now. Others may have gone on with them until then. */
    othersInSaved: (guids: Iterable<string>) => countOthers(guids, (guid) => ended.get(guid) ?? namesOf(guid)),
    dispose(): void {
      stopWatching()
      stopFollowing()
    },
  }
}

export type Contributors = ReturnType<typeof createContributors>
