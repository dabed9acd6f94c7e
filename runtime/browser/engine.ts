import type { Browser } from './browser'
import type { Frames } from './frames'

/** A running browser and what is known of its pages. */
export interface Engine {
  browser: Browser
  frames: Frames
}

const MOST_RESTARTS = 3
const WITHIN_MS = 60_000
const UNUSED_MS = 5 * 60_000

/** Keeps one browser running: it starts on first use, and again when it dies under the studio's windows. */
export function createEngine({
  start,
  lost,
  gaveUp,
  log,
}: {
  start: () => Promise<Engine>
  /** The browser died: opens what stood in it again. Answers whether anybody needs it. */
  lost: () => boolean
  gaveUp: () => void
  log: (...parts: unknown[]) => void
}) {
  const deaths: number[] = []
  let running: Promise<Engine> | null = null
  let resting: Promise<void> = Promise.resolve()
  let unused: NodeJS.Timeout | undefined
  let stopping = false

  const launch = async () => {
    // Two browsers can't share a profile.
    await resting
    const engine = await start()
    const own = running
    void engine.browser.closed.then(() => {
      if (stopping || running !== own) return
      running = null
      const now = performance.now()
      deaths.push(now)
      if (deaths.filter((at) => now - at < WITHIN_MS).length > MOST_RESTARTS) {
        log('the browser keeps ending; giving up')
        return gaveUp()
      }
      if (!lost()) return
      log('the browser ended unexpectedly; starting it again')
      current().catch((error: unknown) => {
        log('the browser does not start any more:', error)
        gaveUp()
      })
    })
    return engine
  }
  const current = () => {
    clearTimeout(unused)
    return (running ??= launch())
  }
  const end = async (ending: typeof running) => {
    const engine = await ending?.catch(() => null)
    await engine?.browser.quit()
  }

  return {
    running: current,
    /** For when nothing stands in the browser any more: it ends after a while, until somebody needs it again. */
    rest() {
      clearTimeout(unused)
      // A browser that didn't start is tried again by whoever comes next.
      running?.catch(() => (running = null))
      unused = setTimeout(() => {
        resting = end(running)
        running = null
      }, UNUSED_MS)
    },
    async stop() {
      stopping = true
      clearTimeout(unused)
      await Promise.all([resting, end(running)])
    },
  }
}
export type RunningEngine = ReturnType<typeof createEngine>
