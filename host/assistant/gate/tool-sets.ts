import type { ToolDefinition, ToolResult } from '../../agents/process/types'
import { NOT_AVAILABLE } from '../../agents/tools/tool-classes'

/** Tools that the studio itself serves to an engine. */
export interface StudioToolSet {
  definitions: ToolDefinition[]
  /** True also for a name that isn't listed, where the set itself says why it may not be called. */
  has(name: string): boolean
  /** Fails with one sentence for the model. */
  call(name: string, args: Record<string, unknown>): Promise<ToolResult>
}

export function joinTools(...given: (StudioToolSet | null)[]): StudioToolSet {
  const sets = given.filter((set) => set !== null)
  const definitions = sets.flatMap((set) => set.definitions)
  const names = new Set<string>()
  for (const { name } of definitions) {
    if (names.has(name)) throw new Error(`two studio tool sets serve ${name}`)
    names.add(name)
  }
  return {
    definitions,
    has: (name) => sets.some((set) => set.has(name)),
    async call(name, args) {
      const set = sets.find((one) => one.has(name))
      if (!set) throw new Error(NOT_AVAILABLE)
      return set.call(name, args)
    },
  }
}
