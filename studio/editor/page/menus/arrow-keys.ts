import type { Camera } from '../../canvas/camera'

const STEPS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  ArrowLeft: [-50, 0],
  ArrowUp: [0, -50],
  ArrowRight: [50, 0],
  ArrowDown: [0, 50],
}

/** Pans with the arrow keys. Two held keys pan diagonally. */
export function createArrowKeys({ panViewX }: Pick<Camera, 'panViewX'>) {
  const held = new Set<string>()
  return {
    /** With Alt the arrow keys are the browser's: no other keys lead away from a canvas full of blocks. */
    isArrow: ({ key, altKey }: KeyboardEvent): boolean => !altKey && Object.hasOwn(STEPS, key),
    press({ key }: KeyboardEvent): void {
      held.add(key)
      for (const arrow of held) panViewX(...STEPS[arrow]!)
    },
    release: ({ key }: KeyboardEvent): void => void held.delete(key),
    /** For a window that loses the keyboard: it won't hear of the release. */
    releaseAll: (): void => held.clear(),
  }
}
