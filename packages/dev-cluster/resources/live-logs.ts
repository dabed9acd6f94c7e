import { ApiError } from '../errors'
import { SERVING_NODE, type Level } from '../logs'
import { requirePermission } from '../rights'
import { EventStream, recordIn, type Resource } from '../routes'

const MOST_SUBSCRIBERS = 5
const META_EVERY = 10_000
const LONGEST_SCOPE_S = 3600
const USUAL_SCOPE_S = 900

/** A node's lines about its own work. Requests and runs write theirs themselves. */
const INVENTED: readonly (readonly [Level, string, string])[] = [
  ['debug', 'Engine', 'Worker 3 took a job from the queue'],
  ['debug', 'Storage', 'Index of orders refreshed'],
  ['info', 'auth', 'Access token renewed'],
]

export const liveLogs: Resource = ({ store, logs, traffic, now }) => {
  /** When each debug scope ends, in milliseconds. */
  const scopes = new Map<string, number>()
  function scopeState() {
    for (const [scope, end] of scopes) if (end <= now()) scopes.delete(scope)
    return {
      scopes: [...scopes].map(([scope, end]) => ({
        scope,
        expires_at: new Date(end).toISOString(),
        ttl_left: `${Math.round((end - now()) / 1000)}s`,
      })),
      max_ttl_seconds: LONGEST_SCOPE_S,
      subscriber_count: logs.subscribers,
    }
  }

  const random = store.random('log lines')
  traffic.every(
    () => random.int(200, 1000),
    () => logs.write(...random.pick(INVENTED), random.pick([SERVING_NODE, SERVING_NODE, 'node-2'])),
  )

  return {
    'GET _system/logs/scopes': ({ user }) => {
      requirePermission(user, 'is_root_user')
      return scopeState()
    },
    'POST _system/logs/scopes': (call) => {
      requirePermission(call.user, 'is_root_user')
      const { scope, ttl_seconds } = recordIn(call)
      if (!scope) throw new ApiError('MISSING_SCOPE')
      scopes.set(String(scope), now() + 1000 * Math.min(Number(ttl_seconds) || USUAL_SCOPE_S, LONGEST_SCOPE_S))
      return scopeState()
    },
    'DELETE _system/logs/scopes/:scope': ({ user, params }) => {
      requirePermission(user, 'is_root_user')
      scopes.delete(params.scope!)
      return scopeState()
    },
    'GET _system/logs/stream': ({ user, query }) => {
      requirePermission(user, 'is_root_user')
      if (logs.subscribers >= MOST_SUBSCRIBERS) throw new ApiError('TOO_MANY_LOG_SUBSCRIBERS', {}, 429)
      const filter = {
        level: query.level || 'debug',
        labels: query.scope ? query.scope.split(',') : [],
        node: query.node || SERVING_NODE,
      }
      return new EventStream((send) => {
        const leave = logs.follow(filter, (line) => send('log', line))
        const meta = setInterval(() => send('meta', { dropped: 0 }), META_EVERY)
        return () => {
          leave()
          clearInterval(meta)
        }
      })
    },
  }
}
