import type { Resource } from '../routes'

export interface ClusterNode {
  host: string
  process: string
  internal_ip?: string
  state: string
  version: string
  hash: string
  node_type: string
  env: string
  cpus: number
  backend_workers: number
  web_workers: number
  workers: number
  alive_since: number
}

export const nodes: Resource = ({ store }) => {
  const records = store.collection<ClusterNode>('nodes')
  return { 'GET _system/nodes': () => records.all() }
}
