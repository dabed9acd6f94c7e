// What clients ask of the cluster, and how it answers: the first week of its log, and whatever follows.

import type { Block } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { createRequestLog, type LoggedRequest } from '../history/log'
import { noNumber } from '../running/values'
import { SERVING_NODE } from '../logs'
import { DAY, HOUR, MINUTE, type Fields, type Meta, type Store } from '../store'
import type { Random } from '../store/random'
import { failingSince, hoursOfIncident, INCIDENT } from './incident'
import { usualRequests } from './metrics'
import { CUSTOMERS, KINDS, ODD, OFFICE, ORDERS, REFUSALS, type Kind, type Place, type Shares } from './request-kinds'

/** How far back the first log goes, in seconds. */
export const LOGGED = 7 * DAY
/** Somebody whose order failed sends it again after so many seconds. */
const RETRY = 2 * MINUTE
const REFUSED = 0.03
const COUNTRY = INCIDENT.country.toUpperCase()
const AFFECTED = CUSTOMERS.filter(([, { ip_country }]) => ip_country === COUNTRY)

export interface Moment {
  at: number
  kind: Kind
  from: Place
  random: Random
  /** A retry comes only while the incident makes orders fail. */
  isRetry?: true
  /** The body that it sends, where that is known by now. */
  body?: Fields
}

export type Answer = readonly [status: number, body: Fields]
export type Entry = readonly [fields: LoggedRequest, meta: Partial<Meta> & { guid: string }]

export function createDemand({ store, users, profile }: Pick<Cluster, 'store' | 'users' | 'profile'>) {
  const momentAt = (at: number, random: Random): Moment => {
    const kind = weighted(random, KINDS)
    return { at, kind, from: weighted(random, kind.places ?? CUSTOMERS), random }
  }

  function inHour(hour: number): Moment[] {
    const random = store.random(`requests ${hour}`)
    const usual = Array.from({ length: usualRequests(store, hour) }, (_, i) =>
      momentAt(hour + random.int(0, HOUR - 1), store.random(`request ${hour} ${i}`)),
    )
    const again = Array.from({ length: HOUR / RETRY }, (_, i): Moment => {
      const own = store.random(`retry ${hour} ${i}`)
      return { at: hour + i * RETRY, kind: ORDERS, from: weighted(own, AFFECTED), random: own, isRetry: true }
    })
    return [...usual, ...again]
  }

  return {
    /** The requests that come after one time and up to another: always the same ones. */
    between(from: number, to: number): Moment[] {
      const first = from - (from % HOUR)
      const hours = Array.from({ length: Math.floor((to - first) / HOUR) + 1 }, (_, i) => first + i * HOUR)
      return hours
        .flatMap(inHour)
        .filter(({ at }) => at > from && at <= to)
        .toSorted((a, b) => a.at - b.at)
    },

    /** The answer of the cluster itself, where no blueprint gives one. */
    usualAnswer: ({ kind, random }: Moment): Answer =>
      kind !== ORDERS && random() < REFUSED ? random.pick(REFUSALS) : [kind.status ?? 200, kind.answers ?? {}],

    /** The entry in the log; `hours` tells for how long a node has been short of memory by then. */
    entryOf({ at, kind, from, random, body: sent }: Moment, [status_code, answer]: Answer, hours: number): Entry {
      const fails = status_code === 500 && kind === ORDERS
      const host = fails ? INCIDENT.node : random.pick([SERVING_NODE, INCIDENT.node])
      const slowdown = host === INCIDENT.node ? 1 + hours / 8 : 1
      const ms = (fails ? 2_400 : kind.ms) * (0.6 + 0.9 * random()) * slowdown
      const uri = kind.uri
        .replace('{order}', `HM-10418${random.int(1, 6)}`)
        .replace('{sku}', `SPADE-10${random.int(1, 6)}`)
      const present = users.all().filter(({ last_activity = 0 }) => last_activity > at - MINUTE)
      const user = kind.signedIn && random.pick(present.length > 0 ? present : users.all())
      const body = JSON.stringify(sent ?? kind.sends?.({ from, random, ...(user && { user }) }) ?? {})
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
      const fields = {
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
      return [fields, { guid: random.guid(), created: at, update_hash: random.hex(32) }]
    },
  }
}

/** The answer to customers whose orders the changed blueprint can't read. */
export function failureOf(store: Store, message = noNumber('1.249,00')): Answer {
  const blocks = store.collection<Block>('blueprintactions').all()
  const block = blocks.find((one) => one.blueprint_title === INCIDENT.blueprint && one.type === 'condition_higher')
  const failure = { error: 'INTERNAL_ERROR', message: `${message} Given up after 5 attempts.` }
  return [500, { ...failure, blueprint: INCIDENT.blueprint, action_guid: block?._meta.guid }]
}

/** The entries of the last start, for a reset soon after: making them takes as long as all other data together. */
const made = new Map<string, { now: number; entries: readonly Entry[] }>()

export function seedRequests(cluster: Cluster): void {
  const { store } = cluster
  const now = store.seconds()
  let last = made.get(store.seed)
  if (!last || now < last.now || now >= last.now + MINUTE) {
    last = { now, entries: requestsUntil(now, cluster) }
    made.set(store.seed, last)
  }
  const requests = store.collection<LoggedRequest>('apihistory')
  for (const [fields, meta] of last.entries) requests.seed(fields, meta)
}

function requestsUntil(now: number, cluster: Cluster): Entry[] {
  const { store } = cluster
  const { between, entryOf, usualAnswer } = createDemand(cluster)
  const failing = failingSince(store)
  const failure = failureOf(store)
  const hours = hoursOfIncident(store, createRequestLog(store))
  const begin = now - LOGGED - ((now - LOGGED) % HOUR)

  const entries = between(begin - 1, now).flatMap((moment): Entry[] => {
    const { at, from, isRetry, kind } = moment
    if (isRetry && at < failing) return []
    const fails = kind === ORDERS && from.ip_country === COUNTRY && at >= failing
    return [entryOf(moment, fails ? failure : usualAnswer(moment), hours(at))]
  })
  const odd = ODD.map((fields, i): Entry => {
    const random = store.random(`odd request ${i}`)
    const moment = { at: now - (i + 2) * MINUTE, kind: weighted(random, KINDS), from: OFFICE, random }
    const [usual, meta] = entryOf(moment, usualAnswer(moment), 0)
    return [{ ...usual, ...fields }, meta]
  })
  return [...entries, ...odd].toSorted(([, a], [, b]) => a.created! - b.created!)
}

function weighted<T>(random: Random, shares: Shares<T>): T {
  let left = random() * shares.reduce((sum, [share]) => sum + share, 0)
  return shares.find(([share]) => (left -= share) < 0)![1]
}
