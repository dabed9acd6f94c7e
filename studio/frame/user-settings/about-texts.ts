import type { AboutFacts, UpdateStatus } from '#libs/records'

const BUILT_ON = new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'long', year: 'numeric', timeZone: 'UTC' })
const PLATFORMS: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' }
/** The software that the host process runs on. */
const RUNTIME = 'Node.js'

export function versionLine(version: string, builtAt: string): string {
  const built = new Date(builtAt)
  const when = Number.isNaN(built.getTime()) ? '' : `, built ${BUILT_ON.format(built)}`
  return `Version ${version || 'unknown'}${when}`
}

export const platformName = (platform: string): string => PLATFORMS[platform] ?? platform

export function runtimeLine(facts: AboutFacts | null): string {
  if (!facts) return ''
  const system = [platformName(facts.platform), facts.osVersion, facts.arch].filter(Boolean).join(' ')
  return [system, facts.runtime && `${RUNTIME} ${facts.runtime}`].filter(Boolean).join(', ')
}

export const canCheckForUpdates = (status: UpdateStatus | null): boolean =>
  status?.state === 'idle' || status?.state === 'error'

export interface UpdateLine {
  tone: 'busy' | 'ready' | 'error' | 'muted'
  text: string
  /** The update is ready: offer the restart. */
  restart?: true
}

export function updateStatusLine(status: UpdateStatus | null): UpdateLine {
  const version = status?.version ? `version ${status.version}` : ''
  switch (status?.state) {
    case 'downloading': {
      if (status.phase === 'install') {
        return { tone: 'busy', text: `Preparing ${version || 'the update'} to install.` }
      }
      const percent = Number.isFinite(status.percent) ? `, ${status.percent}%` : ''
      return { tone: 'busy', text: `Downloading ${version || 'an update'}${percent}.` }
    }
    case 'downloaded': {
      const what = status.version ? `Version ${status.version}` : 'An update'
      const text = `${what} is ready. Restart to install it, or it installs when you quit.`
      return { tone: 'ready', text, restart: true }
    }
    case 'error':
      return { tone: 'error', text: `The last check failed${status.error ? `: ${status.error}` : '.'}` }
    case 'unsupported':
      return { tone: 'muted', text: 'A development build does not update itself.' }
    case 'manual':
      return { tone: 'muted', text: 'This platform does not update itself. Install new versions by hand.' }
    default:
      return { tone: 'muted', text: 'Kelm Studio checks for updates every hour and installs them when you quit.' }
  }
}
