/*
 * Turns requests into runs and keeps a trace of them. A request is checked and split into starts,
 * goes through a local `run` that times and logs it, and what the run caught is then stored and
 * published to the traffic panels. The lists of caught events join these stored captures with
 * events derived from past runs, and either kind can be run again. The values of a finished run
 * stay with `runs` under its session id until they are forgotten.
 */
import { createBlocks } from '../blueprints/blocks'
import type { Block } from '../blueprints/records'
import { ApiError } from '../errors'
import { SERVING_NODE } from '../logs'
import { requirePermission, type UserRecord } from '../rights'
import { collection, recordIn, type Call, type Resource } from '../routes'
import type { Capture } from '../running/captures'
import { listOf, objectOf } from '../running/convert'
import { createDocuments } from '../running/documents'
import { createRuns, type Order } from '../running/runs'
import { largeValue, valueSetOf } from '../running/value-sets'
import { keepAsking } from '../history/live'
import { captureOf, createPastRuns } from '../history/runs'
import { BASELINES } from '../seed/baselines'
import { HOUR, type Stored } from '../store'
import { documentRoutes } from './documents'

/**
 * Counts the captures of all blueprints together, so a busy blueprint can push out those of a
 * quiet one.
 */
const CAPTURES_KEPT = 500

/** Running blueprints, what runs leave behind, and the documents that they work with. */
export const running: Resource = (cluster) => {
  const { store, users, channels, logs, profile } = cluster
  // The runs and the document routes share this one instance, so both work on the same documents.
  const documents = createDocuments(store)
  const runs = createRuns(cluster, documents)
  const { checkDrafts } = createBlocks(cluster)
  const blocks = store.collection<Block>('blueprintactions')
  const captures = store.collection<Capture>('blueprintreplays')
  const requests = store.collection('apihistory')
  const past = createPastRuns(store)
  const nameOf = (guid: string) => users.find(guid)?.username ?? ''

  /** Runs blueprints, and logs how that ended. */
  async function run(call: Call, path: string, order: Omit<Order, 'user'> & { user?: UserRecord; node?: string }) {
    const began = performance.now()
    // With several starts, the log line names the blueprint of the first. Callers must pass at
    // least one start.
    const title = blocks.find(order.starts[0]!.guid)?.blueprint_title
    let status_code = 200
    try {
      // Runs in the name of the chosen user if there is one, and otherwise of the caller. The log
      // entry below names the caller in both cases.
      return await runs.run({ ...order, user: order.user ?? call.user })
    } catch (error) {
      // Only a thrown error changes the status. A run that reports its failure in its note is
      // still logged as 200. The error is thrown on, so the caller gets it after `finally` has
      // logged it.
      status_code = error instanceof ApiError ? error.status : 500
      throw error
    } finally {
      const duration = performance.now() - began
      const ended = status_code === 200 ? 'finished' : 'was stopped'
      logs.write(status_code === 200 ? 'info' : 'error', 'BP Run', `${title} ${ended} in ${Math.round(duration)} ms`)
      // Durations are kept in two units: 12.3456 ms becomes 12 in `duration` and 12346 in
      // `duration_us`. An empty node counts as none and is replaced by the serving one.
      requests.create({
        method: 'post',
        uri: `/1/api/v1/${path}`,
        uri_querystring_data: '{}',
        status_code,
        duration: Math.round(duration),
        duration_us: Math.round(duration * 1000),
        type: call.websocketId === 'system' ? 'http' : 'ws',
        host: order.node || SERVING_NODE,
        request_host: profile.host,
        ip: call.ip,
        user_guid: call.user._meta.guid,
        websocket_id: call.websocketId,
        headers: '[]',
        request_body: JSON.stringify(call.body),
      })
    }
  }

  function capture(fields: Capture): void {
    tell(captures.create(fields))
    // Forgets from the front, so it relies on the oldest coming first. With 501 captures the first
    // one goes; with 500 or fewer the slice is empty.
    for (const { _meta } of captures.all().slice(0, -CAPTURES_KEPT)) captures.forget(_meta.guid)
  }
  // Sends the short row without the request itself, which a panel fetches by id when it needs it.
  function tell(event: Stored<Capture>): void {
    const channel = `blueprintreplays:updates:${event.blueprint_guid}`
    channels.publish(channel, 'replay-event', undefined, 'system', { data: rowOf(event) })
  }
  // Hands over `runs.run` itself and not the `run` above, so these runs skip its log line and its
  // `apihistory` entry. What they catch is announced but not stored as a capture here.
  keepAsking(cluster, { run: runs.run, caught: tell })

  /** Everything that ran a blueprint, operators included, the oldest first. */
  function caughtSince(blueprint: string, since: number): Stored<Capture>[] {
    const own = captures.all().filter((one) => one.blueprint_guid === blueprint && one._meta.created >= since)
    const others = past.ofBlueprint(blueprint, since, store.seconds()).map((one) => captureOf(one, nameOf))
    // The sort is stable, so events of the same second keep the derived ones before the stored
    // ones.
    return [...others, ...own].toSorted((a, b) => a._meta.created - b._meta.created)
  }

  const running = (path: string, production: boolean) => async (call: Call) => {
    if (production) requirePermission(call.user, 'blueprints_allow_run_prod_button')
    const { action_guids, simulation_user, simulating_body, target_node_ip, expected_update_hashes } = recordIn(call)
    // Checked before anything runs, so a request based on outdated drafts has no effects. What it
    // returns is added to the answer.
    const checked = checkDrafts(expected_update_hashes)
    const guids = listOf(action_guids).map(String)
    if (guids.length === 0) throw new ApiError('INVALID_BODY', { fields: ['action_guids'] })
    const given = Object.entries(objectOf(simulating_body))
    // Gives each start its own values, with the prefix cut off: for guid "abc",
    // "abc_pin_out_connection" becomes "connection". Values for blocks that are not started are
    // ignored.
    const starts = guids.map((guid) => {
      const prefix = `${guid}_pin_out_`
      const own = given.filter(([key]) => key.startsWith(prefix))
      return { guid, given: Object.fromEntries(own.map(([key, value]) => [key.slice(prefix.length), value])) }
    })
    // A user who was asked for but does not exist is an error here, whereas a replay falls back to
    // the caller.
    const user = simulation_user ? users.get(String(simulation_user)) : undefined
    const report = await run(call, path, { starts, production, user, node: String(target_node_ip ?? '') })
    // Reached only when the run did not throw, so a refused run leaves no capture.
    for (const one of report.captures) capture(one)
    return { ...report.result, ...checked }
  }

  function captured({ params }: Call): Stored<Capture> {
    // Searches from time 0, so age does not matter, but the event must belong to the blueprint in
    // the path.
    const event = caughtSince(params.guid!, 0).find(({ _meta }) => _meta.guid === params.id)
    if (!event) throw new ApiError('DOCUMENT_NOT_FOUND')
    return event
  }

  return {
    'POST blueprints/simulating': running('blueprints/simulating', false),
    'POST blueprints/production': running('blueprints/production', true),

    // With a query, answers one iteration by its path; without one, a value that was too large to send.
    'POST blueprints/simulating/data': (call) => {
      const { session, key } = recordIn(call)
      const flows = runs.flowsOf(String(session))
      const { include_foreach } = call.query
      // A forgotten session gives null here, while asking for an iteration of one is
      // DOCUMENT_NOT_FOUND.
      if (include_foreach === undefined) return flows ? largeValue(flows, String(key)) : null
      const flow = flows?.get(String(key))
      if (!flow) throw new ApiError('DOCUMENT_NOT_FOUND')
      return { flow: [...flow.wires], values: valueSetOf(flow, include_foreach === 'yes') }
    },
    'DELETE blueprints/simulating/data/:session': ({ params }) => runs.forget(params.session!),
    'POST blueprintactions/performance-baselines': () => ({ action_type_stats: BASELINES }),

    'GET blueprintactions/replay-events/:guid': ({ params, query }) => {
      const since = store.ago(Number(query.hours ?? 3) * HOUR)
      // Reversed before it is cut, so that the limit drops the oldest events.
      const newest = caughtSince(params.guid!, since).toReversed()
      return { events: newest.slice(0, Number(query.limit ?? 100)).map(rowOf) }
    },
    'GET blueprintactions/replay-events/:guid/:id': (call) => {
      const event = captured(call)
      const { truncated = false, request, username, user_guid: guid } = event
      return { ...rowOf(event), truncated, user: { username, guid }, request }
    },
    'POST blueprintactions/replay-events/:guid/:id/replay': async (call) => {
      const { action_guid: guid, origin, request, user_guid = '' } = captured(call)
      // An HTTP event is replayed with its whole request. For other origins the request's body
      // holds the values of the start block's pins.
      const start = origin === 'http' ? { guid, given: {}, request } : { guid, given: objectOf(request.body) }
      const path = `blueprintactions/replay-events/${call.params.guid}/${call.params.id}/replay`
      const user = users.find(user_guid)
      // Never in production, so nothing is stored. The captures in the report are left aside, so a
      // replay adds no event to the list.
      return (await run(call, path, { starts: [start], production: false, user })).result
    },

    ...documentRoutes(store, documents),
    ...collection({ path: 'apihistory', records: requests, calls: ['search', 'get'] }),
  }
}

function rowOf({ _meta, ...event }: Stored<Capture>) {
  const { origin, method, path, error, username, user_guid, duration_ms } = event
  return { id: _meta.guid, ts: _meta.created, origin, method, path, error, username, user_guid, duration_ms }
}
