type Motion = 'still' | 'zooming' | 'panning' | 'dragging'

/** The view counts as still after this time, which is longer than the pause between two turns of a wheel. */
export const STILL_AFTER_MS = 150

/** What the canvas does just now. While it moves, the page leaves out details that nobody sees then. */
export function createMotion(ended: () => void) {
  let motion: Motion = 'still'
  let timer: ReturnType<typeof setTimeout> | undefined

  function become(next: Motion): void {
    if (next === motion) return
    motion = next
    document.body.classList.toggle('is-canvas-moving', next !== 'still')
  }

  function end(): void {
    clearTimeout(timer)
    become('still')
  }

  return {
    get now(): Motion {
      return motion
    },
    note(next: Exclude<Motion, 'still'>): void {
      become(next)
      clearTimeout(timer)
      timer = setTimeout(() => {
        end()
        ended()
      }, STILL_AFTER_MS)
    },
    end,
  }
}
