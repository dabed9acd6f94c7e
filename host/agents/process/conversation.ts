import { isObject } from '#libs/values'
import { join } from 'node:path'

/** A little above the most conversations that one cluster works at a time. */
const MAX_TOOL_SETS = 12
/** A conversation's key names a folder, so it may not read as a path, a hidden file or an option. */
const KEY = /^[a-z0-9][a-z0-9-]{7,63}$/

export const conversationKey = (value: unknown): string | null =>
  typeof value === 'string' && KEY.test(value) ? value : null

/** Whether a call must still name its blueprint. Else these two take the last draft, which a conversation can't see. */
export const needsExplicitBlueprint = (name: string, args: unknown): boolean =>
  ['publish_staged', 'discard_staged'].includes(name) &&
  !(isObject(args) && typeof args.blueprintGuid === 'string' && args.blueprintGuid !== '')

/** The places in which a conversation's tools remember what they did. */
export interface ToolSetOptions {
  traceSession?: string
  traceRoot?: string
  undoDir?: string
  statePath?: string
  canvasOpener?: () => void
}

/**
 * A set of tools remembers its staged draft and its undo records from one call to the next, so each conversation has
 * one of its own. Pages and outside agents share one.
 */
export function createToolSets<Tools>({
  build,
  stateDir,
}: {
  build(options: ToolSetOptions): Tools
  stateDir: string
}) {
  let shared: Tools | undefined
  /** Tools by conversation, the last used ones at the end. */
  const sets = new Map<string, Tools>()

  const optionsFor = (key: string): ToolSetOptions => {
    const folder = join(stateDir, 'conversations', key)
    return {
      traceSession: key,
      traceRoot: join(folder, 'traces'),
      undoDir: join(folder, 'undo'),
      statePath: join(folder, 'session-state.json'),
      // The operator sees the canvas already.
      canvasOpener: () => {},
    }
  }

  return {
    toolsFor(key?: unknown): Tools {
      if (key === undefined || key === null) return (shared ??= build({}))
      const known = conversationKey(key)
      if (known === null) throw new Error('not a conversation key')
      if (!stateDir)
        throw new Error('the agent has no state directory, so a conversation has nowhere to keep its state')
      const tools = sets.get(known) ?? build(optionsFor(known))
      sets.delete(known)
      sets.set(known, tools)
      if (sets.size > MAX_TOOL_SETS) sets.delete(sets.keys().next().value!)
      return tools
    },
    /** Drops the conversation's tools. Its folder stays. */
    forget: (key: unknown): boolean => sets.delete(key as string),
  }
}
