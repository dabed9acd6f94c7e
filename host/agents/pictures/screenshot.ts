import { isGuid } from '#libs/blueprint-guid'
import type { CanvasState } from '#libs/records'
import type { Page, Win } from '#runtime/types'
import { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import type { CanvasChannel } from './canvas-channel'
import { askUntil, takePicture } from './picture'
import type { Picture } from './picture'

const NAVIGATE_TIMEOUT_MS = 20_000
/** How long to wait for the cluster's newest state. After that the picture shows this device's copy, and says so. */
const NEWEST_WITHIN_MS = 10_000

export interface CaptureRequest {
  cluster: string
  /** The blueprint to show first; null: whatever the window shows. */
  blueprint: string | null
  /** The blocks to frame; null: all. */
  target: unknown
  fit: boolean
  /** Highlights the target, also for the operator. */
  select: boolean
}

export type Screenshot = ReturnType<typeof createScreenshot>

/**
 * Pictures of what the operator sees, from their own window. It neither comes to the front nor loads its page anew. What
 * they talk about with the Assistant concerns no other agent, so its panel is cut off.
 */
export function createScreenshot({
  windows,
  navigate,
  canvas,
  log,
}: {
  windows: { windowFor(host: string): Win | null }
  /** Has the page go to the route as if the operator did: it sends what was edited, and may ask to stay. */
  navigate(page: Page, route: string): void
  canvas: Pick<CanvasChannel, 'fit' | 'select' | 'state'>
  log: Pick<Logger, 'info'>
}) {
  /** Each picture may lead its window elsewhere, so those of one window are taken one after another. */
  const inTurn = createTurns()

  async function take(page: Page, request: CaptureRequest): Promise<Picture & { blueprint: string | null }> {
    const { cluster, blueprint, target, fit, select } = request
    const stateOnce = (isThere: (state: CanvasState) => boolean, withinMs = NAVIGATE_TIMEOUT_MS) =>
      askUntil(() => canvas.state(page), isThere, withinMs)

    let state = await stateOnce((now) => now.canvasReady || now.blueprint === null)
    if (blueprint !== null && !alreadyShowing(state, cluster, blueprint)) {
      log.info('capturing', blueprint, 'on', cluster, '- navigating the window there first')
      navigate(page, `/${cluster.toLowerCase()}/blueprints/view/${blueprint}`)
      const hasArrived = (now: CanvasState) => now.canvasReady && alreadyShowing(now, cluster, blueprint)
      state = await stateOnce(hasArrived)
      if (!hasArrived(state)) throw new Error('the blueprint did not finish loading in time')
    }
    // The operator may have gone on to another cluster in this window.
    if (!state.canvasReady || state.isHidden || !alreadyShowing(state, cluster, state.blueprint))
      throw new Error('that window is not showing a blueprint canvas')
    // This device's copy lacks what an agent has just changed.
    if (state.isCopy) state = await stateOnce((now) => !now.isCopy, NEWEST_WITHIN_MS)
    if (fit) state = await canvas.fit(page, target)
    if (select && target) await canvas.select(page, target)
    const { besidePanel = 1 } = state
    if (besidePanel === 0) throw new Error("the Assistant's panel covers that window")
    const picture = await takePicture(page, 'the window', besidePanel)
    const after = await canvas.state(page)
    if (!alreadyShowing(after, cluster, state.blueprint)) throw new Error('the operator went to another page meanwhile')
    if ((after.besidePanel ?? 1) < besidePanel)
      throw new Error("the operator opened the Assistant's panel meanwhile — try again")
    return { ...picture, blueprint: state.blueprint }
  }

  return {
    async capture(request: CaptureRequest): ReturnType<typeof take> {
      const { cluster, blueprint } = request
      const win = windows.windowFor(cluster)
      if (!win || win.destroyed)
        throw new Error(`no KELM Studio window is open for ${cluster} — open the cluster first`)
      // The operator's window is led to no page that can't be a blueprint's.
      if (blueprint !== null && !isGuid(blueprint)) throw new Error('that is not a usable blueprint reference')
      return inTurn(() => take(win.page, request), win.page)
    },
  }
}

/** Whether the window already shows the blueprint. Then it stays where the operator left it. */
const alreadyShowing = (state: CanvasState, cluster: string, blueprint: string | null): boolean =>
  state.host === cluster.toLowerCase() && state.blueprint === blueprint
