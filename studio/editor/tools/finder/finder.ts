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

/** Outlines for painted blocks, in the colours that the style sheet has for these classes. */
const OUTLINES = {
  'search-match': { color: 'rgb(245 180 60 / .65)' },
  'hover-highlight': { color: 'rgb(107 165 255 / .7)' },
} as const

/** Finds blocks, leads to them, and marks them on the canvas. */
export function createFinder({ canvas, ...options }: FinderOptions) {
  const { hub } = options
  const lifetime = createLifetime()
  const isOpen = shallowRef(false)
  /** The guid of the match to which the operator went last. */
  const selected = shallowRef('')

  const marks = createMarks(OUTLINES, { canvas })
  const handleSearchHighlights = (guids: readonly string[] = []): void => marks.mark('search-match', guids)
  /** Marks a block to which the operator points in a list elsewhere. */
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
    /** The text and place of the finder, for the next time that it is opened on this page. */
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

    /** Classes for a block's element. */
    marksOf: (guid: string) => ({ ...marks.marksOf(guid), 'search-selected': selected.value === guid }),
    dispose: lifetime.dispose,
  }
}

export type Finder = ReturnType<typeof createFinder>
