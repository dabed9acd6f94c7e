import type { ActionRecord } from '../../model/records'
import type { RefusalReading } from '../../model/findings'
import { wiredGuids } from '../../model/wires'

/** What becomes of a write that the cluster refused. */
export interface HoldPlan {
  /** These go again without the others. */
  readonly resend: readonly ActionRecord[]
  /** These stay in this window. */
  readonly hold: readonly string[]
  /** The held blocks in groups: each is written, reset and given up as a whole. */
  readonly groups: readonly (readonly string[])[]
  /** All blocks once, to be sent again, where the only fault was that the write had one of them twice. */
  readonly merged: readonly ActionRecord[] | null
}

/**
 * Sorts the blocks of a refused write. A refused block is held with all that it is wired to, here or in the cluster's
 * copy: otherwise a wire would be stored on one of its two blocks only.
 */
export function planHold(
  docs: readonly ActionRecord[],
  { findings }: Pick<RefusalReading, 'findings'>,
  peersOf: (guid: string) => readonly string[],
): HoldPlan {
  const hasTwice = findings.some(({ code }) => code === 'duplicate_guid')
  const copies = hasTwice ? mergeCopies(docs) : docs
  const named = findings.flatMap(({ guid, code }) => (code === 'duplicate_guid' || !guid ? [] : guid))
  if (!named.length && hasTwice) return { resend: [], hold: [], groups: [], merged: copies }
  // The cluster named no block: any may be the wrong one.
  const refused = new Set(named.length ? named : copies.flatMap(({ _meta }) => _meta?.guid || []))

  const neighbours = wiring(copies, peersOf)
  const held = new Set<string>()
  const groups: string[][] = []
  for (const guid of refused) {
    if (held.has(guid)) continue
    const group = reach(guid, neighbours)
    for (const member of group) held.add(member)
    groups.push(group)
  }
  const resend = copies.filter(({ _meta }) => !held.has(_meta?.guid))
  return { resend, hold: [...held], groups, merged: null }
}

function mergeCopies(docs: readonly ActionRecord[]): ActionRecord[] {
  const byGuid = new Map<string | ActionRecord, ActionRecord>()
  for (const doc of docs) {
    const key = doc._meta?.guid || doc
    byGuid.set(key, { ...byGuid.get(key), ...doc })
  }
  return [...byGuid.values()]
}

/** To which other blocks of the write each is wired, in both directions. */
function wiring(docs: readonly ActionRecord[], peersOf: (guid: string) => readonly string[]) {
  const neighbours = new Map(docs.flatMap(({ _meta }) => (_meta?.guid ? [[_meta.guid, new Set<string>()]] : [])))
  for (const doc of docs) {
    const guid = doc._meta?.guid
    if (!guid) continue
    for (const peer of [...wiredGuids(doc), ...peersOf(guid)]) {
      if (peer === guid || !neighbours.has(peer)) continue
      neighbours.get(guid)!.add(peer)
      neighbours.get(peer)!.add(guid)
    }
  }
  return neighbours
}

/** All blocks that can be reached along wires. */
function reach(start: string, neighbours: ReadonlyMap<string, ReadonlySet<string>>): string[] {
  const reached = new Set([start])
  // The loop also comes to what is added to the set meanwhile.
  for (const guid of reached) for (const peer of neighbours.get(guid) ?? []) reached.add(peer)
  return [...reached]
}
