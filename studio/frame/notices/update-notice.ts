import type { UpdatePhase, UpdateStatus } from '#libs/records'
import { isObject } from '#libs/values'

const STATES: readonly unknown[] = ['idle', 'downloading', 'downloaded', 'error', 'unsupported', 'manual']
const PHASES: readonly unknown[] = ['check', 'download', 'install']
const VERSION_MAX = 40
const ERROR_MAX = 300

export type UpdateBarMode = 'none' | 'progress' | 'ready' | 'badge' | 'error'

/** One line of at most `max` characters; null when nothing is left. */
export function clipText(value: unknown, max: number): string | null {
  if (typeof value !== 'string') return null
  const text = value.replace(/\s+/g, ' ').trim()
  return text.length > max ? `${text.slice(0, max - 3)}...` : text || null
}

export function normalizeUpdateStatus(value: unknown): UpdateStatus | null {
  if (!isObject(value) || !STATES.includes(value.state)) return null
  const { percent, phase } = value
  return {
    state: value.state as UpdateStatus['state'],
    version: clipText(value.version, VERSION_MAX),
    error: clipText(value.error, ERROR_MAX),
    percent: Number.isFinite(percent) ? Math.min(100, Math.max(0, Math.round(percent as number))) : null,
    phase: PHASES.includes(phase) ? (phase as UpdatePhase) : null,
    network: value.network === true,
    dismissed: value.dismissed === true,
  }
}

/** `opened`: the operator opened the folded card again. */
export function updateBarMode(status: UpdateStatus | null, opened: boolean): UpdateBarMode {
  if (status?.state === 'downloading') return status.dismissed ? 'none' : 'progress'
  if (status?.state === 'downloaded') return status.dismissed && !opened ? 'badge' : 'ready'
  const isOurs = status?.state === 'error' && (status.phase === 'download' || status.phase === 'install')
  return isOurs && !status.network && !status.dismissed ? 'error' : 'none'
}

export function updateBarText(mode: UpdateBarMode, { version, phase }: UpdateStatus): string {
  const named = version ? `Version ${version}` : ''
  const isInstalling = phase === 'install'
  switch (mode) {
    case 'progress':
      return isInstalling ? 'Preparing update' : 'Downloading update'
    case 'ready':
      return `${named || 'The update'} is downloaded. Restart to apply, or it'll install next time you quit.`
    case 'badge':
      return `${named || 'An update'} is ready to install`
    case 'error': {
      const failed = isInstalling ? 'prepared to install' : 'downloaded'
      return `${named || 'The update'} could not be ${failed}. Kelm Studio tries again at the next check.`
    }
    default:
      return ''
  }
}
