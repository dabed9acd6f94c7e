import { recordsIn } from '#components/format/row'
import { isObject, textOf } from '#libs/values'

type Fields = Readonly<Record<string, unknown>>

/** The parts of a request, as they were sent. */
export interface CapturedRequest {
  readonly headers?: unknown
  readonly params?: unknown
  readonly query?: unknown
  readonly body?: unknown
}

/** A request that the cluster has recorded and can run again. */
export interface ReplayEvent {
  readonly id: string
  /** Unix time in milliseconds; 0 if it isn't known. */
  readonly ts: number
  readonly origin: string
  readonly method: string
  readonly path: string
  /** The error with which the request ended. Empty if it succeeded. */
  readonly error: string
  readonly username: string
  readonly user_guid: string
  readonly duration_ms?: number
  /** The next two are only in the details of a request. */
  readonly truncated?: boolean
  readonly request?: CapturedRequest
}

/** The number of requests in one hour. */
export interface Bucket {
  /** Unix time in milliseconds. */
  readonly start: number
  readonly count: number
}

/** A time in milliseconds. Clusters write it in seconds or in milliseconds. */
const millisecondsOf = (time: unknown): number => {
  const number = Number(time) || 0
  return number >= 1e12 ? number : number * 1000
}

export function readEvent(record: unknown): ReplayEvent | null {
  if (!isObject(record) || !textOf(record.id)) return null
  const user: Fields = isObject(record.user) ? record.user : {}
  return {
    id: textOf(record.id),
    ts: millisecondsOf(record.ts),
    origin: textOf(record.origin),
    method: textOf(record.method),
    path: textOf(record.path),
    error: textOf(record.error),
    username: textOf(user.username) || textOf(record.username),
    user_guid: textOf(user.guid) || textOf(record.user_guid),
    ...(typeof record.duration_ms === 'number' && { duration_ms: record.duration_ms }),
    truncated: record.truncated === true,
    ...(isObject(record.request) && { request: record.request }),
  }
}

export const readBuckets = (answer: unknown): Bucket[] =>
  recordsIn(isObject(answer) && answer.buckets).map(({ hour_start, count }) => ({
    start: millisecondsOf(hour_start),
    count: Number(count) || 0,
  }))
