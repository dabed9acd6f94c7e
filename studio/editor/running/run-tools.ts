import type { Foundation } from '../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import type { Running } from './running'
import { createSharing, type SharingOptions } from './sharing/sharing'
import { createTraffic } from './traffic/traffic'
import { simulationValueRelay } from './value-windows/relay'

type RunToolsOptions = Foundation &
  SharingOptions & {
    running: Pick<Running, 'onValueWindow' | 'replayTrafficEvent'>
  }

/** Tools around a run: requests to run again, test values of colleagues, and windows for large values. */
export function createRunTools(options: RunToolsOptions) {
  const { cluster, running } = options
  const lifetime = createLifetime()
  const traffic = createTraffic({ ...options, replayEvent: running.replayTrafficEvent })
  const sharing = createSharing(options)
  for (const { dispose } of [traffic, sharing]) lifetime.own(dispose)

  const relay = simulationValueRelay({
    fetchValue: (session, key) =>
      cluster.request('POST', 'blueprints/simulating/data', { body: { inject: true, session, key } }),
    origin: location.origin,
    listen: (handler) => lifetime.listen<MessageEvent>(window, 'message', handler),
  })
  lifetime.own(running.onValueWindow(relay.register))

  return { traffic, sharing, dispose: lifetime.dispose }
}
