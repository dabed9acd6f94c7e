import type { Foundation } from './foundation'
import { createLifetime } from './lifetime'
import type { Running } from './running/running'
import { createTraffic } from './traffic/traffic'
import { simulationValueRelay } from './value-windows/relay'

type RunToolsOptions = Foundation & {
  running: Pick<Running, 'onValueWindow' | 'replayTrafficEvent'>
}

/** What stands around a run: the requests that can be run again, and the windows that show its large values. */
export function createRunTools(options: RunToolsOptions) {
  const { cluster, running } = options
  const lifetime = createLifetime()
  const traffic = createTraffic({ ...options, replayEvent: running.replayTrafficEvent })
  lifetime.own(traffic.dispose)

  const relay = simulationValueRelay({
    fetchValue: (session, key) =>
      cluster.request('POST', 'blueprints/simulating/data', { body: { inject: true, session, key } }),
    origin: location.origin,
    listen: (handler) => lifetime.listen<MessageEvent>(window, 'message', handler),
  })
  lifetime.own(running.onValueWindow(relay.register))

  return { traffic, dispose: lifetime.dispose }
}

export type RunTools = ReturnType<typeof createRunTools>
