import type { Logger } from '../../lib/types'
import { FEED_URL } from './updater'
import type { AutoUpdater, UpdateEvents } from './updater'

const PREVIEW_SCENARIOS = ['download', 'ready', 'error', 'offline'] as const
const PREVIEW_VERSION = '9.9.9'
export const PREVIEW_INITIAL_DELAY_MS = 3000

export type PreviewScenario = (typeof PREVIEW_SCENARIOS)[number]

/** The scenario that a development build was asked to play. */
export function previewScenario(value: unknown, packaged: boolean): PreviewScenario | null {
  if (packaged !== false || typeof value !== 'string') return null
  const wanted = value.trim().toLowerCase()
  return PREVIEW_SCENARIOS.find((scenario) => scenario === wanted) ?? null
}

/** Plays an update without a feed, so that progress, a ready update and failures can be watched while developing. */
export function createPreviewAutoUpdater(
  scenario: PreviewScenario,
  options: {
    log: Logger
    version?: string
    stepMs?: number
    step?: number
    failsAt?: number
  },
): AutoUpdater {
  const { log, version = PREVIEW_VERSION, stepMs = 400, step = 1.03, failsAt = 62 } = options
  const handlers: { [K in keyof UpdateEvents]?: (payload: UpdateEvents[K]) => void } = {}
  let downloaded = false
  let running = false

  const ready = (): void => {
    downloaded = true
    handlers['update-downloaded']?.({ version })
  }

  const download = (percent: number): void => {
    running = false
    if (scenario === 'error' && percent >= failsAt) {
      const archive = `${FEED_URL}Kelm-Studio-${version}-arm64-mac.zip`
      handlers.error?.(new Error(`Cannot download "${archive}", status 500: Internal Server Error`))
    } else if (percent >= 100) {
      handlers['download-progress']?.({ percent: 100 })
      ready()
    } else {
      running = true
      handlers['download-progress']?.({ percent })
      setTimeout(download, stepMs, percent + step)
    }
  }

  return {
    downloads: false,
    installsOnQuit: false,
    setFeed: () => {},
    on: (event, handler) => void Object.assign(handlers, { [event]: handler }),
    async check() {
      if (scenario === 'offline') {
        const error = new Error('net::ERR_INTERNET_DISCONNECTED')
        handlers.error?.(error)
        throw error
      }
      handlers['update-available']?.({ version })
      if (downloaded || scenario === 'ready') ready()
      else if (!running) download(0)
    },
    quitAndInstall() {
      log.info(`update preview: Restart now would install ${version} here; a preview only logs it.`)
    },
  }
}
