// How the cluster's calls are listed. A resource is a table:
//
//   export const feedback: Resource = ({ store }) => ({
//     'POST feedback': () => ({}),
//     'GET hints/:guid': (call) => store.collection('hints').get(call.params.guid!),
//     ...collection({ path: 'usergroups', records: store.collection('usergroups'), writes: 'manage_usergroups' }),
//   })
//
// and joins the others in `resources/index.ts`. What an answer returns is the result; what it throws as `ApiError`
// is the refusal. A row below `...collection()` with the same name takes the place of the plain call.

import type { Cluster } from './cluster'
import { ApiError } from './errors'
import type { Fields } from './store'
import { plainRoutes, type Call as StoreCall, type PlainCollection } from './store/plain'

export { recordIn } from './store/plain'

export interface UploadedFile {
  /** The name of the form field, which is where the studio puts the file's name. */
  field: string
  filename: string
  type: string
  data: Buffer
}

export interface Call extends StoreCall {
  /** The connection that asked, "system" for HTTP: what a broadcast names as its cause. */
  websocketId: string
  ip: string
  files: readonly UploadedFile[]
}

export type Answer = (call: Call) => unknown
export type Routes = Record<string, Answer>
export type Resource = (cluster: Cluster) => Routes

/** The result of a call that goes on: HTTP sends the events as they come, until the reader leaves. */
export class EventStream {
  constructor(readonly start: (send: (event: string, data: unknown) => void) => () => void) {}
}

export function collection<T extends object = Fields>(row: PlainCollection<T>): Routes {
  return Object.fromEntries(plainRoutes(row).map(({ method, path, answer }) => [`${method} ${path}`, answer]))
}

interface Path {
  segments: string[]
  methods: Map<string, { answer: Answer; names: string[] }>
}

export type Match = { answer: Answer; params: Record<string, string> }

/** Finds the row of a call: a written segment goes before a `:name`, the first segments before the later ones. */
export function createRouter(tables: readonly Routes[]): (method: string, segments: readonly string[]) => Match {
  const paths = new Map<string, Path>()
  for (const [name, answer] of tables.flatMap((table) => Object.entries(table))) {
    const [method = '', path = ''] = name.split(' ')
    const segments = path.split('/')
    const names = segments.filter((segment) => segment.startsWith(':')).map((segment) => segment.slice(1))
    const key = segments.map((segment) => (segment.startsWith(':') ? ':' : segment)).join('/')
    const entry = paths.get(key) ?? { segments: key.split('/'), methods: new Map() }
    if (entry.methods.has(method)) throw new Error(`Two resources answer ${name}`)
    entry.methods.set(method, { answer, names })
    paths.set(key, entry)
  }
  const weight = (path: Path) => path.segments.map((segment) => (segment === ':' ? '1' : '0')).join('')
  const ordered = [...paths.values()].toSorted((a, b) => (weight(a) < weight(b) ? -1 : 1))

  return (method, segments) => {
    const path = ordered.find(
      (entry) =>
        entry.segments.length === segments.length &&
        entry.segments.every((segment, i) => (segment === ':' ? segments[i] !== '' : segment === segments[i])),
    )
    if (!path) throw new ApiError('ROUTE_NOT_FOUND')
    const found = path.methods.get(method)
    if (!found) throw new ApiError('METHOD_NOT_ALLOWED')
    const values = segments.filter((_, i) => path.segments[i] === ':')
    return { answer: found.answer, params: Object.fromEntries(found.names.map((name, i) => [name, values[i]!])) }
  }
}

/** Refuses a record in which one of these is missing or empty. */
export function requireFields(fields: object, names: readonly string[]): void {
  const missing = names.filter((name) => !(fields as Fields)[name])
  if (missing.length > 0) throw new ApiError('INVALID_BODY', { fields: missing })
}
