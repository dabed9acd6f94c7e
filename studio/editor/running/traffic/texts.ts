import { recordsIn } from '#components/format/row'
import { Format } from '#core/text/format'
import { isObject, textOf } from '#libs/values'
import type { Bucket, CapturedRequest, ReplayEvent } from './replay-event'

const ORIGINS = ['http', 'ws', 'queue', 'schedule']
const HIDDEN = ['**hidden**', '**redacted**', '[redacted]']

export const originClass = (origin: string): string => (ORIGINS.includes(origin) ? origin : 'other')
export const rowTime = ({ ts }: ReplayEvent): string => Format.dateCustom(ts / 1000, 'HH:mm:ss')
export const bucketLabel = ({ start }: Bucket): string => Format.dateCustom(start / 1000, 'DD-MM HH:00')
export const detailTime = ({ ts }: ReplayEvent): string => (ts ? new Date(ts).toLocaleString() : '')
export const rowUser = ({ username, user_guid }: ReplayEvent): string => username || user_guid || 'anonymous'

export const detailUser = (event: ReplayEvent): string =>
  event.username && event.user_guid ? `${event.username} (${event.user_guid})` : rowUser(event)

export function durationText(ms?: number): string {
  if (ms === undefined) return ''
  return ms < 1000 ? `${Math.round(ms)}ms` : `${(ms / 1000).toFixed(2)}s`
}

export interface Header {
  readonly name: string
  readonly value: string
  /** Whether the cluster hides the value. */
  readonly isHidden: boolean
}

function headersOf(headers: unknown): Header[] {
  const pairs = Array.isArray(headers)
    ? recordsIn(headers).map(({ key, value }) => [textOf(key), value] as const)
    : Object.entries(isObject(headers) ? headers : {})
  return pairs.map(([name, value]) => {
    const text = isObject(value) || Array.isArray(value) ? JSON.stringify(value) : textOf(value)
    return { name, value: text, isHidden: HIDDEN.includes(text) }
  })
}

/** A part of a request as text, indented if it is JSON. Empty if there is nothing to show. */
function payloadText(payload: unknown): string {
  if (typeof payload === 'string') {
    try {
      return JSON.stringify(JSON.parse(payload), null, 2)
    } catch {
      return payload
    }
  }
  const isEmpty = !payload || (typeof payload === 'object' && !Object.keys(payload).length)
  return isEmpty ? '' : JSON.stringify(payload, null, 2)
}

/** The parts of a request that can be shown. */
export function requestSections({ headers, params, query, body }: CapturedRequest = {}) {
  const payloads = [
    { title: 'Path parameters', text: payloadText(params), maxHeight: '160px' },
    { title: 'Query', text: payloadText(query), maxHeight: '200px' },
    { title: 'Body', text: payloadText(body), maxHeight: '320px' },
  ]
  return { headers: headersOf(headers), payloads: payloads.filter(({ text }) => text) }
}
