import { TooLongError } from '#libs/read-text'
import { isSafeHost } from '#libs/safe-host'
import { Auth } from '#core/session/auth'
import { isNoAnswer } from '#core/cluster/cluster-rest'

/** Endings of typed hosts that stand for another cluster's; the maker's build fills it. */
const HOST_ENDINGS: readonly { from: string; to: string; except?: string }[] = []

export function normalizeSignInHost(text: string): string {
  const host = text.trim()
  const ending = HOST_ENDINGS.find(({ from, except }) => host.endsWith(from) && host !== except)
  return ending ? host.slice(0, -ending.from.length) + ending.to : host
}

const NO_CONNECTION = ['failed to fetch', 'networkerror', 'network error', 'load failed', 'network connection']
const UNREACHABLE = [...NO_CONNECTION, 'err_network', 'timed out']

const trimmedMessage = (error: unknown): string => (error instanceof Error ? error.message : String(error ?? '')).trim()

function says(error: unknown, words: readonly string[]): boolean {
  const message = trimmedMessage(error).toLowerCase()
  return words.some((word) => message.includes(word))
}

export const isUnreachableError = (error: unknown): boolean => isNoAnswer(error) || says(error, UNREACHABLE)

export function signInErrorText(error: unknown): string {
  const message = trimmedMessage(error)
  if (isUnreachableError(error)) return 'Could not reach this cluster. Check the node and network, then try again.'
  if (Auth.isDeadTokenError(error)) return 'This session has expired. Sign in again to continue.'
  if (error instanceof TooLongError || says(error, ['json', 'unexpected token', 'unexpected end']))
    return 'This cluster answered in a way Kelm Studio could not read.'
  if (/^[A-Z][A-Z0-9_]+$/.test(message)) {
    const words = message.toLowerCase().replaceAll('_', ' ')
    return `${words[0]!.toUpperCase()}${words.slice(1)}.`
  }
  return message || 'Could not sign in. Try again.'
}

export function tokenReturnErrorText(error: unknown): string {
  if (Auth.isDeadTokenError(error))
    return 'This sign-in link has expired or is no longer valid. Sign in again to continue.'
  if (says(error, NO_CONNECTION))
    return 'Could not reach the cluster to finish signing in. Check your connection and try again.'
  return 'Signing in did not work. Try again.'
}

/** The cluster that the window's address names, as it is written there, or "". */
export function routeHostFromPath(path = location.pathname): string {
  try {
    const host = decodeURIComponent(path.split('/').find(Boolean) ?? '')
    return isSafeHost(host) ? host : ''
  } catch {
    return ''
  }
}
