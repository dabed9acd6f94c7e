import type { PageContext } from '#libs/assistant/conversations'
import type { AgentDraftSummary, CanvasContext } from '#core/events/canvas-context'
import { eventhub } from '#core/events/eventhub'
import type { Lifetime } from '#core/events/lifetime'
import { computed, nextTick, shallowRef, watch, type ComputedRef, type Ref } from 'vue'
import type { RouteLocationNormalizedLoaded } from 'vue-router'

export type ContextPart = 'page' | 'blueprint' | 'selection'

/** The panel's knowledge of the page behind it. */
export interface PageBehind {
  /** The canvas behind the panel, where it shows the blueprint of the page's address. */
  readonly canvas: Readonly<Ref<CanvasContext | null>>
  readonly draft: ComputedRef<AgentDraftSummary | null>
  /** What a message says of it. The operator can leave parts out. */
  context(): PageContext
  /** The parts that the next message tells of, with a name for each. */
  readonly parts: ComputedRef<readonly { key: ContextPart; label: string }[]>
  leaveOut(part: ContextPart): void
  includeAll(): void
}

const SOME_FLOW = 'This flow'
const SOME_PAGE = 'This cluster'

export function createPageBehind({
  cluster,
  isWindowed,
  blueprint,
  route,
  lifetime,
}: {
  cluster: string
  isWindowed: boolean
  blueprint: Readonly<Ref<string | null>>
  route: Pick<RouteLocationNormalizedLoaded, 'path' | 'name'>
  lifetime: Lifetime
}): PageBehind {
  const given = shallowRef<CanvasContext | null>(null)
  const leftOut = shallowRef<readonly ContextPart[]>([])

  /** The title of a window ends in the names of its cluster and of the studio, or begins with the cluster's. */
  const readTitle = () => document.title.split(' · ')[0]!.replace(`${cluster} - `, '')
  const title = shallowRef(readTitle())
  const head = new MutationObserver(() => void (title.value = readTitle()))
  head.observe(document.head, { childList: true, subtree: true, characterData: true })
  lifetime.own(() => head.disconnect())

  const canvas = computed(() => (given.value?.blueprint === blueprint.value ? given.value : null))
  const selection = computed(() => canvas.value?.selection ?? [])
  const base = computed(() => (blueprint.value ? 'blueprint' : 'page'))
  const isTold = (part: ContextPart) => !leftOut.value.includes(part)

  const parts = computed(() => {
    if (isWindowed) return []
    const label = blueprint.value ? canvas.value?.blueprintTitle || SOME_FLOW : (route.name && title.value) || SOME_PAGE
    const count = selection.value.length
    return [
      { key: base.value, label } as const,
      ...(count ? [{ key: 'selection', label: `${count} selected ${count === 1 ? 'block' : 'blocks'}` } as const] : []),
    ].filter(({ key }) => isTold(key))
  })

  lifetime.follow(eventhub, 'assistant:canvas-context', (context) => {
    if (!context || context.host === cluster) given.value = context
  })
  const askCanvas = () => eventhub.emit('assistant:request-context')
  askCanvas()
  lifetime.own(
    watch(
      () => route.path,
      () => {
        given.value = null
        leftOut.value = []
        void nextTick(askCanvas)
      },
    ),
  )

  return {
    canvas,
    draft: computed(() => (isWindowed ? null : (canvas.value?.draft ?? null))),
    parts,
    leaveOut: (part) => void (leftOut.value = [...leftOut.value, part]),
    includeAll: () => void (leftOut.value = []),
    context() {
      if (isWindowed) return {}
      const guid = blueprint.value
      return {
        ...(isTold(base.value) && { page: readTitle() }),
        ...(guid && isTold('blueprint') && { blueprint: guid, blueprintTitle: canvas.value?.blueprintTitle ?? '' }),
        ...(selection.value.length && isTold('selection') && { selection: [...selection.value] }),
      }
    },
  }
}
