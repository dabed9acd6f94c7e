import { Format } from '#core/text/format'
import { numberOf, valueAt, type Row } from './row'

const [MINUTE, HOUR, DAY] = [60, 3_600, 86_400]

/** A time span in its largest unit, as "5m". */
function shortSpan(seconds: number): string {
  if (seconds < MINUTE) return `${seconds}s`
  if (seconds < HOUR) return `${Math.floor(seconds / MINUTE)}m`
  return seconds < DAY ? `${Math.floor(seconds / HOUR)}h` : `${Math.floor(seconds / DAY)}d`
}

/** How long ago that was, as "5m ago". Both times in unix seconds, here and below. */
export const shortAgo = (at: number, now = Date.now() / 1000): string =>
  `${shortSpan(Math.max(0, Math.floor(now - at)))} ago`

/** How long something has been running, from an hour on in two units: "4m", "1h", "12d 3h". */
export function uptimeOf(since: unknown, now = Date.now() / 1000): string {
  const start = numberOf(since)
  if (!start) return '-'
  const seconds = Math.floor(now) - start
  const [unit, smaller] = seconds < DAY ? [HOUR, MINUTE] : [DAY, HOUR]
  const rest = seconds % unit
  return seconds < HOUR || rest < smaller ? shortSpan(seconds) : `${shortSpan(seconds)} ${shortSpan(rest)}`
}

export function getApiDuration(milliseconds: unknown, microseconds: unknown): string {
  const ms = numberOf(milliseconds)
  if (ms > 0) return ms > 1000 ? `${ms / 1000}s` : `${ms}ms`
  const us = numberOf(microseconds)
  if (us <= 0) return ''
  return us >= 1000 ? `${(us / 1000).toFixed(1)}ms` : `${us}µs`
}

export function getRunningTime(milliseconds: unknown): string {
  const ms = numberOf(milliseconds)
  if (ms <= 0) return '-'
  if (ms < 1000) return `${ms}ms`
  if (ms < 60_000) return `~${Math.round(ms / 1000)}s`
  return ms < 3_600_000 ? `~${Math.round(ms / 60_000)}m` : `~${Math.round(ms / 3_600_000)}h`
}

/** When a revision was made: `executed` is in milliseconds, the record's own times are in seconds. */
export function getRevisionsExecutionDate(row: Row): string {
  const seconds = numberOf(row.executed) / 1000 || numberOf(valueAt(row, '_meta.created'))
  return seconds ? Format.dateTime(seconds) : '-'
}

/** The time of a user's activity, as "2024-03-05 10:00 - 11:45". It begins at a full quarter of an hour. */
export function convertUserActivityDate(row: Row): string {
  const [first, last] = activityOf(row)
  if (!first || !last) return ''
  const shift = (Number(Format.dateCustom(first, 'm')) % 15) * 60
  const [start, end] = [first - shift, last - shift]
  const day = (seconds: number) => Format.dateCustom(seconds, 'YYYY-MM-DD')
  const endDay = day(start) === day(end) ? '' : `${day(end)} `
  return `${day(start)} ${Format.time(start)} - ${endDay}${Format.time(end)}`
}

/** How long the user was active, as "~ 2 hours"; until now when the user still is. */
export function convertUserActivitySecondsToReadableFormat(row: Row): string {
  const [first, last] = activityOf(row)
  if (!first || !last) return ''
  const now = Math.floor(Date.now() / 1000)
  const duration = last >= now ? now - first : numberOf(row.total_duration_seconds) || last - first
  return `~ ${Format.readableNowPlusSeconds(duration)}`
}

const activityOf = (row: Row) => [numberOf(row.first_activity_at), numberOf(row.last_activity_at)] as const
