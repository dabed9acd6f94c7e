import type { Canvas } from '../canvas'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import { readBlock } from '../../model/read-block'

type PreviewOptions = Pick<Foundation, 'blocks' | 'hub' | 'state' | 'types'> & {
  canvas: Pick<Canvas, 'canvasSettled' | 'focusAction' | 'view'>
}

/** The address of a canvas without a blueprint. */
export const PREVIEW = 'canvas'

/** How long the cluster may take to describe the block types, when they are known already and when not. */
const KNOWN_WAIT_MS = 1500
const UNKNOWN_WAIT_MS = 15_000

/** The blocks that the window was handed, or else those in its address. */
export function previewBlocks(handed: unknown, query: URLSearchParams): unknown[] {
  const given = [handed, window.__kelmPreviewBlocks].find(Array.isArray)
  if (given) return given
  try {
    const bytes = Uint8Array.from(atob(query.get('blocks') ?? ''), (character) => character.charCodeAt(0))
    const blocks: unknown = JSON.parse(new TextDecoder().decode(bytes))
    return Array.isArray(blocks) ? blocks : []
  } catch {
    return []
  }
}

/** Shows blocks that another page or the host process hands over, as often as they do. */
export function createPreviewCanvas({ blocks, hub, state, types, canvas }: PreviewOptions, lifetime: Lifetime) {
  const isKnown = (type: string) => type === 'group' || Boolean(types.types[type])

  /** Loads the types of these blocks. Answers false if the cluster gave no answer, so that some may be missing. */
  async function loadTypes(names: readonly string[]): Promise<boolean> {
    await types.ensureRegistryLoaded()
    const loading = types.loadTypesFromCache(names).then(
      () => true,
      () => false,
    )
    const patience = names.every(isKnown) ? KNOWN_WAIT_MS : UNKNOWN_WAIT_MS
    return Promise.race([loading, new Promise<false>((resolve) => setTimeout(resolve, patience, false))])
  }

  let draws = 0
  /** Draws the blocks. Answers false if newer ones have come meanwhile: only the last ones count. */
  async function draw(handed?: unknown): Promise<boolean> {
    const own = ++draws
    const query = new URLSearchParams(location.search)
    const read = previewBlocks(handed, query).flatMap((row) => readBlock(row) ?? [])
    const fresh = (await loadTypes(read.map(({ type }) => type))) ? read : read.filter(({ type }) => isKnown(type))
    if (own !== draws) return false
    const guids = new Set(fresh.map(({ _meta }) => _meta.guid))
    blocks.remove([...blocks.records.keys()].filter((guid) => !guids.has(guid)))
    blocks.put(fresh)
    const zoomed = query.get('zoom_guid') ?? ''
    if (blocks.records.has(zoomed)) canvas.focusAction(zoomed)
    else canvas.view.goToCenter()
    return true
  }

  async function onPreviewBlocks(handed: unknown): Promise<void> {
    if (!(await draw(handed))) return
    await canvas.canvasSettled()
    hub.emit('blueprint:preview-blocks-complete', { rendered: blocks.records.size })
  }

  return async function openPreview(): Promise<void> {
    state.is_canvas = true
    state.blueprint = { _meta: { guid: 'CANVAS' }, name: 'CANVAS', is_public: true, tags: [] }
    lifetime.follow(hub, 'kelm-preview-blocks', onPreviewBlocks)
    await draw()
    state.isLoading = false
  }
}
