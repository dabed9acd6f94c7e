import { ClusterRest } from '#core/cluster/cluster-rest'
import { textOf } from '#libs/values'
import type { ActionRecord } from '../../model/records'

type Records = ReadonlyMap<string, ActionRecord>

/** The query with which the cluster shows drafts instead of the saved blocks. */
const DRAFTS = '?development'

const onCluster = (path: string): string =>
  `${ClusterRest.protocol()}${ClusterRest.host()}${ClusterRest.port()}/${path}${DRAFTS}`

/** The address at which a block's page can be seen. */
export function pageAddress({ _meta, event }: ActionRecord): string {
  const path = (event || `no-uris/${_meta.guid}`)
    // A page for all sub-domains is shown on one of them.
    .replace(/^\*\./, 'kelm.')
    .replace(/\?$/, '')
  const hasOwnDomain = /^[^/]*\.[^/]*\//.test(path)
  return hasOwnDomain ? `https://${path}${DRAFTS}` : onCluster(path.replace(/^\//, ''))
}

/** The same page's address in staging. A cluster on this device has no domains, so the path tells whose page it is. */
export function stagingAddress(block: ActionRecord): string {
  const address = new URL(pageAddress(block))
  address.search = '?staging'
  if (address.hostname === 'localhost') address.pathname = `/1/frontend${address.pathname}`
  return address.href
}

/** The address of an endpoint; null while it has no path. Path and version may come through wires. */
export function endpointAddress({ event, version, in_pins }: ActionRecord, records: Records): string | null {
  const wired = (pin: string): string => {
    const source = in_pins.find(({ in_id, action_guid }) => in_id === pin && action_guid)?.action_guid
    return textOf(records.get(source ?? '')?.value)
  }
  const path = wired('uri') || event
  if (!path) return null
  return onCluster(
    `api/${wired('version') || textOf(version) || 'v1'}/${path.replace(/\/+/g, '/').replace(/^\/|\/$/g, '')}`,
  )
}
