/** Tools whose answers can be drawn: no figure of a chart comes from a model. */
const RESULT_TOOLS = new Set([
  'storage_query',
  'storage_revisions',
  'cluster_query',
  'system_query',
  'flow_health',
  'blueprints_activity',
  'engine_errors',
  'storage_info',
])
export const RESULT_ID = /^r[a-z]{0,4}[1-9][0-9]{0,6}$/

export interface KeptResult {
  id: string
  tool: string
  args: unknown
  answer: unknown
  /** When it came, in milliseconds: not every answer says when it was counted. */
  at?: number
}
interface Entry extends KeptResult {
  conversation: string
  size: number
}

/** Data answers of this run of the studio, by conversation. Where there are too many, the oldest go. */
export function createResults({
  run = '',
  maxPerConversation = 40,
  maxChars = 4_000_000,
  maxTotalChars = 32_000_000,
} = {}) {
  const counters = new Map<string, number>()
  /** In the order in which they came. */
  let entries: Entry[] = []
  const sizeOf = (some: readonly Entry[]): number => some.reduce((sum, { size }) => sum + size, 0)
  const ownOf = (conversation: string): Entry[] => entries.filter((entry) => entry.conversation === conversation)
  const drop = (gone: Entry): void => void (entries = entries.filter((entry) => entry !== gone))

  return {
    keeps: (tool: string): boolean => RESULT_TOOLS.has(tool),

    /** `size`: that of the answer as JSON. Answers the id by which a chart names it. */
    keep(conversation: string, result: Pick<Entry, 'tool' | 'args' | 'answer' | 'size'>): string {
      const count = (counters.get(conversation) ?? 0) + 1
      counters.set(conversation, count)
      const newest: Entry = { ...result, id: `r${run}${count}`, at: Date.now(), conversation }
      entries.push(newest)
      for (let own = ownOf(conversation); own.length > 1; own = own.slice(1)) {
        if (own.length <= maxPerConversation && sizeOf(own) <= maxChars) break
        drop(own[0]!)
      }
      while (entries[0] !== newest && sizeOf(entries) > maxTotalChars) drop(entries[0]!)
      return newest.id
    },

    get(conversation: string, id: unknown): KeptResult | null {
      if (typeof id !== 'string' || !RESULT_ID.test(id)) return null
      const found = ownOf(conversation).find((entry) => entry.id === id)
      return found ? { id, tool: found.tool, args: found.args, answer: found.answer, at: found.at } : null
    },

    forget(conversation: string): void {
      entries = entries.filter((entry) => entry.conversation !== conversation)
      counters.delete(conversation)
    },
  }
}

export type Results = ReturnType<typeof createResults>
