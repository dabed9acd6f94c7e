import type { Browser } from './browser'
import type { Frames } from './frames'

/** A running browser and what is known of its pages. */
export interface Engine {
  browser: Browser
  frames: Frames
}

const MOST_RESTARTS = 3
const WITHIN_MS = 60_000

/** Keeps one browser running: it starts on first use, and again when it dies under the studio's windows. */
export function createEngine({
  start,
  lost,
  gaveUp,
  log,
}: {
  start: () => Promise<Engine>
  /** Everything that stood in it wants to be opened again. */
  lost: () => void
  gaveUp: () => void
  log: (...parts: unknown[]) => void
}) {
  const deaths: number[] = []
  let running: Promise<Engine> | null = null
  let stopping = false

  const launch = async () => {
    const engine = await start()
    void engine.browser.closed.then(() => {
      if (stopping) return
      running = null
      const now = Date.now()
      deaths.push(now)
      if (deaths.filter((at) => now - at < WITHIN_MS).length > MOST_RESTARTS) {
        log('the browser keeps ending; giving up')
        return gaveUp()
      }
      log('the browser ended unexpectedly; starting it again')
      lost()
      current().catch((error: unknown) => {
        log('the browser does not start any more:', error)
        gaveUp()
      })
    })
    return engine
  }
  const current = () => (running ??= launch())

  return {
    running: current,
    async stop() {
      stopping = true
      const engine = await running?.catch(() => null)
      await engine?.browser.quit()
    },
  }
}
export type RunningEngine = ReturnType<typeof createEngine>
