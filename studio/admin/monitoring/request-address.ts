import { address } from '#components/format/address'
import { formatApiUri } from '#components/format/texts'
import { quoteSearchValue } from '#components/search/quote'
import type { Period } from './requests/periods'

/**
 * The path that a request asked for, as pages show it and count by it: without its query, and without the entity and
 * the area ("/4711/api") that the log puts in front.
 */
export const requestPath = (uri: unknown): string => formatApiUri(uri) || '/'

/** The address of the request log with one filter set, over the period in which the requests were seen. */
export const logAddress = (
  host: string,
  field: 'uri' | 'ip' | 'user_guid',
  value: string,
  period: Period = 'all',
): string => searchAddress(host, `${field}:${quoteSearchValue(value)}`, period)

/** The address of the request log for all requests to a path, as `requestPath` shows it. */
export const pathAddress = (host: string, path: string, period: Period): string =>
  searchAddress(host, `uri:~${quoteSearchValue(path)}`, period)

const searchAddress = (host: string, search: string, period: Period) =>
  address`/${host}/apihistory?search=${search}&period=${period}`

const AREAS: Record<string, string> = { api: '/api/', frontend: '/' }

/**
 * The address at which the cluster answers a request again. It is always https, as others use it, too. A client may
 * have asked for anything, even for a path that would lead to another host: "@evil.example/".
 */
export function publicAddress(host: string, uri: string): string {
  const [, entity, area = '', ...rest] = uri.split('/')
  const base = rest.length > 0 && !Number.isNaN(Number(entity)) && Object.hasOwn(AREAS, area) ? AREAS[area] : undefined
  const path = base ? base + rest.join('/') : uri
  return `https://${host}${path.startsWith('/') ? '' : '/'}${path}`
}
