import type { Camera } from '../../canvas/camera'

const STEPS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  ArrowLeft: [-50, 0],
  ArrowUp: [0, -50],
  ArrowRight: [50, 0],
  ArrowDown: [0, 50],
}

/** Two held keys pan at an angle. */
export function createArrowKeys({ panViewX }: Pick<Camera, 'panViewX'>) {
  const held = new Set<string>()
  return {
    /** With Alt they lead back and forth between pages: no other key leads out of a canvas full of blocks. */
    isArrow: ({ key, altKey }: KeyboardEvent): boolean => !altKey && Object.hasOwn(STEPS, key),
    press({ key }: KeyboardEvent): void {
      held.add(key)
      for (const arrow of held) panViewX(...STEPS[arrow]!)
    },
    release: ({ key }: KeyboardEvent): void => void held.delete(key),
    /** Another window hears of the release. */
    releaseAll: (): void => held.clear(),
  }
}
