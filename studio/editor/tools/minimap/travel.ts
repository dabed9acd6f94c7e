import type { Camera } from '../../canvas/camera'

const EASE_MS = 220

/** Moves the view by a distance in canvas pixels, at once or gently. A new move ends the one before. */
export function createTravel({ panViewX }: Pick<Camera, 'panViewX'>) {
  let frame = 0
  const stop = () => cancelAnimationFrame(frame)

  return {
    stop,
    go(dx: number, dy: number, smooth: boolean): void {
      stop()
      if (!smooth) return panViewX(dx, dy)
      let start = 0
      let done = 0
      const step = (now: number) => {
        start ||= now
        const share = 1 - (1 - Math.min(1, (now - start) / EASE_MS)) ** 3
        panViewX(dx * (share - done), dy * (share - done))
        done = share
        if (share < 1) frame = requestAnimationFrame(step)
      }
      frame = requestAnimationFrame(step)
    },
  }
}
