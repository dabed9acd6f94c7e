import type { Block } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { SERVING_NODE } from '../logs'
import { DAY, HOUR, MINUTE, type Fields, type Meta, type Store } from '../store'
import type { Random } from '../store/random'
import { INCIDENT, incidentStart } from './incident'
import { createMeasure } from './metrics'
import { CUSTOMERS, KINDS, ODD, OFFICE, ORDERS, REFUSALS, type Kind, type Place, type Shares } from './request-kinds'

const ALL = 3_000
const LAST_DAY = 600
/** At night, too: the log begins with this hour. */
const LAST_HOUR = 45
const FAILURES = 48
const REFUSED_EVERY = 29
const COUNTRY = INCIDENT.country.toUpperCase()

interface Moment {
  at: number
  kind: Kind
  from: Place
  odd?: Fields
}

type Entry = readonly [fields: Fields, meta: Partial<Meta>]

/** Making them takes as long as all other data together, so a reset soon after takes the same ones. */
const made = new Map<string, { now: number; entries: readonly Entry[] }>()

/** What the cluster was asked during the last 30 days. */
export function seedRequests(cluster: Cluster): void {
  const { store } = cluster
  const now = store.seconds()
  let last = made.get(store.seed)
  if (!last || now < last.now || now >= last.now + MINUTE) {
    last = { now, entries: requestsUntil(now, cluster) }
    made.set(store.seed, last)
  }
  const requests = store.collection('apihistory')
  for (const [fields, meta] of last.entries) requests.seed(fields, meta)
}

function requestsUntil(now: number, { store, users, profile }: Cluster): Entry[] {
  const random = store.random('requests')
  const failing = incidentStart(store) + INCIDENT.delay
  const error = failureOf(store)

  /** How much longer a node takes that runs out of memory. */
  const slowdown = (host: string, at: number) =>
    host === INCIDENT.node && at > failing ? 1 + (5 * (at - failing)) / (now - failing) : 1

  function requestOf({ at, kind, from }: Moment, i: number): Fields {
    const fails = kind === ORDERS && from.ip_country === COUNTRY && at >= failing
    const refusal = i % REFUSED_EVERY === 0 && REFUSALS[(i / REFUSED_EVERY) % REFUSALS.length]
    const [status_code, answer] = fails ? [500, error] : refusal || [kind.status ?? 200, kind.answers ?? {}]

    const host = fails ? INCIDENT.node : random.pick([SERVING_NODE, INCIDENT.node])
    const ms = (fails ? 3_000 : kind.ms) * (0.6 + 0.9 * random()) * slowdown(host, at)
    const uri = kind.uri
      .replace('{order}', `HM-10418${random.int(1, 6)}`)
      .replace('{sku}', `SPADE-10${random.int(1, 6)}`)
    const present = users.all().filter(({ last_activity = 0 }) => last_activity > at - MINUTE)
    const user = kind.signedIn && random.pick(present)
    const body = JSON.stringify(kind.sends?.({ from, random, ...(user && { user }) }) ?? {})
    const { net, ...location } = from
    const ip = `${net}${random.int(0, 9)}`
    const client = random.pick(kind.clients)
    const headers = {
      accept: 'application/json',
      ...(user && { authorization: '**hidden**', cookie: '**hidden**' }),
      'content-type': 'application/json',
      'user-agent': client.user_agent,
      'x-forwarded-for': ip,
    }
    return {
      method: kind.method,
      uri,
      status_code,
      duration: Math.round(ms),
      duration_us: Math.round(ms * 1000),
      uri_querystring_data: JSON.stringify(Object.fromEntries(new URLSearchParams(uri.split('?')[1]))),
      type: kind.socket ? 'ws' : 'http',
      request_host: profile.host,
      request_size: 380 + body.length,
      host,
      thread: `go-${random.int(1, 4)}`,
      ip,
      ...location,
      is_bot: false,
      is_ai: false,
      is_desktop: false,
      is_mobile: false,
      is_tablet: false,
      ...client,
      ...(user && { user_guid: user._meta.guid }),
      ...(kind.socket && { websocket_id: random.hex(16) }),
      headers: JSON.stringify(Object.entries(headers).map(([key, value]) => ({ key, value }))),
      request_body: body,
      response_body: { body: JSON.stringify(answer) },
    }
  }

  const between = (count: number, from: number, to: number): Moment[] =>
    busyTimes(store, random, count, from, to).map((at) => {
      const kind = weighted(random, KINDS)
      return { at, kind, from: weighted(random, kind.places ?? CUSTOMERS) }
    })
  const affected = CUSTOMERS.filter(([, { ip_country }]) => ip_country === COUNTRY)
  const failures = Array.from({ length: FAILURES }, (_, i): Moment => {
    const at = Math.round(failing + ((now - failing) * i) / FAILURES)
    return { at, kind: ORDERS, from: weighted(random, affected) }
  })
  const odd = ODD.map((fields, i): Moment => {
    return { at: now - (i + 2) * MINUTE, kind: weighted(random, KINDS), from: OFFICE, odd: fields }
  })
  const earlier = failures.filter(({ at }) => at <= now - DAY).length
  const moments = [
    ...between(ALL - LAST_DAY - earlier, now - 30 * DAY, now - DAY),
    ...between(LAST_DAY - (FAILURES - earlier) - odd.length - LAST_HOUR, now - DAY + MINUTE, now - HOUR),
    ...between(LAST_HOUR, now - HOUR + MINUTE, now),
    ...failures,
    ...odd,
  ]
  return moments
    .toSorted((a, b) => a.at - b.at)
    .map((moment, i) => {
      const fields = { ...requestOf(moment, i), ...moment.odd }
      return [fields, { created: moment.at, update_hash: random.hex(32) }]
    })
}

/** What customers get whose orders the changed blueprint can't read. */
function failureOf(store: Store): Fields {
  const blocks = store.collection<Block>('blueprintactions').all()
  const block = blocks.find((one) => one.blueprint_title === INCIDENT.blueprint && one.type === 'condition_higher')
  const message = '"1.249,00" is no number. Given up after 5 attempts.'
  return { error: 'INTERNAL_ERROR', message, blueprint: INCIDENT.blueprint, action_guid: block?._meta.guid }
}

/** Times between two others; busy hours have more of them. */
function busyTimes(store: Store, random: Random, count: number, from: number, to: number): number[] {
  const measure = createMeasure(store)
  const hours = new Map<number, number>()
  function share(at: number): number {
    const hour = at - (at % HOUR)
    if (!hours.has(hour)) hours.set(hour, 600 + measure('http_requests', hour, 'hour').count)
    return hours.get(hour)! / 14_000
  }
  const times: number[] = []
  while (times.length < count) {
    const at = random.int(from, to)
    if (random() < share(at)) times.push(at)
  }
  return times
}

function weighted<T>(random: Random, shares: Shares<T>): T {
  let left = random() * shares.reduce((sum, [share]) => sum + share, 0)
  return shares.find(([share]) => (left -= share) < 0)![1]
}
