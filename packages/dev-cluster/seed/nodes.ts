import type { Cluster } from '../cluster'
import { SERVING_NODE } from '../logs'
import type { ClusterNode } from '../resources/nodes'
import { DAY, HOUR } from '../store'

export function seedNodes({ profile, store }: Cluster): void {
  const nodes = store.collection<ClusterNode>('nodes')
  const common = {
    process: 'core',
    version: profile.info.core.version.replace(/^v/, ''),
    hash: '9f3c1a7be20d4488',
    node_type: 'go',
    env: profile.info.production ? 'prod' : 'dev',
    cpus: 8,
    backend_workers: 4,
    web_workers: 4,
    workers: 8,
  }
  nodes.seed({ ...common, host: SERVING_NODE, internal_ip: '10.0.0.11', state: 'up', alive_since: store.ago(12 * DAY) })
  nodes.seed({ ...common, host: 'node-2', state: 'up', cpus: 4, alive_since: store.ago(5 * DAY + 5 * HOUR) })
  const starting = { state: 'restarting', hash: 'unknown', alive_since: 0 }
  nodes.seed({ ...common, host: 'node-3', internal_ip: '10.0.0.13', ...starting })
}
