// The runs of blueprints that no operator began: requests did, the documents that these left, or the time.

import { savedOnly } from '../blueprints/drafts'
import type { Block, BlockFields, Blueprint } from '../blueprints/records'
import type { Capture } from '../running/captures'
import { DAY, HOUR, MINUTE, type Store, type Stored } from '../store'
import { addressOf, createRequestLog, hasFailed, type Request } from './log'

const ORDERS = 'post /1/api/v1/orders'
const RETURNS = 'post /1/api/v1/returns/label'
/** The request that leaves a document in the storage. */
const MADE_BY: Readonly<Record<string, string>> = {
  orders: ORDERS,
  invoices: ORDERS,
  returns: RETURNS,
  parcels: RETURNS,
}
const UNITS: Readonly<Record<string, number>> = { minute: MINUTE, hour: HOUR, day: DAY, week: 7 * DAY }

interface Start {
  block: Stored<Block>
  /** The address whose requests run the block. With `isEvent` only those that went well do. */
  address?: string
  isEvent?: boolean
  /** The seconds from one run to the next, where the time runs the block. */
  every?: number
}

export interface PastRun {
  id: string
  at: number
  start: Start
  request?: Request
}

function startOf(block: Stored<Block>): Start | undefined {
  const { type = '', event = '', version = 'v1', storages, in_pins = [] }: BlockFields = savedOnly(block) ?? {}
  const [, method] = /^on_startup_register_uri_(get|post|put|patch|delete)$/.exec(type) ?? []
  if (method) return { block, address: `${method} /1/api/${String(version)}/${String(event)}` }
  if (/^(?:state|uicomponent|web)_page$/.test(type)) return { block, address: `get /1/frontend/${String(event)}` }
  if (type === 'storage_event' && event === 'document_created') {
    const [storage = ''] = Array.isArray(storages) ? storages.map(String) : []
    return { block, isEvent: true, address: MADE_BY[storage] }
  }
  const [, count, unit = ''] =
    /^(\d+) (\w+?)s?$/.exec(String(in_pins.find(({ in_id }) => in_id === 'interval')?.value)) ?? []
  return type === 'schedule_repeating_event' && count ? { block, every: Number(count) * UNITS[unit]! } : undefined
}

export function createPastRuns(store: Store) {
  const log = createRequestLog(store)
  const blocks = store.collection<Block>('blueprintactions')
  const blueprints = store.collection<Blueprint>('blueprints')
  let known: readonly Stored<Block>[] = []
  let all: Start[] = []

  /** The blocks with which runs start, of one blueprint or of all. */
  function starts(blueprint?: string): Start[] {
    if (known !== blocks.all()) {
      known = blocks.all()
      all = known.flatMap((block) => startOf(block) ?? [])
    }
    return all.filter(({ block }) => !blueprint || block.blueprint_guid === blueprint)
  }

  const isRun = ({ isEvent, address }: Start, request: Request) =>
    address === addressOf(request) && request.status_code !== 404 && !(isEvent && hasFailed(request))
  const runBy = (start: Start, request: Request): PastRun => ({
    id: `${start.block._meta.guid.slice(0, 8)}-${request._meta.guid}`,
    at: request._meta.created,
    start,
    request,
  })

  /** The runs that began with this block from one time up to another, in unix seconds. */
  function of(start: Start, from: number, to: number): PastRun[] {
    const { address, every, block, isEvent } = start
    if ((every || isEvent) && !blueprints.find(block.blueprint_guid)?.active) return []
    if (every) {
      const first = Math.ceil(Math.max(from, log.begins) / every)
      const count = Math.max(0, Math.floor(to / every) - first + 1)
      const id = block._meta.guid.slice(0, 8)
      return Array.from({ length: count }, (_, i) => (first + i) * every).map((at) => ({
        id: `${id}-${at}`,
        at,
        start,
      }))
    }
    return log
      .to(address ?? '')
      .filter((request) => request._meta.created >= from && request._meta.created <= to && isRun(start, request))
      .map((request) => runBy(start, request))
  }

  return {
    starts,
    of,
    ofAll: (from: number, to: number): PastRun[] => starts().flatMap((start) => of(start, from, to)),
    /** The runs of one blueprint. */
    ofBlueprint: (guid: string, from: number, to: number): PastRun[] =>
      starts(guid).flatMap((start) => of(start, from, to)),
    /** The runs that a request began. */
    by: (request: Request): PastRun[] =>
      starts()
        .filter((start) => isRun(start, request))
        .map((start) => runBy(start, request)),
  }
}

/** A run as the traffic of its blueprint shows it. */
export function captureOf({ id, at, start, request }: PastRun, nameOf: (user: string) => string): Stored<Capture> {
  const { block, address, isEvent } = start
  const { _meta, blueprint_guid, event } = block
  const common = { _meta: { ..._meta, guid: id, created: at }, blueprint_guid, action_guid: _meta.guid }
  const empty = { headers: {}, params: {}, query: {}, body: {} }
  if (!request || !address) {
    return { ...common, origin: 'schedule', method: 'RUN', path: 'interval', duration_ms: 12, request: empty }
  }

  const body = parsed(request.request_body)
  const duration_ms = request.duration_us / 1000
  if (isEvent) {
    const given = { ...empty, body: { object: body } }
    return { ...common, origin: 'queue', method: 'EVENT', path: String(event), duration_ms, request: given }
  }
  const sent = parsed(request.headers)
  const headers = Array.isArray(sent) ? Object.fromEntries(sent.map(({ key, value }) => [key, value])) : {}
  const query = Object.fromEntries(new URLSearchParams(request.uri.split('?')[1]))
  const answer = parsed(request.response_body?.body) as { error?: string; message?: string } | undefined
  const { user_guid } = request
  return {
    ...common,
    origin: 'http',
    method: request.method.toUpperCase(),
    path: `/${String(event)}`,
    ...(hasFailed(request) && { error: answer?.message ?? answer?.error ?? String(request.status_code) }),
    ...(user_guid && { user_guid, username: nameOf(user_guid) }),
    duration_ms,
    request: { headers, params: {}, query, body: body ?? request.request_body },
    ...(body === undefined && { truncated: true }),
  }
}

function parsed(text = ''): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
