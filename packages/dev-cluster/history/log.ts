// The cluster's request log. All that tells of requests counts these: charts, rankings and the traffic of blueprints.

import { HOUR, type Fields, type Store, type Stored } from '../store'

export interface LoggedRequest extends Fields {
  method: string
  uri: string
  status_code: number
  duration: number
  duration_us: number
  ip_country?: string
  user_guid?: string
  headers?: string
  request_body?: string
  response_body?: { body: string }
  /** The thread of the node that answered. Runs that operators begin have none. */
  thread?: string
}

export type Request = Stored<LoggedRequest>

export const hasFailed = ({ status_code: status }: LoggedRequest): boolean => status < 200 || status >= 400

/** The method and the path of a request, as "post /1/api/v1/orders". */
export const addressOf = ({ method, uri }: LoggedRequest): string => `${method} ${uri.split('?')[0]}`

const hourOf = (seconds: number) => seconds - (seconds % HOUR)

function grouped<Key>(requests: readonly Request[], keyOf: (request: Request) => Key): Map<Key, Request[]> {
  const groups = new Map<Key, Request[]>()
  for (const request of requests) {
    const group = groups.get(keyOf(request))
    if (group) group.push(request)
    else groups.set(keyOf(request), [request])
  }
  return groups
}

export function createRequestLog(store: Store) {
  const records = store.collection<LoggedRequest>('apihistory')
  let all: readonly Request[] = []
  let byHour = new Map<number, Request[]>()
  let byAddress = new Map<string, Request[]>()

  function look(): void {
    if (all === records.all()) return
    all = records.all()
    byHour = grouped(all, ({ _meta }) => hourOf(_meta.created))
    byAddress = grouped(all, addressOf)
  }

  return {
    /** The hour in which the log begins, in unix seconds. */
    get begins(): number {
      look()
      return all.length > 0 ? Math.min(...byHour.keys()) : Infinity
    },
    /** The requests of one minute or one hour. In some time zones an hour begins at half past. */
    within(start: number, seconds: number): readonly Request[] {
      look()
      const end = start + seconds
      const hours = new Set([hourOf(start), hourOf(end - 1)])
      const requests = [...hours].flatMap((hour) => byHour.get(hour) ?? [])
      return requests.filter(({ _meta }) => _meta.created >= start && _meta.created < end)
    },
    /** The requests to one address, in the order in which they came. */
    to(address: string): readonly Request[] {
      look()
      return byAddress.get(address) ?? []
    },
  }
}

export type RequestLog = ReturnType<typeof createRequestLog>
