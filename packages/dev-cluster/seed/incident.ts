// Last night, after a save, the endpoint that takes in orders began to fail for customers of one country, and a node's
// memory climbed. Requests, changes, history and statistics all tell it, so that one can follow it through the pages.

import type { Change } from '../blueprints/changes'
import { hasFailed, type RequestLog } from '../history/log'
import { HOUR, MINUTE, type Store } from '../store'
import { CAUSE } from './blueprints/history'

export const INCIDENT = {
  blueprint: 'Order intake',
  /** Username of who saved it. */
  savedBy: 'tomas',
  method: 'POST',
  uri: '/1/api/v1/orders',
  country: 'dk',
  node: 'node-2',
  /** From the save to the first failure, in seconds. */
  delay: 4 * MINUTE,
} as const

const COUNTRY = INCIDENT.country.toUpperCase()
/** After so many hours the incident got no worse. */
const LONGEST = 24

/** When orders began to fail: the history of the blueprint tells, however often the cluster was started since. */
export function failingSince(store: Store): number {
  const changes = store.collection<Change>('blueprintchanges').all()
  const cause = changes.find(({ message }) => message === CAUSE.message)
  return cause ? cause._meta.created + INCIDENT.delay : Infinity
}

/** Orders from the country where it shows. */
const affected = (log: RequestLog) =>
  log.to(`${INCIDENT.method.toLowerCase()} ${INCIDENT.uri}`).filter(({ ip_country }) => ip_country === COUNTRY)

/** Whether the last of these orders failed. */
export function isFailing(log: RequestLog): boolean {
  const last = affected(log).at(-1)
  return last !== undefined && hasFailed(last)
}

/** Tells for how many hours orders had failed by a time; 0 before the incident, and once an order went well again. */
export function hoursOfIncident(store: Store, log: RequestLog) {
  const since = failingSince(store)
  const mended = affected(log).find((order) => order._meta.created >= since && !hasFailed(order))
  const end = mended?._meta.created ?? Infinity
  return (at: number): number => (at < end ? Math.min(LONGEST, Math.max(0, (at - since) / HOUR)) : 0)
}

/**
 * The time of the save that begins the incident, in unix seconds: the last 22:08 that is at least four hours ago. From
 * the afternoon on it is 4:08 of that night, or charts of the last 24 hours would soon begin after it.
 */
export function incidentStart(store: Store): number {
  const day = new Date(store.ago(4 * HOUR) * 1000)
  const night = new Date(day)
  night.setHours(22, 8, 0, 0)
  if (night > day) night.setDate(night.getDate() - 1)
  if (night.getTime() / 1000 < store.ago(18 * HOUR)) night.setHours(28)
  return night.getTime() / 1000
}
