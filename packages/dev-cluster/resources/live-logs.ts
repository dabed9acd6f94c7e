import { ApiError } from '../errors'
import { SERVING_NODE, type Level } from '../logs'
import { requirePermission } from '../rights'
import { EventStream, type Resource } from '../routes'

const MOST_SUBSCRIBERS = 5
const META_EVERY = 10_000

const INVENTED: readonly (readonly [Level, string, string])[] = [
  ['debug', 'Engine', 'Worker 3 took a job from the queue'],
  ['info', 'BP Run', 'Order intake finished in 48 ms'],
  ['info', 'HTTP', 'POST /orders 200 in 61 ms'],
  ['debug', 'Storage', 'Index of orders refreshed'],
  ['info', 'auth', 'Access token renewed'],
  ['warn', 'BP Run', 'Stock sync: the supplier answered slowly (2,140 ms)'],
  ['error', 'HTTP', 'GET /labels/8841 failed: printer does not answer'],
]

export const liveLogs: Resource = ({ store, logs, traffic }) => {
  const random = store.random('log lines')
  traffic.every(
    () => random.int(200, 1000),
    () => logs.write(...random.pick(INVENTED), random.pick([SERVING_NODE, SERVING_NODE, 'node-2'])),
  )

  return {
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
