import { shallowRef } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import { createLifetime } from '#core/events/lifetime'
import type { Point } from '../../model/wire-path'
import { createMarks } from '../../canvas/marks'
import { createNavigation, type NavigationOptions } from './navigation'

export interface FinderOptions extends Pick<
  NavigationOptions,
  'blocks' | 'cluster' | 'hub' | 'notify' | 'running' | 'state'
> {
  canvas: Pick<Canvas, 'focusAction' | 'overlays' | 'pointer' | 'scene' | 'stage'>
}

/** The colours of the classes in the style sheet, for blocks that are painted. */
const OUTLINES = {
  'search-match': { color: 'rgb(245 180 60 / .65)' },
  'hover-highlight': { color: 'rgb(107 165 255 / .7)' },
} as const

/** Finds blocks, goes to them, and marks on the canvas what it means. */
export function createFinder({ canvas, ...options }: FinderOptions) {
  const { hub } = options
  const lifetime = createLifetime()
  const isOpen = shallowRef(false)
  /** The match that was gone to last. */
  const selected = shallowRef('')

  const marks = createMarks(OUTLINES, { canvas })
  const handleSearchHighlights = (guids: readonly string[] = []): void => marks.mark('search-match', guids)
  /** Pointed at from a list elsewhere. */
  const handleHighlightAction = (guid?: string | null): void => marks.mark('hover-highlight', guid ? [guid] : [])

  const openSearch = (): void => void (isOpen.value = true)
  lifetime.follow(hub, 'bp:search:open', openSearch)
  lifetime.follow(hub, 'bp:highlight-action', handleHighlightAction)

  const navigation = createNavigation({
    ...options,
    canvas,
    lifetime,
    storage: localStorage,
    query: () => new URLSearchParams(location.search),
    openWindow: (address) => void window.open(address, '_blank'),
  })

  return {
    isOpen,
    openSearch,
    handleSearchHighlights,
    ...navigation,
    /** What the finder takes up again when it opens once more on this page. */
    memory: { text: '', place: null as Point | null },

    closeSearch(): void {
      isOpen.value = false
      selected.value = ''
      handleSearchHighlights()
    },

    handleSearchNavigate(guid: string): void {
      selected.value = guid
      canvas.focusAction(guid)
    },

    /** Classes of a block's element. */
    marksOf: (guid: string) => ({ ...marks.marksOf(guid), 'search-selected': selected.value === guid }),
    dispose: lifetime.dispose,
  }
}

export type Finder = ReturnType<typeof createFinder>
