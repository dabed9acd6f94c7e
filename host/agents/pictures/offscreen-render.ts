import type { Win } from '#runtime/types'
import type { BlueprintCache } from '../../clusters/cache/blueprint-cache'
import type { CanvasChannel } from './canvas-channel'
import { askUntil, takePicture } from './picture'
import type { Picture } from './picture'

const LOAD_TIMEOUT_MS = 20_000
/** The canvas is there once the page has signed in. */
const READY_TIMEOUT_MS = 15_000

export interface RenderRequest {
  cluster: string
  blueprint: string
  /** The blocks to frame; null: all. */
  target: unknown
  select: boolean
}

export type OffscreenRender = ReturnType<typeof createOffscreenRender>

/** Pictures of cached blueprints, from a hidden window of their own: no operator's window and no cluster is needed. */
export function createOffscreenRender({
  createHiddenWindow,
  cache,
  canvas,
}: {
  /** The window's page is still loading when this answers. */
  createHiddenWindow(route: string): Win
  cache: Pick<BlueprintCache, 'get'>
  canvas: CanvasChannel
}) {
  async function draw(win: Win, actions: readonly unknown[], { target, select }: RenderRequest): Promise<Picture> {
    await loaded(win)
    const { page } = win
    const { canvasReady } = await askUntil(
      () => canvas.state(page),
      (state) => state.canvasReady,
      READY_TIMEOUT_MS,
    )
    if (!canvasReady) throw new Error('the canvas never mounted offscreen — is there a saved session for this cluster?')
    const { rendered } = await canvas.blocks(page, actions)
    if (!rendered) {
      const cause = 'the cache entry may be stale or the action types unavailable'
      throw new Error(`the canvas rendered none of the cached actions — ${cause}`)
    }
    await canvas.fit(page, target)
    if (select && target) await canvas.select(page, target)
    return takePicture(page, 'the offscreen window')
  }

  return {
    async render(request: RenderRequest): Promise<Picture & { blueprint: string; title: string; actions: number }> {
      const { cluster, blueprint } = request
      const record = await cache.get(cluster, blueprint)
      if (!Array.isArray(record?.actions)) {
        const cure = 'open it once in the studio or let sync finish, then try again'
        throw new Error(`blueprint ${blueprint} is not in the desktop cache for ${cluster} — ${cure}`)
      }
      const { guid, title, actions } = record
      const win = createHiddenWindow(`/${cluster.toLowerCase()}/blueprints/view/canvas`)
      try {
        const picture = await draw(win, actions, request)
        return { ...picture, blueprint: guid, title: title || '', actions: actions.length }
      } finally {
        // Nobody would ever see that it was left open.
        win.destroy()
      }
    },
  }
}

function loaded({ page, on }: Win): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (failure?: string) => (): void => {
      clearTimeout(timer)
      offs.forEach((off) => off())
      if (failure) reject(new Error(failure))
      else resolve()
    }
    const timer = setTimeout(settle('the offscreen window did not finish loading in time'), LOAD_TIMEOUT_MS)
    const offs = [
      // The first picture waits for a browser to start, which on a busy machine takes longer than the page.
      on('opened', () => timer.refresh()),
      page.on('loaded', settle()),
      page.on('load-failed', ({ text }) => settle(`the offscreen window could not load: ${text}`)()),
      page.on('destroyed', settle('the offscreen window could not load: it was closed')),
    ]
  })
}
