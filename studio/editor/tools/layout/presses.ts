import type { Canvas } from '../../canvas/canvas'
import type { Lifetime } from '#core/events/lifetime'

export interface PressesOptions {
  canvas: Pick<Canvas, 'gestures'> & {
    camera: Pick<Canvas['camera'], 'toCanvas'>
    scene: Pick<Canvas['scene'], 'blockAt'>
  }
  lifetime: Lifetime
  cancelLayoutPreview(): void
  isBusy(): boolean
}

/** Ends a preview when the operator presses a block, who then wants the canvas as it is. Looking around is fine. */
export function followPresses({ canvas, lifetime, cancelLayoutPreview, isBusy }: PressesOptions): void {
  function isOnBlock({ target, clientX, clientY }: PointerEvent): boolean {
    const main = target instanceof Element ? target.closest('.main-print') : null
    if (!main) return false
    if ((target as Element).closest('[bp-action-guid]')) return true
    const { left, top } = main.getBoundingClientRect()
    // Far out blocks are painted and have no elements, so the scene is asked.
    return canvas.scene.blockAt(canvas.camera.toCanvas({ x: clientX - left, y: clientY - top })) !== null
  }

  lifetime.listen<PointerEvent>(
    window,
    'pointerdown',
    (event) => void ((event.button === 2 || isOnBlock(event)) && cancelLayoutPreview()),
    { capture: true },
  )
  // Blocks can't be dragged while the cluster lays them out: they would be put back.
  canvas.gestures.unshift(({ head }) => (head && isBusy() ? { move() {}, release() {} } : null))
}
