import type { UpdatePhase, UpdateStatus } from '#libs/records'
import type { Logger } from '../../lib/types'
import { errorText, isNetworkError } from './texts'
import type { UpdateOutcome } from './texts'

/** The maker's build server: a setting of the build. */
export const FEED_URL = 'https://builds.kelm.example/studio/'
const INITIAL_DELAY_MS = 5000
const CHECK_INTERVAL_MS = 3_600_000
/** The systems that can check an update's signature. Elsewhere only the feed itself would vouch for a package. */
const AUTO_UPDATE_PLATFORMS = ['darwin', 'win32']

export interface UpdateEvents {
  'update-available': { version: string | null }
  'download-progress': { percent: number }
  'update-not-available': void
  'update-downloaded': { version: string | null }
  error: unknown
}

/** What fetches and installs updates: the client of the feed, or the scripted one of a preview. */
export interface AutoUpdater {
  /** Download what a check finds. */
  downloads: boolean
  /** Install what is ready when the application quits. */
  installsOnQuit: boolean
  setFeed(feed: { provider: 'generic'; url: string }): void
  /** One handler for each event. */
  on<K extends keyof UpdateEvents>(event: K, handler: (payload: UpdateEvents[K]) => void): void
  check(): Promise<void>
  quitAndInstall(): void
}

/** The updater of macOS: takes a download over, checks its signature and says when it holds it. */
export interface NativeUpdater {
  on(event: 'update-downloaded', handler: () => void): void
}

export interface Updater {
  start(): boolean
  stop(): void
  status(): UpdateStatus
  dismiss(): boolean
  /** Checks for the operator, and tells them the result. */
  checkNow(): boolean
  installNow(): boolean
}

const BLANK = { version: null, error: null, percent: null, phase: null, network: false, dismissed: false }

/** The key under which it is remembered that the operator set a status aside. */
const keyOf = ({ state, version, phase }: UpdateStatus): string | null => {
  if (state === 'downloaded') return `ready ${version}`
  return state === 'error' ? `error ${version} ${phase}` : null
}

