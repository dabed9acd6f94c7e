import type { Blueprint } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { ApiError } from '../errors'
import type { Order, Report } from '../running/runs'
import type { Capture } from '../running/captures'
import { hoursOfIncident, isFailing } from '../seed/incident'
import { ORDERS } from '../seed/request-kinds'
import { createDemand, failureOf, LOGGED, type Answer, type Moment } from '../seed/requests'
import type { Stored } from '../store'
import { createRequestLog, hasFailed, type LoggedRequest } from './log'
import { captureOf, createPastRuns } from './runs'

const EVERY_MS = 2_000
const MOST_LOGGED = 10_000

interface LiveOptions {
  run(order: Order): Promise<Report>
  /** Tells whoever looks at the traffic of a blueprint. */
  caught(capture: Stored<Capture>): void
}

/**
 * Plays the clients of the cluster, which go on asking. What they would have asked while the cluster was off is made up
 * for. Where a blueprint answers, it is run as it is saved: a flow that somebody has mended answers well from then on.
 */
export function keepAsking(cluster: Cluster, { run, caught }: LiveOptions): void {
  const { store, users, logs, traffic } = cluster
  const requests = store.collection<LoggedRequest>('apihistory')
  const blueprints = store.collection<Blueprint>('blueprints')
  const log = createRequestLog(store)
  const past = createPastRuns(store)
  const demand = createDemand(cluster)
  const nameOf = (guid: string) => users.find(guid)?.username ?? ''
  let isBusy = false
  let isOver = false
  cluster.onEnd(() => (isOver = true))

  async function answerOf(moment: Moment): Promise<Answer> {
    const { kind, from, random } = moment
    const start = past.starts().find(({ address, isEvent }) => !isEvent && address === `${kind.method} ${kind.uri}`)
    if (kind !== ORDERS && (!start || kind.method === 'get')) return demand.usualAnswer(moment)
    if (!start || !blueprints.find(start.block.blueprint_guid)?.active) return [404, { error: 'PAGE_NOT_FOUND' }]
    moment.body = kind.sends?.({ from, random }) ?? {}
    const request = { body: moment.body }
    const order = { starts: [{ guid: start.block._meta.guid, given: {}, request }], user: users.all()[0]! }
    try {
      const { captures, status = 200 } = await run({ ...order, production: false, isPlayed: true })
      const error = captures[0]?.error
      return error === undefined ? [status, {}] : failureOf(store, error)
    } catch (error) {
      // A flow without end, for example.
      if (!(error instanceof ApiError)) throw error
      return [error.status, { error: error.code }]
    }
  }

  async function goOn(): Promise<void> {
    const now = store.seconds()
    const newest = requests.all().findLast(({ thread }) => thread)
    for (const moment of demand.between(Math.max(newest?._meta.created ?? 0, now - LOGGED), now)) {
      if (moment.isRetry && !isFailing(log)) continue
      const answer = await answerOf(moment)
      if (isOver) return
      const request = requests.seed(...demand.entryOf(moment, answer, hoursOfIncident(store, log)(moment.at)))
      const { method, uri, status_code, duration, host } = request
      const text = `${method.toUpperCase()} ${uri} ${status_code} in ${duration} ms`
      logs.write(hasFailed(request) ? 'error' : 'info', 'HTTP', text, String(host))
      for (const one of past.by(request)) caught(captureOf(one, nameOf))
    }
    for (const { _meta } of requests.all().slice(0, -MOST_LOGGED)) requests.forget(_meta.guid)
  }

  traffic.every(
    () => EVERY_MS,
    () => {
      if (isBusy) return
      isBusy = true
      goOn()
        .catch((error: unknown) => console.error('No more requests could be played:', error))
        .finally(() => (isBusy = false))
    },
  )
}
