// Times as somebody names them, in the unix seconds of records. A day begins at midnight in the asker's zone.

import { nextSpan, timeOf } from '#libs/time-zones'
import { isObject } from '#libs/values'
import { Refusal } from '../refusals'

const NAMED = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?)(Z|[+-]\d{2}:?\d{2})?)?$/
const TIME_FIELD = /^_meta\.|(?:^|[._])(?:at|on|timestamp)$/
const MILLISECONDS = 1e11

/** Null: this is no time. */
export function secondsOf(value: unknown, zone: string): number | null {
  if (typeof value === 'number') return value >= MILLISECONDS ? value / 1000 : value
  const [, day, clock = '00:00', offset] = NAMED.exec(String(value).trim()) ?? []
  const shown = Date.parse(`${day}T${clock}${offset ?? 'Z'}`)
  if (Number.isNaN(shown)) return null
  return (offset ? shown : timeOf(shown, zone)) / 1000
}

/** Bounds of a field. A day as the last one counts whole, so it becomes the midnight that ends it. */
export function boundsOf(field: string, bounds: unknown, zone: string): Record<string, unknown> {
  if (!isObject(bounds)) throw new Refusal(`\`range\` holds for "${field}" a record such as {"gte": "2026-03-01"}.`)
  return Object.fromEntries(
    Object.entries(bounds).map(([bound, value]) => {
      if (typeof value !== 'string') return [bound, TIME_FIELD.test(field) ? secondsOf(value, zone) : value]
      const seconds = secondsOf(value, zone)
      if (seconds === null) throw new Refusal(`"${value}" is no bound: pass a number, or a time such as "2026-03-01".`)
      const isDay = value.trim().length === 'yyyy-mm-dd'.length
      if (!isDay || (bound !== 'lte' && bound !== 'gt')) return [bound, seconds]
      return [bound === 'lte' ? 'lt' : 'gte', nextSpan(seconds * 1000, 'day', zone) / 1000]
    }),
  )
}
