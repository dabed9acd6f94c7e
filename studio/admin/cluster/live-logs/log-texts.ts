import { textOf } from '#libs/values'
import dayjs from 'dayjs'
import type { DebugScope, LogStreamStatus } from './log-stream-api'

/** A span of whole seconds in its two largest units, as "1h30m". */
export function formatSeconds(seconds: number): string {
  if (seconds < 60) return `${seconds}s`
  const minutes = Math.floor(seconds / 60)
  const [large, small, names] =
    minutes < 60 ? [minutes, seconds % 60, 'ms'] : [Math.floor(minutes / 60), minutes % 60, 'hm']
  return `${large}${names[0]}${small ? `${small}${names[1]}` : ''}`
}

/** The time for which a scope stays on, and whether that needs attention. */
export function timeLeft({ expires_at, ttl_left }: DebugScope, now: number): { text: string; tone: string } {
  const seconds = (Date.parse(textOf(expires_at)) - now) / 1000
  if (Number.isNaN(seconds)) return { text: textOf(ttl_left) || '—', tone: '' }
  const whole = Math.round(seconds)
  const tone = seconds <= 0 ? 'bad' : seconds < 60 ? 'warn' : ''
  return { text: whole <= 0 ? 'expired' : formatSeconds(whole), tone }
}

/** A time to the millisecond, in this machine's time zone. A text that is no time stays as it was sent. */
export function formatTime(time: unknown): string {
  const read = dayjs(textOf(time) || Number.NaN)
  return read.isValid() ? read.format('HH:mm:ss.SSS') : textOf(time)
}

/** The colour of a host, which is the same everywhere. */
export function nodeColor(host: string): string {
  let hue = 0
  for (let at = 0; at < host.length; at++) hue = (hue * 31 + host.charCodeAt(at)) % 360
  return `hsl(${hue}, 70%, 72%)`
}

type Status = LogStreamStatus['status']

export const STATUS_TEXTS: Readonly<Record<Status, string>> = {
  connecting: 'connecting…',
  reconnecting: 'reconnecting…',
  connected: 'connected',
  disconnected: 'disconnected',
  too_many: 'too many viewers — close another session',
  forbidden: 'access denied',
  cluster_unavailable: 'single-node mode — tail self only',
  unsupported: 'streaming unsupported',
}

export const STATUS_TONES: Partial<Record<Status, string>> = {
  connected: 'ok',
  connecting: 'warn',
  reconnecting: 'warn',
  disconnected: 'bad',
  too_many: 'bad',
  forbidden: 'bad',
}
