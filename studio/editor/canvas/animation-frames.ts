/**
 * Decides when the canvas is painted: at most once a frame, after all that moves in it. A block that moved later would
 * leave its wires behind for a frame.
 */
export function createAnimationFrames(paint: () => void) {
  const moves = new Set<() => void>()
  let isDue = false
  let frame = 0

  const ask = () => void (frame ||= requestAnimationFrame(run))

  function run(): void {
    frame = 0
    const moving = [...moves]
    moves.clear()
    try {
      for (const move of moving) move()
    } finally {
      if (isDue) paintNow()
    }
  }

  function paintNow(): void {
    isDue = false
    paint()
  }

  return {
    /** Whether a painting is still to come. */
    get isDue(): boolean {
      return isDue
    },
    /** Calls a function in the next frame, before that is painted. */
    moveSoon(move: () => void): void {
      moves.add(move)
      ask()
    },
    paintSoon(): void {
      isDue = true
      ask()
    },
    paintNow,
    stop(): void {
      cancelAnimationFrame(frame)
      frame = 0
      isDue = false
      moves.clear()
    },
  }
}
