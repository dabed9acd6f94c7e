import type { Canvas } from '../../canvas/canvas'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import type { Point } from '../../model/wire-path'
import type { Positions } from './align'

export interface SpacingOptions extends Pick<Foundation, 'selection' | 'canEdit'> {
  canvas: {
    scene: Pick<Canvas['scene'], 'blocks' | 'move'>
    pointer: Pick<Canvas['pointer'], 'last' | 'isHeld' | 'onMove'>
    gestures: Canvas['gestures']
  }
  place(positions: Positions): void
}

/** The distance between two points along one axis: the one on which the pointer went further. */
function locked(from: Point, to: Point): readonly [dx: number, dy: number] {
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  if (Math.abs(dx) === Math.abs(dy)) return [0, 0]
  return Math.abs(dx) > Math.abs(dy) ? [dx, 0] : [0, dy]
}

/** Moves the selected blocks with the pointer while Shift is held, along one axis. */
export function createSpacing({ selection, canEdit, canvas, place }: SpacingOptions) {
  const { scene, pointer, gestures } = canvas
  let lifetime = createLifetime()
  let moved: readonly string[] | null = null
  let hasMoved = false

  function stop(): void {
    if (!moved) return
    const blocks = moved.flatMap((guid) => scene.blocks.get(guid) ?? [])
    moved = null
    lifetime.dispose()
    // Without a move the places stay: Shift may only have been on the way to another key.
    if (hasMoved) place(new Map(blocks.map(({ guid, x, y }) => [guid, [y, x]])))
  }

  // Presses are ignored meanwhile: they would pan or drag below the moving blocks.
  gestures.unshift(() => (moved ? { move() {}, release() {} } : null))

  return {
    start(): void {
      const from = pointer.last?.point
      if (moved || !from || pointer.isHeld || !canEdit()) return
      lifetime = createLifetime()
      const guids = (moved = [...selection.activeActions])
      hasMoved = false
      lifetime.own(
        pointer.onMove(({ event, point }) => {
          // The key may have been released in another window.
          if (!event.shiftKey) return stop()
          hasMoved = true
          scene.move(guids, ...locked(from, point))
        }),
      )
      lifetime.listen<KeyboardEvent>(window, 'keyup', ({ key }) => void (key === 'Shift' && stop()), { capture: true })
      lifetime.listen(window, 'blur', stop)
    },
    dispose: stop,
  }
}
