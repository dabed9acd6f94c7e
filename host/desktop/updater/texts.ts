import type { UpdatePhase } from '#libs/records'
import { messageOf } from '#libs/values'
import type { BoxOptions } from '#runtime/types'

const ERROR_TEXT_MAX = 300
/** The words with which a server's answer starts inside an error's message. */
const BODY_MARKERS = ['rawdata:', 'response:', 'body:', '<!doctype', '<?xml']
const MARKUP = /<[a-z/!?]/i
const NETWORK_PATTERN = new RegExp(
  'net::ERR_|ETIMEDOUT|ESOCKETTIMEDOUT|ECONNRESET|ECONNREFUSED|ECONNABORTED|ENOTFOUND|ENETUNREACH|ENETDOWN' +
    '|EHOSTUNREACH|EAI_AGAIN|EPIPE|socket hang up',
  'i',
)

/** The result of a check that the operator started. */
export type UpdateOutcome =
  | { kind: 'latest' }
  | { kind: 'downloading'; version: string | null }
  | { kind: 'downloaded'; version: string | null }
  | { kind: 'failed'; phase: UpdatePhase; version: string | null; error: string }

/** The error in one line of words. A network's sign-in page, sent in place of the feed, must not reach a dialog. */
export function errorText(error: unknown): string {
  const line = messageOf(error ?? '').split(/\r?\n/, 1)[0]!
  const ends = [...BODY_MARKERS.map((marker) => line.toLowerCase().indexOf(marker)), line.search(MARKUP)]
  const words = line.slice(0, Math.min(line.length, ...ends.filter((end) => end >= 0)))
  const text = words.replace(/(?<![\s,:;(])[\s,:;(]+$/, '').trim()
  if (text === '') return 'Unknown error'
  return text.length > ERROR_TEXT_MAX ? `${text.slice(0, ERROR_TEXT_MAX - 3)}...` : text
}

export const isNetworkError = (error: unknown): boolean =>
  NETWORK_PATTERN.test(`${(error as { code?: unknown } | null)?.code ?? ''} ${messageOf(error)}`)

/** The message box that answers the operator. Only a ready update has a second button. */
export function describeOutcome(outcome: UpdateOutcome, running: string): BoxOptions {
  const box = (kind: BoxOptions['kind'], message: string, detail: string, buttons = ['OK']): BoxOptions => ({
    kind,
    title: 'Software Update',
    message,
    detail,
    buttons,
    cancelId: buttons.length - 1,
  })
  if (outcome.kind === 'latest') {
    return box('info', "You're up to date.", `Kelm Studio ${running} is the latest version.`)
  }
  const { version } = outcome
  if (outcome.kind === 'downloading') {
    return box(
      'info',
      `Kelm Studio ${version ?? 'update'} is available.`,
      `It is downloading now. You are on ${running}. Once it is ready you can restart to update, or it installs the ` +
        'next time you quit.',
    )
  }
  if (outcome.kind === 'downloaded') {
    return box(
      'info',
      `Kelm Studio ${version ?? 'update'} is ready to install.`,
      'Restart now to update, or it installs the next time you quit.',
      ['Restart Now', 'Later'],
    )
  }
  const what = version ? `version ${version}` : 'the update'
  const byHand = `You are still on ${running}. If this keeps happening, install the new version by hand.`
  const [message, advice] = {
    check: ['could not check for updates', 'Check your connection and try again.'],
    download: [`could not download ${what}`, byHand],
    install: [`could not prepare ${what} to install`, byHand],
  }[outcome.phase]
  return box('warning', `Kelm Studio ${message}.`, `${outcome.error || 'Unknown error'}\n\n${advice}`)
}