export function createUpdater(options: {
  autoUpdater: AutoUpdater
  nativeUpdater?: NativeUpdater | null
  isPackaged: boolean
  platform?: NodeJS.Platform
  broadcast(status: UpdateStatus): void
  notify?(outcome: UpdateOutcome): void
  log: Logger
  feedUrl?: string
  initialDelayMs?: number
  checkIntervalMs?: number
}): Updater {
  const { autoUpdater, isPackaged, platform = process.platform, broadcast, notify = () => {}, log } = options
  const { feedUrl = FEED_URL, initialDelayMs = INITIAL_DELAY_MS, checkIntervalMs = CHECK_INTERVAL_MS } = options
  const native = platform === 'darwin' ? (options.nativeUpdater ?? null) : null
  const updates = AUTO_UPDATE_PLATFORMS.includes(platform)

  let status: UpdateStatus = { ...BLANK, state: isPackaged ? (updates ? 'idle' : 'manual') : 'unsupported' }
  let started = false
  let timers: NodeJS.Timeout[] = []
  const setAside = new Set<string | null>()
  /** The phase of the check that the operator waits for; null: they wait for none. */
  let asked: UpdatePhase | null = null
  /** `staged` was handed to the system's updater; `accepted` is ready there, and installs whatever fails later. */
  let staged: string | null = null
  let accepted: string | null = null
  /** The ready version is being fetched once more: a failure meanwhile can mean that its file is lost. */
  let fetchingAgain = false

  const isSetAside = (next: UpdateStatus): boolean =>
    next.state === 'downloading'
      ? ['download', 'install'].some((phase) => setAside.has(`error ${next.version} ${phase}`))
      : setAside.has(keyOf(next))

  const report = (fields: Partial<UpdateStatus> & Pick<UpdateStatus, 'state'>): void => {
    const next: UpdateStatus = { ...BLANK, ...fields }
    next.dismissed = isSetAside(next)
    if ((Object.keys(next) as (keyof UpdateStatus)[]).every((field) => next[field] === status[field])) return
    status = next
    broadcast({ ...status })
  }

  const answer = (outcome: UpdateOutcome): void => {
    if (asked === null) return
    asked = null
    notify(outcome)
  }

  const failed = (error: unknown): void => {
    const text = errorText(error)
    log.warn('update', asked ?? (staged === null ? 'check' : 'install'), 'failed:', text)
    staged = null
    if (asked) answer({ kind: 'failed', phase: asked, version: status.version, error: text })
  }

  const check = (): void => void autoUpdater.check().catch(failed)

  const holds = (version: string | null): boolean =>
    status.state === 'downloaded' && (!version || version === status.version)

  const ready = (version: string | null): void => {
    report({ state: 'downloaded', version })
    answer({ kind: 'downloaded', version })
  }

  const listen = (): void => {
    autoUpdater.on('update-available', ({ version }) => {
      fetchingAgain = holds(version)
      if (fetchingAgain) return answer({ kind: 'downloaded', version: status.version })
      // A check during a download announces the same version again: its percentage stays.
      const goesOn = status.phase === 'download' && status.state === 'downloading' && status.version === version
      report({ state: 'downloading', version, percent: goesOn ? status.percent : 0, phase: 'download' })
      if (asked !== 'check') return
      asked = 'download'
      notify({ kind: 'downloading', version })
    })

    autoUpdater.on('download-progress', ({ percent }) => {
      if (status.state !== 'downloading' || status.phase !== 'download' || !Number.isFinite(percent)) return
      const whole = Math.min(100, Math.max(0, Math.trunc(percent)))
      if (whole > (status.percent ?? 0)) report({ ...status, percent: whole })
    })

    autoUpdater.on('update-not-available', () => {
      report({ state: 'idle' })
      answer({ kind: 'latest' })
    })

    autoUpdater.on('update-downloaded', ({ version }) => {
      if (holds(version)) {
        fetchingAgain = false
        return
      }
      if (!native) return ready(version)
      report({ state: 'downloading', version, percent: 100, phase: 'install' })
      staged = version
      if (accepted !== version) accepted = null
      if (asked) asked = 'install'
    })

    native?.on('update-downloaded', () => {
      if (staged === null) return
      accepted = staged
      staged = null
      ready(accepted)
    })

    autoUpdater.on('error', (error) => {
      const { state, version } = status
      let phase: UpdatePhase = staged === null ? (state === 'downloading' ? 'download' : 'check') : 'install'
      if (state === 'downloaded') {
        const costsIt = fetchingAgain && !(native && accepted === version)
        fetchingAgain = false
        if (!costsIt) return failed(error)
        phase = 'download'
      }
      if (native && accepted !== null && accepted !== version) {
        failed(error)
        return report({ state: 'downloaded', version: accepted })
      }
      report({ state: 'error', version, error: errorText(error), phase, network: isNetworkError(error) })
      failed(error)
    })
  }

  return {
    start() {
      if (started || status.state === 'unsupported' || status.state === 'manual') return false
      started = true
      autoUpdater.downloads = true
      autoUpdater.installsOnQuit = true
      autoUpdater.setFeed({ provider: 'generic', url: feedUrl })
      listen()
      timers = [setTimeout(check, initialDelayMs), setInterval(check, checkIntervalMs)]
      return true
    },
    stop() {
      timers.forEach(clearTimeout)
      timers = []
    },
    status: () => ({ ...status }),
    dismiss() {
      const key = keyOf(status)
      if (key === null || status.dismissed) return false
      setAside.add(key)
      report(status)
      return true
    },
    checkNow() {
      if (!started) return false
      asked ??= 'check'
      check()
      return true
    },
    installNow() {
      if (status.state !== 'downloaded') return false
      autoUpdater.quitAndInstall()
      return true
    },
  }
}
