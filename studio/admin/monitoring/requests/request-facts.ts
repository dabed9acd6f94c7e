import type { Row } from '#components/format/row'
import { getApiDuration } from '#components/format/times'
import { isObject, textOf } from '#libs/values'
import { indentJson, readHeaders, type Header } from './json-text'

const timeIn = (timeZone?: string) =>
  new Intl.DateTimeFormat('sv', { timeZone, dateStyle: 'short', timeStyle: 'medium' })
const [AMSTERDAM, HERE] = [timeIn('Europe/Amsterdam'), timeIn()]

/** A time in Amsterdam, as "2026-12-30 14:00:12". If the computer's own time, which lists show, differs, it says so. */
export function exactTime(seconds: number): string {
  const time = AMSTERDAM.format(seconds * 1000)
  return time === HERE.format(seconds * 1000) ? time : `${time} Amsterdam`
}

const METHODS: Record<string, string> = { post: 'ok', get: 'info', put: 'purple', patch: 'purple', delete: 'bad' }
export const methodBadge = (method: unknown): string => METHODS[textOf(method).toLowerCase()] ?? 'warn'

export function statusBadge(code: unknown): string {
  const status = Number(code)
  if (status >= 400) return 'bad'
  if (status >= 300) return 'purple'
  return status >= 200 ? 'ok' : 'warn'
}

/** A duration with the shortest number: 5ms, not 5.0ms. */
export const formatDuration = ({ duration, duration_us: us }: Row): string =>
  getApiDuration(duration, us).replace('.0ms', 'ms')

const KB = 1024
export function formatBytes(size: unknown): string {
  if (size === undefined || size === null || size === '') return ''
  const bytes = Number(size)
  const rounded = (value: number) => Math.round(value * 10) / 10
  if (bytes < KB) return `${bytes} B`
  return bytes < KB * KB ? `${rounded(bytes / KB)} KB` : `${rounded(bytes / KB / KB)} MB`
}

const FLAGS: readonly { flag: string; label: string; tone: string }[] = [
  { flag: 'is_bot', label: 'Bot', tone: 'purple' },
  { flag: 'is_ai', label: 'AI', tone: 'info' },
  { flag: 'is_desktop', label: 'Desktop', tone: 'ok' },
  { flag: 'is_mobile', label: 'Mobile', tone: 'ok' },
  { flag: 'is_tablet', label: 'Tablet', tone: 'ok' },
]

/** The kinds of client that a request was taken for. It may be several at once. */
export const deviceFlags = (row: Row): { label: string; tone: string }[] =>
  FLAGS.filter(({ flag }) => row[flag]).map(({ flag, label, tone }) => {
    return { label: flag === 'is_ai' && row.ai_type ? `${label} · ${textOf(row.ai_type)}` : label, tone }
  })

/** The client in a word. A browser that counts as a phone and as a desktop is called a phone. */
export function deviceLabel(row: Row): string {
  const flags = deviceFlags(row)
  return (flags.find(({ label }) => label !== 'Desktop') ?? flags[0])?.label ?? 'Server / Other'
}

/** The headers of a request; none if they can't be read. */
export function headersOf(text: unknown): Header[] {
  try {
    return readHeaders(text)
  } catch {
    return []
  }
}

/** The bodies of the request and its answer, indented for reading. Undefined if they are no JSON. */
export const requestPayload = ({ request_body: body }: Row): string | undefined =>
  body ? indentJson(textOf(body), 4) : undefined
export const responsePayload = ({ response_body: answer }: Row): string | undefined =>
  isObject(answer) ? indentJson(textOf(answer.body) || '{}', 4) : undefined
