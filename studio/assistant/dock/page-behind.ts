import type { PageContext } from '#libs/assistant/conversations'
import type { AgentDraftSummary, CanvasContext } from '#core/events/canvas-context'
import { computed, shallowRef, type ComputedRef, type Ref } from 'vue'

/** The panel's knowledge of the page behind it. */
export interface PageBehind {
  /** The canvas behind the panel, where it shows the blueprint of the page's address. */
  readonly canvas: Readonly<Ref<CanvasContext | null>>
  readonly draft: ComputedRef<AgentDraftSummary | null>
  /** What a message says of it. The operator can leave parts out. */
  context(): PageContext
}

export function createPageBehind(): PageBehind {
  return { canvas: shallowRef(null), draft: computed(() => null), context: () => ({}) }
}
