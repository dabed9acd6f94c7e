import { Auth } from '#core/auth'
import { ClusterRest } from '#core/cluster-rest'
import { EntityStore } from '#core/entity-store'
import { isObject, textOf } from '#libs/values'

/** A file of a block as the cluster keeps it; or only a name, which then says what went wrong. */
export interface Asset {
  readonly name: string
  readonly type?: string
  readonly assets_guid?: string
}

/** Large files on slow lines take long, but not for ever. */
const PATIENCE_MS = 300_000

function addressFor(guid: string, { name, size, type }: File): string {
  const entity = ClusterRest.host() === 'localhost' ? '' : `/${EntityStore.get()}`
  const cluster = `${ClusterRest.protocol()}${ClusterRest.host()}${ClusterRest.port()}${entity}`
  const asset = `directory=system_assets&action=${encodeURIComponent(guid)}`
  const file = `filename=${encodeURIComponent(name)}&filesize=${size}&filetype=${encodeURIComponent(type)}`
  return `${cluster}/api/${ClusterRest.version()}/_system/assets/stream?${asset}&${file}`
}

/** Never fails: what went wrong stands in the asset's name, where the operator looks for the file. */
export async function uploadFile(guid: string, file: File, leaving: AbortSignal): Promise<Asset> {
  const body = new FormData()
  body.append(file.name, file)
  try {
    await ClusterRest.ready()
    const token = Auth.tokenFor(ClusterRest.customHost)
    const headers = { 'x-entity': String(EntityStore.get()), ...(token && { 'x-authtoken': token }) }
    const signal = AbortSignal.any([leaving, AbortSignal.timeout(PATIENCE_MS)])
    const reply = await fetch(addressFor(guid, file), { method: 'POST', headers, body, signal })
    const answer: unknown = await reply.json().catch(() => null)
    const { type, name, assets_guid, error } = isObject(answer) ? answer : {}
    if (!reply.ok || !assets_guid) return { name: textOf(error) || reply.statusText || `${file.name} was not taken` }
    return { type: textOf(type), name: textOf(name), assets_guid: textOf(assets_guid) }
  } catch {
    return { name: `${file.name} could not be sent` }
  }
}
