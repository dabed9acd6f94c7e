import { createHash } from 'node:crypto'
import { guidOf, type Row } from './cluster/blocks'
import { createDraftStore, type DraftStore } from './draft-store'
import { readJson, replaceFile } from './files'
import type { Cluster } from './workshop'

/** By block guid. */
type ByBlock<T> = Record<string, T>

interface Remembered {
  /** The blueprint in which something was staged last. */
  pending: string | null
  /** Per blueprint the blocks that were staged, each with the hash of that write. */
  staged: Record<string, ByBlock<string>>
}

/** Picks the drafts that hold what a write has sent. */
export type FindSent = (drafts: readonly Row[], cluster: Cluster) => Promise<Row[]>

interface Places {
  statePath?: string
  undoDir?: string
}

/**
 * What one set of tools has staged, kept on disk: a new process goes on where the last one was killed. A block of which
 * the cluster tells another hash has been written by somebody else since.
 */
export function createMemory({ statePath, undoDir }: Places, byHand: DraftStore) {
  let known: Promise<Remembered> | null = null
  let writing: Promise<void> = Promise.resolve()
  const ofAgents = createDraftStore(undoDir)
  const doubted = new Map<string, FindSent>()
  const seen = new Set<string>()
  const plans = new Set<string>()
  const published = new Map<string, string>()

  async function read(): Promise<Remembered> {
    const stored = statePath ? await readJson<Partial<Remembered>>(statePath) : null
    return { pending: stored?.pending ?? null, staged: { ...stored?.staged } }
  }

  async function change(how: (state: Remembered) => void): Promise<void> {
    const state = await (known ??= read())
    how(state)
    if (!statePath) return
    const text = JSON.stringify(state)
    // The work is on the cluster already. What cannot be written is only forgotten at the next start.
    writing = writing.then(() => replaceFile(statePath, text)).catch(() => {})
    await writing
  }

  return {
    pending: async () => (await (known ??= read())).pending,
    staged: async (blueprint: string): Promise<ByBlock<string>> => (await (known ??= read())).staged[blueprint] ?? {},
    addStaged: (blueprint: string, hashes: ByBlock<string>) =>
      change((state) => {
        if (Object.keys(hashes).length === 0) return
        for (const guid of Object.keys(hashes)) doubted.delete(guid)
        seen.delete(blueprint)
        state.pending = blueprint
        state.staged[blueprint] = { ...state.staged[blueprint], ...hashes }
      }),
    /** Forgets ended drafts. Blocks in `built` have another agent's again, so what lies beneath that is still kept. */
    async forget(blueprint: string, guids: readonly string[], built: readonly string[] = []) {
      const kept = (all: ByBlock<unknown>) =>
        Object.fromEntries(Object.entries(all).filter(([guid]) => !guids.includes(guid)))
      await change((state) => {
        state.staged[blueprint] = kept(state.staged[blueprint] ?? {}) as ByBlock<string>
        if (Object.keys(state.staged[blueprint]).length > 0) return
        delete state.staged[blueprint]
        if (state.pending === blueprint) state.pending = null
      })
      const ended = (gone: readonly string[]) => Object.fromEntries(gone.map((guid) => [guid, null]))
      await ofAgents.change(blueprint, ended(guids)).catch(() => {})
      await byHand.change(blueprint, ended(guids.filter((guid) => !built.includes(guid)))).catch(() => {})
    },

    /** The drafts of other agents on which this set has built. */
    ofAgents,
    /** The operator's own unsaved work on which any agent has built. */
    byHand,
    /** Notes that nobody knows whether these blocks were written. */
    doubt: (guids: readonly string[], findSent: FindSent) => guids.forEach((guid) => doubted.set(guid, findSent)),
    /** Picks the drafts that were in doubt and hold what was sent. */
    async arrived(drafts: readonly Row[], cluster: Cluster): Promise<Row[]> {
      const writes = new Set(drafts.flatMap((row) => doubted.get(guidOf(row)) ?? []))
      const found = [...writes].map((findSent) => {
        const own = drafts.filter((row) => doubted.get(guidOf(row)) === findSent)
        return findSent(own, cluster).catch(() => [])
      })
      return (await Promise.all(found)).flat()
    },

    /** Notes that the block with the second hash holds what the draft with the first one held. */
    notePublished: (draft: string, saved: string) => void published.set(draft, saved),
    /** The hashes, with new ones for blocks that were published with the same content. */
    sincePublished: (hashes: ByBlock<string>): ByBlock<string> =>
      Object.fromEntries(Object.entries(hashes).map(([guid, hash]) => [guid, published.get(hash) ?? hash])),

    /** Notes that the caller has been shown the draft as it is now. */
    look: (blueprint: string) => void seen.add(blueprint),
    hasSeen: (blueprint: string) => seen.has(blueprint),
    /** Notes that the caller was told what these blocks would change. */
    tellPlan: (actions: unknown) => void plans.add(digestOf(actions)),
    wasToldPlan: (actions: unknown) => plans.has(digestOf(actions)),
  }
}

const digestOf = (value: unknown) => createHash('sha256').update(JSON.stringify(value)).digest('hex')

export type Memory = ReturnType<typeof createMemory>
