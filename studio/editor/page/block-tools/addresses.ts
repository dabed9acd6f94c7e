import { ClusterRest } from '#core/cluster/cluster-rest'
import { textOf } from '#libs/values'
import type { ActionRecord } from '../../model/records'

type Records = ReadonlyMap<string, ActionRecord>

/** The cluster shows the drafts in place of what runs in production. */
const DRAFTS = '?development'

const onCluster = (path: string): string =>
  `${ClusterRest.protocol()}${ClusterRest.host()}${ClusterRest.port()}/${path}${DRAFTS}`

/** Where the page of a block is seen. */
export function pageAddress({ _meta, event }: ActionRecord): string {
  const path = (event || `no-uris/${_meta.guid}`)
    // A page for every sub-domain is shown on one of them.
    .replace(/^\*\./, 'kelm.')
    .replace(/\?$/, '')
  const hasOwnDomain = /^[^/]*\.[^/]*\//.test(path)
  return hasOwnDomain ? `https://${path}${DRAFTS}` : onCluster(path.replace(/^\//, ''))
}

/** The same page in staging. A cluster on this device has no domains: the path names whose page it is. */
export function stagingAddress(block: ActionRecord): string {
  const address = new URL(pageAddress(block))
  address.search = '?staging'
  if (address.hostname === 'localhost') address.pathname = `/1/frontend${address.pathname}`
  return address.href
}

/** Where an endpoint answers; null while it has no path. Path and version may come by wire. */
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
