import { shallowReactive, shallowRef } from 'vue'
import { NEAR } from '../canvas/stage'
import type { Canvas } from '../canvas/canvas'
import { createLifetime } from '../lifetime'
import type { Point } from '../model/wire-path'
import { createNavigation, type NavigationOptions } from './navigation'

export interface FinderOptions extends Pick<NavigationOptions, 'blocks' | 'cluster' | 'hub' | 'running' | 'state'> {
  canvas: Pick<Canvas, 'focusAction' | 'overlays' | 'scene' | 'stage'>
}

/** The colours of `.search-match` and `.hover-highlight`, for blocks that are painted. */
const MARKS = { match: 'rgb(245 180 60 / .65)', highlighted: 'rgb(107 165 255 / .7)' }

/** Finds blocks, goes to them, and marks on the canvas what it means. */
export function createFinder({ canvas, ...options }: FinderOptions) {
  const { hub } = options
  const { overlays, scene, stage } = canvas
  const lifetime = createLifetime()
  const isOpen = shallowRef(false)
  const matches = shallowReactive(new Set<string>())
  /** The match that was gone to last. */
  const selected = shallowRef('')
  /** Pointed at from a list elsewhere. */
  const highlighted = shallowRef('')

  function handleSearchHighlights(guids: readonly string[] = []): void {
    matches.clear()
    for (const guid of guids) matches.add(guid)
    stage.redraw()
  }

  function handleHighlightAction(guid?: string | null): void {
    highlighted.value = guid ?? ''
    stage.redraw()
  }

  // Far out no block has an element that could carry a mark.
  overlays.push((brush, { zoom }) => {
    if (zoom >= NEAR) return
    const mark = (guid: string, color: string) => {
      const block = scene.blocks.get(guid)
      if (!block) return
      brush.strokeStyle = color
      brush.lineWidth = 3 / zoom
      brush.strokeRect(block.x, block.y, block.shape.width, block.shape.height)
    }
    for (const guid of matches) mark(guid, MARKS.match)
    mark(highlighted.value, MARKS.highlighted)
  })

  const openSearch = (): void => void (isOpen.value = true)
  lifetime.follow(hub, 'bp:search:open', openSearch)
  lifetime.follow(hub, 'bp:highlight-action', handleHighlightAction)

  const navigation = createNavigation({
    ...{ ...options, canvas, lifetime, storage: localStorage },
    query: () => new URLSearchParams(location.search),
    openWindow: (address) => void window.open(address, '_blank'),
  })

  return {
    ...{ isOpen, openSearch, handleSearchHighlights, ...navigation },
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
    marksOf: (guid: string) => ({
      'search-match': matches.has(guid),
      'search-selected': selected.value === guid,
      'hover-highlight': highlighted.value === guid,
    }),
    dispose: lifetime.dispose,
  }
}

export type Finder = ReturnType<typeof createFinder>
