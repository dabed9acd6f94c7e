import { nextTick } from 'vue'
import type { View } from '../../canvas/camera'
import type { Canvas } from '../../canvas/canvas'
import type { Lifetime } from '#core/events/lifetime'
import { bringIntoView, goalOf, goesTo } from '../../pickers/pan-into-view'

export interface ShowNewOptions {
  canvas: Pick<Canvas, 'camera' | 'stage'> & {
    pointer: Pick<Canvas['pointer'], 'isHeld'>
    scene: Pick<Canvas['scene'], 'blocks' | 'blocksIn'>
  }
  lifetime: Lifetime
}

/** By then the view has come back from the list in which the block was chosen. */
const SHOW_MS = 200

/** A new block may reach under a bar or below the window, and so may all that it brought along: the view goes there. */
export function createShowNew({ canvas, lifetime }: ShowNewOptions) {
  const { camera, pointer, scene, stage } = canvas
  const unshown: string[] = []
  let stop = () => {}
  /** The view in which the last block was chosen, until that stands. */
  let chosenIn: View | undefined

  function show(then: View): void {
    const guids = unshown.splice(0)
    // Whoever has moved the view since then looks at something else.
    if (pointer.isHeld || !goesTo(camera, then) || document.activeElement?.closest('[role="dialog"]')) return
    const seen = new Set(scene.blocksIn(stage.seenBox()))
    for (const block of guids.flatMap((guid) => scene.blocks.get(guid) ?? []))
      if (seen.has(block) || [...block.lines].some(({ to }) => seen.has(to))) bringIntoView(canvas, block)
  }

  return {
    chosen(stands: Promise<unknown>): void {
      // The view is on its way back from the list by then.
      void nextTick(() => (chosenIn = goalOf(camera)))
      void stands.then(() => (chosenIn = undefined))
    },
    made(guid: string): void {
      unshown.push(guid)
      stop()
      const then = chosenIn ?? goalOf(camera)
      stop = lifetime.after(SHOW_MS, () => show(then))
    },
  }
}
