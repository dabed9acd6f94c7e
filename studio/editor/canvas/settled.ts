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

/** A minimised window draws no frames, so it is waited for no longer than this. */
const NO_FRAMES_MS = 150
const PATIENCE_MS = 3000

/** Waits for two frames. Answers false if none come. */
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

/** Waits until the canvas shows all that it should, for whoever takes a picture of it. */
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
