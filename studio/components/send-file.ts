import { Auth } from '#core/session/auth'
import { ClusterRest, NoAnswerError } from '#core/cluster/cluster-rest'
import { EntityStore } from '#core/session/entity-store'
import { isObject, textOf } from '#libs/values'

/** Where the cluster keeps a file: below a path of the operator's choice, or with the block that it belongs to. */
export type Destination =
  | { readonly directory: 'public' | 'system_assets'; readonly path: string }
  | { readonly directory: 'system_assets'; readonly action: string }

function addressFor({ name, size, type }: File, to: Destination): string {
  const entity = ClusterRest.host() === 'localhost' ? '' : `/${EntityStore.get()}`
  const cluster = `${ClusterRest.protocol()}${ClusterRest.host()}${ClusterRest.port()}${entity}`
  const query = { ...to, filename: name, filesize: size, filetype: type }
  const words = Object.entries(query)
    .filter(([key, value]) => key !== 'path' || value !== '')
    .map(([key, value]) => `${key}=${encodeURIComponent(value)}`)
  return `${cluster}/api/${ClusterRest.version()}/_system/assets/stream?${words.join('&')}`
}

/** The time limit for files that are sent together. They get five minutes, and the time of a line of 50 KB a second. */
export const patienceFor = (files: readonly File[]): AbortSignal =>
  AbortSignal.timeout(300_000 + Math.ceil(files.reduce((bytes, { size }) => bytes + size, 0) / 50))

/** The browser can send neither, and fails as if the cluster had not answered. */
const UNREADABLE = "A folder can't be sent, nor a file that was moved or changed since you chose it."

/** Sends a file, and answers what the cluster says of it. A refusal is thrown in the cluster's own words. */
export async function sendFile(file: File, to: Destination, signal: AbortSignal): Promise<Record<string, unknown>> {
  const body = new FormData()
  body.append(file.name, file)
  await ClusterRest.ready()
  const token = Auth.tokenFor(ClusterRest.customHost)
  const headers = { 'x-entity': String(EntityStore.get()), ...(token && { 'x-authtoken': token }) }
  const request = { method: 'POST', headers, body, signal, redirect: 'error' } as const
  const reply = await fetch(addressFor(file, to), request).catch(async () => {
    const isReadable = await file
      .slice(0, 1)
      .arrayBuffer()
      .then(Boolean, () => false)
    throw isReadable ? new NoAnswerError() : new Error(UNREADABLE)
  })
  const answer: unknown = await reply.json().catch(() => null)
  const stored = isObject(answer) ? answer : {}
  if (!reply.ok) throw new Error(textOf(stored.error) || reply.statusText || `HTTP ${reply.status}`)
  return stored
}
