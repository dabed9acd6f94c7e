import { DRAFT_ENTER_MS, DRAFT_PUBLISH_MS, draftRevealDelay, isAgentAuthor, isOwnAgentAuthor } from '#libs/agent-drafts'
import type { AgentDraftSummary } from '#core/events/canvas-context'
import { shallowReactive, shallowRef, watch } from 'vue'
import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { ActionRecord } from '../../model/records'
import type { Marks } from '../../canvas/marks'

export interface AgentDraftsOptions extends Pick<Foundation, 'blocks' | 'state' | 'username'> {
  marks: Pick<Marks<'is-agent-draft' | 'is-draft-lit'>, 'mark'>
  lifetime: Lifetime
  /** Called when the number of drafts or their authors may have changed. */
  summarised(): void
}

const SUMMARY_MS = 120
/** Blocks that arrive later than this begin a new series of animations. */
const BURST_MS = 4000
/** Additional time after which an animation has certainly ended. */
const SPARE_MS = 40

/** Marks and counts the unsaved drafts of agents. New blocks appear one after another. */
export function createAgentDrafts({ blocks, state, username, marks, lifetime, summarised }: AgentDraftsOptions) {
  const authors = new Map<string, string>()
  const draftBar = shallowRef<AgentDraftSummary | null>(null)
  /** The animation that each block plays now. */
  const playing = shallowReactive(new Map<string, 'waits' | 'enters' | 'published'>())
  let isClosed = false
  let isLit = false
  let burst = { start: -Infinity, index: 0, count: 0 }
  let summary: ReturnType<typeof setTimeout> | undefined

  const authorOf = (block: ActionRecord | undefined): string | null => {
    if (!block || state.is_canvas || block.is_removed || block._meta.removed) return null
    return isAgentAuthor(block.modified_user) ? block.modified_user : null
  }

  /** Of a blueprint that somebody has removed nothing can be published. */
  const agentDraftSummary = (): AgentDraftSummary | null =>
    authors.size && !state.isGone
      ? { count: authors.size, own: [...authors.values()].every((author) => isOwnAgentAuthor(author, username())) }
      : null

  function showMarks(): void {
    marks.mark('is-agent-draft', authors.keys())
    marks.mark('is-draft-lit', isLit ? authors.keys() : [])
  }

  function summarise(): void {
    summary = undefined
    draftBar.value = isClosed ? null : agentDraftSummary()
    summarised()
  }

  function play(guid: string, what: 'enters' | 'published', ms: number): void {
    playing.set(guid, what)
    setTimeout(() => playing.delete(guid), ms + SPARE_MS)
  }

  function drawIn(guids: readonly string[]): void {
    const now = performance.now()
    const isNewBurst = guids.length > 1 || now - burst.start > BURST_MS
    if (isNewBurst) burst = { start: now, index: 0, count: guids.length }
    for (const guid of guids) {
      playing.set(guid, 'waits')
      const delay = burst.start + draftRevealDelay(burst.index++, burst.count) - now
      setTimeout(play, Math.max(0, delay), guid, 'enters', DRAFT_ENTER_MS)
    }
  }

  function follow(changes: readonly BlockChange[]): void {
    const judged = changes.filter(({ guid, after }) => authors.has(guid) || authorOf(after))
    if (!judged.length) return
    for (const { guid, after } of judged) {
      const author = authorOf(after)
      if (author) {
        if (!authors.has(guid)) isClosed = false
        authors.set(guid, author)
        continue
      }
      authors.delete(guid)
      // The block has no author any more, so its draft was saved.
      if (after && !after.modified_user) play(guid, 'published', DRAFT_PUBLISH_MS)
    }
    // Only new blocks appear with an animation, not those that are there when the blueprint opens.
    const isNew = ({ guid, before }: BlockChange) => !before && authors.has(guid)
    if (!state.isLoading) drawIn(judged.filter(isNew).map(({ guid }) => guid))
    showMarks()
    summary ??= setTimeout(summarise, SUMMARY_MS)
  }
  lifetime.own(blocks.onChange(follow))
  lifetime.own(watch(() => state.isGone, summarise))
  lifetime.own(() => clearTimeout(summary))

  function lightAgentDraft(light: unknown): void {
    isLit = light === true
    showMarks()
  }

  return {
    draftBar,
    agentDraftSummary,
    agentDrafts: (): string[] => [...authors.keys()],
    lightAgentDraft,

    /** Closes the bar until an agent changes another block. */
    closeDraftBar(): void {
      isClosed = true
      draftBar.value = null
      lightAgentDraft(false)
    },
    /** The class for a block's animation. */
    playedBy: (guid: string): Record<string, boolean> =>
      playing.has(guid) ? { [`is-draft-${playing.get(guid)}`]: true } : {},
  }
}
