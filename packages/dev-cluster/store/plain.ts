// The five calls of a plain collection, made from one row:
//
//   plainRoutes({ path: '_system/usergroups', records: store.collection('usergroups'), writes: 'manage_usergroups' })
//
// gives the routes `POST _system/usergroups/search`, `GET`, `PUT` and `DELETE _system/usergroups/:guid` and
// `POST _system/usergroups`, each with an `answer(call)` that returns the result or throws an `ApiError`.

import { ApiError } from '../errors'
import { personOf, requirePermission, type Permission, type UserRecord } from '../rights'
import { search } from '../search'
import { applyMutations } from './mutations'
import type { Collection, Fields, Stored } from '../store'

export interface Call {
  user: UserRecord
  params: Record<string, string>
  query: Record<string, string>
  body: unknown
}

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  /** Below `/api/v1/`; a segment that begins with ":" goes to `params`. */
  path: string
  answer(call: Call): unknown
}

export type PlainCall = 'search' | 'get' | 'post' | 'put' | 'delete'

export interface PlainCollection<T extends object = Fields> {
  path: string
  records: Collection<T>
  /** The calls that exist; all five when left out. */
  calls?: readonly PlainCall[]
  /** Permission that reading, or writing, takes. */
  reads?: Permission
  writes?: Permission
  /** The body of a PUT: single changes, or the whole record. */
  put?: 'mutations' | 'whole'
  /** Another record with the same value in this field refuses a write with this code. */
  unique?: { field: keyof T & string; code: string }
  /** A record as it leaves the cluster: hides secrets, adds what is worked out. Searches see the record so, too. */
  show?(record: Stored<T>): object
  /** What is stored of a new or changed record: checks it, and fills in what the cluster makes itself. */
  accept?(fields: T, call: Call, before?: Stored<T>): T
  /** Runs before a record is removed and may refuse. */
  removing?(record: Stored<T>, call: Call): void
  /** Runs after a write; `after` is missing when the record was removed. */
  wrote?(call: Call, after: Stored<T> | undefined, before: Stored<T> | undefined): void
}

const ALL: readonly PlainCall[] = ['search', 'get', 'post', 'put', 'delete']

export function plainRoutes<T extends object>(row: PlainCollection<T>): Route[] {
  const { path, records, calls = ALL, show, accept, unique } = row
  const shown = (record: Stored<T>): object => (show ? show(record) : record)

  function checked(fields: T, call: Call, before?: Stored<T>): T {
    const accepted = accept ? accept(fields, call, before) : fields
    if (unique) {
      const value = accepted[unique.field]
      const taken = (other: Stored<T>) => (other as T)[unique.field] === value && other._meta.removed === 0
      if (records.all().some((other) => other._meta.guid !== before?._meta.guid && taken(other))) {
        throw new ApiError(unique.code, { fields: [unique.field] })
      }
    }
    return accepted
  }

  const find = (call: Call) => search(show ? records.all().map(show) : records.all(), call.body)
  const one = `${path}/:guid`
  const routes: Record<PlainCall, Route[]> = {
    search: [
      { method: 'POST', path: `${path}/search`, answer: find },
      {
        method: 'GET',
        path: `${path}/search`,
        answer: (call) => find(Object.keys(call.body ?? {}).length > 0 ? call : { ...call, body: { limit: -1 } }),
      },
    ],
    get: [{ method: 'GET', path: one, answer: (call) => shown(records.get(guidOf(call))) }],
    post: [
      {
        method: 'POST',
        path,
        answer(call) {
          const after = records.create(checked(recordIn<T>(call), call))
          row.wrote?.(call, after, undefined)
          return shown(after)
        },
      },
    ],
    put: [
      {
        method: 'PUT',
        path: one,
        answer(call) {
          const before = records.get(guidOf(call))
          const fields = row.put === 'whole' ? recordIn<T>(call) : applyMutations<T>(before, call.body)
          const after = records.replace(guidOf(call), checked(fields, call, before), { by: personOf(call.user) })
          row.wrote?.(call, after, before)
          return shown(after)
        },
      },
    ],
    delete: [
      {
        method: 'DELETE',
        path: one,
        answer(call) {
          const before = records.get(guidOf(call))
          row.removing?.(before, call)
          records.remove(guidOf(call))
          row.wrote?.(call, undefined, before)
          return {}
        },
      },
    ],
  }

  return calls.flatMap((name) => {
    const permission = name === 'search' || name === 'get' ? row.reads : row.writes
    if (!permission) return routes[name]
    return routes[name].map((route) => ({
      ...route,
      answer(call: Call) {
        requirePermission(call.user, permission)
        return route.answer(call)
      },
    }))
  })
}

const guidOf = (call: Call): string => call.params.guid ?? ''

/** The body as one record; anything else is refused. */
export function recordIn<T extends object = Fields>({ body }: { body: unknown }): T {
  if (typeof body !== 'object' || body === null || Array.isArray(body)) {
    throw new ApiError('INVALID_BODY', { reason: 'The body must be a record' })
  }
  return body as T
}
