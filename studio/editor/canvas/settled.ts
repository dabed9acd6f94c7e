import { nextTick } from 'vue'
import type { Camera } from './camera'
import type { Elements } from './elements'
import type { Scene } from './scene'
import { NEAR, type Stage } from './stage'

interface SettledOptions {
  camera: Pick<Camera, 'view'>
  scene: Pick<Scene, 'blocksIn'>
  elements: Pick<Elements, 'has'>
  stage: Pick<Stage, 'seenBox' | 'draw'>
}

/** A window that is minimised has no frames to wait for. */
const NO_FRAMES_MS = 150
const PATIENCE_MS = 3000

/** Ends after two frames, or answers false when there are none. */
const painted = () =>
  new Promise<boolean>((resolve) => {
    const timer = setTimeout(resolve, NO_FRAMES_MS, false)
    requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        clearTimeout(timer)
        resolve(true)
      }),
    )
  })

/** For whoever takes a picture of the canvas: ends once it shows all that it should. */
export const createSettled = ({ camera, scene, elements, stage }: SettledOptions) => {
  const isComplete = () =>
    camera.view.zoom < NEAR || scene.blocksIn(stage.seenBox()).every(({ guid }) => elements.has(guid))

  return async function canvasSettled(): Promise<void> {
    const until = performance.now() + PATIENCE_MS
    do {
      await nextTick()
      if (!(await painted())) stage.draw()
    } while (!isComplete() && performance.now() < until)
    await nextTick()
  }
}
