import type { Document } from './documents'
import type { Unit } from './program'
import type { Connection } from './world'

/** A request as the cluster caught it, to be looked at and run again. */
export interface Capture {
  blueprint_guid: string
  /** The block that it started. */
  action_guid: string
  origin: 'http' | 'ws' | 'queue' | 'schedule'
  method: string
  path: string
  /** The failure that stopped the run. */
  error?: string
  username?: string
  user_guid?: string
  duration_ms: number
  /** Too large to be caught whole. */
  truncated?: boolean
  /** Where no web request was caught, the body holds the values of the start block's out-pins. */
  request: Omit<Connection, 'method' | 'path'>
}

const CAUSES: readonly [type: RegExp, origin: Capture['origin'], method: string][] = [
  [/^on_startup_register_uri_(?!file)/, 'http', ''],
  [/^on_startup_register_uri_|_page$|^web_action$/, 'http', 'GET'],
  [/^schedule_|^system_event/, 'schedule', 'RUN'],
  [/^(?:storage|email)_event$/, 'queue', 'EVENT'],
  [/^/, 'ws', 'CALL'],
]

/** The cause that makes a start block run on a cluster at work. */
export function causeOf({ type: { type, text }, fields }: Unit): Pick<Capture, 'origin' | 'method' | 'path'> {
  const [, origin, method] = CAUSES.find(([types]) => types.test(type))!
  const name = String(fields.event ?? text)
  const path = origin === 'http' ? `/${name}` : name
  return { origin, method: method || type.split('_').at(-1)!.toUpperCase(), path }
}

/** The request that an endpoint answers when nobody gave it one: somebody sends an order. */
export function requestFor(unit: Unit, order: Partial<Document> = {}): Connection {
  const { method, path } = causeOf(unit)
  const { _meta, ...body } = order
  const client = { 'user-agent': 'HaldenMossShop/4.2', authorization: '**hidden**' }
  const headers = { 'content-type': 'application/json', ...client }
  return { method, path, headers, params: {}, query: { number: body.number }, body: method === 'GET' ? {} : body }
}
