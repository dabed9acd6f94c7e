import { cloneBlueprint } from './blueprints/clone'
import type { Item } from './channels'
import { ApiError } from './errors'
import type { Fault } from './faults'
import { playDevice } from './home-automation/devices'
import type { Logs } from './logs'
import { merge } from './merge'
import type { Site } from './site'

type Body = Record<string, unknown>

/** `POST /dev/<name>`: cases that a friendly server never shows. `as` answers as its call does, others mostly {}. */
export const CONTROLS: Record<string, (site: Site, body: Body) => unknown> = {
  /** `now`: the cluster's clock goes on from that millisecond. */
  reset: (site, { now }) => site.reset(now as number | undefined),
  quiet: ({ cluster }, { on }) => cluster.traffic.quiet(on !== false),
  fail: ({ faults }, fault) => faults.add(fault as Fault),
  /** Ends what `fail` and `expire` began. */
  calm: ({ faults }) => faults.clear(),
  /** The same, and calls that are delayed go on at once. */
  release: ({ faults }) => faults.release(),
  info: ({ cluster }, info) => void (cluster.played.info = merge(cluster.played.info, info)),
  async as(site, { user, method, path, body }) {
    const token = tokenOf(site, user)
    const call = { method: String(method ?? 'GET'), path: String(path), body, token, ip: '127.0.0.1' }
    const { status, result } = await site.answer({ ...call, websocketId: `dev-${user}` })
    if (status >= 400) throw new ApiError((result as { error: string }).error, result as Body, status)
    return result
  },
  /** `connection`: only that of one window. */
  drop: (site, { ms, connection }) =>
    connection ? site.cutOne(String(connection)) : site.cut(ms as number | undefined),
  down: (site, { ms }) => site.goDown(ms as number | undefined),
  broadcast: ({ channels }, item) => channels.push(item as unknown as Item),
  expire: ({ faults }, { user, code }) => void faults.expired.set(String(user), String(code ?? 'TOKEN_EXPIRED')),
  /** The answer is the new blueprint. */
  clone: ({ cluster }, { guid, blocks }) => cloneBlueprint(cluster.store, String(guid), Number(blocks)),
  /** Changes what a device measures, or whether it is there, and reports it at once. */
  device: ({ cluster }, played) => playDevice(cluster, played),
  /** How the next upgrade of a node ends, and how long each of its steps takes. */
  upgrade: ({ cluster }, upgrade) => void (cluster.played.upgrade = upgrade),
  /** Writes lines to the cluster's log, each a list of level, label, message and perhaps the node. */
  log: ({ cluster }, { lines }) =>
    (lines as Parameters<Logs['write']>[]).forEach((line) => cluster.logs.write(...line)),
  'restore-plan': ({ cluster }, plan) => void (cluster.played.restorePlan = plan),
}

/** `GET /dev/<name>` */
export const VIEWS: Record<string, (site: Site, query: Record<string, string>) => unknown> = {
  calls({ calls }, { since = '0' }) {
    return { calls: calls.filter((call) => call.n > Number(since)), next: calls.at(-1)?.n ?? 0 }
  },
  token: (site, { user = 'demo' }) => ({ token: tokenOf(site, user) }),
}

function tokenOf({ cluster }: Site, username: unknown): string {
  const user = cluster.users.all().find((one) => one.username === username)
  if (!user) throw new ApiError('DOCUMENT_NOT_FOUND', { reason: `No user is called ${username}` })
  return cluster.tokens.issue(user)
}
