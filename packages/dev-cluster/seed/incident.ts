// Last night, after a save, the endpoint that takes in orders began to fail for customers of one country, and a node's
// memory climbed. Requests, changes, history and statistics all tell it, so that one can follow it through the pages.

import { HOUR, MINUTE, type Store } from '../store'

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

/**
 * When the blueprint was saved, in unix seconds: the last 22:08 that is at least four hours ago. From the afternoon on it
 * is 4:08 of that night, or charts of the last 24 hours would soon begin after it.
 */
export function incidentStart(store: Store): number {
  const day = new Date(store.ago(4 * HOUR) * 1000)
  const night = new Date(day)
  night.setHours(22, 8, 0, 0)
  if (night > day) night.setDate(night.getDate() - 1)
  if (night.getTime() / 1000 < store.ago(18 * HOUR)) night.setHours(28)
  return night.getTime() / 1000
}
