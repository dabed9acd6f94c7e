import { randomUUID } from 'node:crypto'
import type { Cluster } from '../cluster'
import { ApiError } from '../errors'
import type { Usergroup } from '../resources/session'
import type { Setting } from '../resources/settings'
import { scopesOf, type UserRecord } from '../rights'
import { MINUTE } from '../store'
import type { Outputs } from './block'
import { causeOf, requestFor, type Capture } from './captures'
import { objectOf } from './convert'
import type { Documents } from './documents'
import { createInterpreter, type Flow } from './interpreter'
import { createProgram } from './program'
import { createTurns } from './turns'
import { isLarge, valueSetOf } from './value-sets'
import type { Connection, Deed, World } from './world'

const LONGEST = 5_000
const KEPT = 30 * MINUTE
const MOST_KEPT = 50
const MOST_LINES = 2_000

export interface Order {
  starts: readonly { guid: string; given: Outputs; request?: Partial<Connection> }[]
  /** Whom the run acts as. */
  user: UserRecord
  /** Runs what is saved, and stores what it makes. */
  production: boolean
  /** Runs what is saved, stores nothing, and nobody will look into it. */
  isPlayed?: boolean
}

export interface Report {
  /** The answer for a studio. */
  result: { paths: object[]; side_effects_note: string | null }
  captures: Capture[]
  /** The status of the last answer to a request. */
  status?: number
}

/** Runs blueprints, and keeps what came out until nobody looks at it any more. */
export function createRuns(cluster: Cluster, documents: Documents) {
  const { store, channels, profile } = cluster
  const settings = store.collection<Setting>('system_key_value')
  const groups = store.collection<Usergroup>('usergroups')
  const kept = new Map<string, { flows: ReadonlyMap<string, Flow>; since: number }>()
  const ended = new AbortController()
  cluster.onEnd(() => ended.abort())

  function forgetOld(): void {
    const old = store.ago(KEPT)
    const tooMany = kept.size - MOST_KEPT
    for (const [i, [session, { since }]] of [...kept].entries()) if (i < tooMany || since < old) kept.delete(session)
  }

  /** A setting may have another value for simulations. Secret ones stay hidden: no run sends them anywhere. */
  function setting(label: string, simulating: boolean): string | undefined {
    const own = settings.all().filter((one) => one.label === label)
    const found = own.find((one) => one.simulating === simulating) ?? own[0]
    return found?.is_secure ? '••••••' : found?.value
  }

  /** The console of one run: an endless loop must not flood the windows that listen. */
  function createConsole() {
    let lines = 0
    return (blueprint: string, data: unknown): void => {
      if (++lines > MOST_LINES) return
      const shown = isLarge(data) ? `${JSON.stringify(data).slice(0, 1000)}…` : data
      const last = 'This run writes more lines; they are left out.'
      const message = { date: store.seconds(), data: lines === MOST_LINES ? last : shown }
      channels.publish(`blueprint:${blueprint}:console`, 'log', message)
    }
  }

  async function run({ starts, user, production, isPlayed = false }: Order): Promise<Report> {
    const program = createProgram(store, production || isPlayed)
    const deeds = new Map<Deed, number>()
    const newest = documents.all('orders').at(-1)
    const turns = createTurns(LONGEST, ended.signal)
    let answered: number | undefined
    const world: World = {
      user,
      documents,
      log: createConsole(),
      live: production,
      now: store.seconds,
      scopes: scopesOf(
        user,
        groups.all().filter((group) => group.user_guids.includes(user._meta.guid)),
      ),
      address: `http://${profile.host}`,
      connection: { method: 'GET', path: '/', headers: {}, params: {}, query: {}, body: {} },
      setting: (label) => setting(label, !production),
      did: (deed) => void deeds.set(deed, (deeds.get(deed) ?? 0) + 1),
      respond: (status) => void (answered = status),
    }
    const { start, flows, constants } = createInterpreter({ program, world, turns })
    const simulation_id = randomUUID()
    const paths: object[] = []
    const captures: Capture[] = []
    for (const { guid, given, request } of starts) {
      const unit = program(guid)
      if (!unit) throw new ApiError('START_BLOCK_NOT_FOUND', {}, 404)
      world.connection = { ...requestFor(unit, newest), ...request, ...objectOf(given.connection) }
      const began = performance.now()
      const waited = turns.waited
      const flow = await start(unit, 'connection' in given ? { ...given, connection: world.connection } : given)
      const took = Math.round(1000 * (performance.now() - began - (turns.waited - waited))) / 1000
      paths.push({
        simulation_id,
        precompiled: constants(),
        execution_time: took,
        flow: [...flow.wires],
        values: valueSetOf(flow, true),
      })
      const cause = causeOf(unit)
      const { headers, params, query, body } = world.connection
      const web = cause.origin === 'http'
      captures.push({
        blueprint_guid: unit.blueprint,
        action_guid: guid,
        ...cause,
        ...(flow.fault !== undefined && { error: flow.fault }),
        username: user.username,
        user_guid: user._meta.guid,
        duration_ms: took,
        request: web ? { headers, params, query, body } : { headers: {}, params: {}, query: {}, body: given },
      })
    }
    forgetOld()
    const fault = [...flows.values()].find((flow) => flow.fault)?.fault
    if (!isPlayed) kept.set(simulation_id, { flows, since: store.seconds() })
    const side_effects_note = noteOf(deeds, production, answered, fault)
    return { result: { paths, side_effects_note }, captures, status: answered }
  }

  return {
    run,
    flowsOf(session: string): ReadonlyMap<string, Flow> | undefined {
      forgetOld()
      return kept.get(session)?.flows
    },
    forget: (session: string) => void kept.delete(session),
  }
}

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`

/** Says what a run did beyond the canvas, or would have done, and what failed. */
function noteOf(
  deeds: ReadonlyMap<Deed, number>,
  production: boolean,
  answered?: number,
  fault?: string,
): string | null {
  const [stored, removed, sent] = (['stored', 'removed', 'sent'] as const).map((deed) => deeds.get(deed))
  const notes = [
    fault && `Failed: ${fault}`,
    answered && `Answered with status ${answered}.`,
    stored && `${production ? 'Stored' : 'Not stored'}: ${counted(stored, 'document')}.`,
    removed && `${production ? 'Removed' : 'Not removed'}: ${counted(removed, 'document')}.`,
    sent && `Not sent: ${counted(sent, 'message')}; this cluster keeps everything to itself.`,
  ].filter(Boolean)
  return notes.join(' ') || null
}
