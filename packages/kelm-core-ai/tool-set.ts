import { join } from 'node:path'
import { createCache, type Cache } from './cache'
import type { KelmClient } from './cluster/client'
import { createDraftStore, type DraftStore } from './draft-store'
import { createMemory } from './memory'
import type { Tool, ToolMaker } from './tool'
import { readBatch } from './tools/batch'
import { blockTypeTools } from './tools/block-types'
import { dataTools } from './tools/data'
import { docTools } from './tools/docs'
import { draftTools } from './tools/drafts'
import { findTools } from './tools/find'
import { flowTools } from './tools/flows'
import { healthTools } from './tools/health'
import { liveTools } from './tools/live'
import { runTools } from './tools/runs'
import { snapshotTools } from './tools/snapshots'
import { sourceTools } from './tools/source'
import { clusterFor, type Workshop } from './workshop'

export interface ToolSetOptions {
  /** The conversation that the set belongs to, and the folder for the records of its runs. No tool keeps any yet. */
  traceSession?: string
  traceRoot?: string
  /** The folder for the drafts of other agents on which the set has built. */
  undoDir?: string
  /** The file for what the set has staged. */
  statePath?: string
  /** Shows a draft to the operator, when a tool is asked to. */
  canvasOpener?: (blueprint: string) => unknown
}

const MAKERS: readonly ToolMaker[] = [
  ...findTools,
  ...flowTools,
  ...blockTypeTools,
  ...docTools,
  ...dataTools,
  ...healthTools,
  readBatch,
  ...sourceTools,
  ...draftTools,
  ...runTools,
  ...liveTools,
  ...snapshotTools,
]

/**
 * What all sets of a process share: the cluster's copies, and the operator's own unsaved work beneath drafts, which
 * comes back whichever set ends the draft.
 */
interface Shared {
  cache: Cache
  byHand: DraftStore
}
const shared = new WeakMap<KelmClient, Shared>()

function sharedBy(client: KelmClient, { KELM_CACHE_DIR: dir, KELM_STATE_DIR: state }: NodeJS.ProcessEnv): Shared {
  const known = shared.get(client)
  if (known) return known
  const cache = createCache({ dir, indexPath: state && join(state, 'flow-index.json') })
  // There is time for this: a model reads the list of tools before it searches for anything.
  setImmediate(cache.prepare)
  const made = { cache, byHand: createDraftStore(state && join(state, 'operator-drafts')) }
  shared.set(client, made)
  return made
}

/** A set of tools remembers what it staged: two callers with a set each never end each other's drafts. */
export function buildTools(client: KelmClient, options: ToolSetOptions = {}, env = process.env): Tool[] {
  const { KELM_STATE_DIR: state } = env
  const own = state ? { statePath: join(state, 'session-state.json'), undoDir: join(state, 'undo') } : {}
  const { statePath, undoDir } = options.statePath ? options : own
  const { cache, byHand } = sharedBy(client, env)
  const memory = createMemory({ statePath, undoDir }, byHand)

  const workshopFor = (signal?: AbortSignal): Workshop => ({
    cluster: clusterFor(client, signal),
    memory,
    isConversation: options.statePath !== undefined,
    cache,
    signal,
    openCanvas: options.canvasOpener,
    tools: () => tools,
  })
  const tools = MAKERS.map((make) => make(workshopFor))
  return tools
}
