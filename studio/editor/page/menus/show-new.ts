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

/** After this time the view has returned from the list in which the block was chosen. */
const SHOW_MS = 200

/** Moves the view to new blocks that lie under a bar or partly outside the window, and to those that came along. */
export function createShowNew({ canvas, lifetime }: ShowNewOptions) {
  const { camera, pointer, scene, stage } = canvas
  const unshown: string[] = []
  let stop = () => {}
  /** The view in which the last block was chosen, until that block stands on the canvas. */
  let chosenIn: View | undefined

  function show(then: View): void {
    // A popup in which the block is set up moves the view, and back when it closes.
    if (document.activeElement?.closest('[role="dialog"]')) return showLater(then)
    const guids = unshown.splice(0)
    // Whoever has moved the view since then looks at something else.
    if (pointer.isHeld || !goesTo(camera, then)) return
    const seen = new Set(scene.blocksIn(stage.seenBox()))
    for (const block of guids.flatMap((guid) => scene.blocks.get(guid) ?? []))
      if (seen.has(block) || [...block.lines].some(({ to }) => seen.has(to))) bringIntoView(canvas, block)
  }
  const showLater = (then: View): void => void (stop = lifetime.after(SHOW_MS, () => show(then)))

  return {
    chosen(stands: Promise<unknown>): void {
      // In the next turn the view is on its way back from the list, so its goal is known.
      void nextTick(() => (chosenIn = goalOf(camera)))
      void stands.then(() => (chosenIn = undefined))
    },
    made(guid: string): void {
      unshown.push(guid)
      stop()
      showLater(chosenIn ?? goalOf(camera))
    },
  }
}
