// What was done to the first documents since they were made. It is told backwards: from how a document is now, each step
// leads to how it was before.

import type { Blueprint } from '../blueprints/records'
import type { User } from '../resources/users'
import { personOf } from '../rights'
import type { Fields, Store, Stored } from '../store'
import { revisionOf, type Revision } from '../store/revisions'

/** Fields as they were before a change; one that is undefined wasn't there yet. */
type Before = (now: Fields) => Fields

const cheaper = (price: unknown) => Math.round(Number(price) * 90) / 100

const PAST: Readonly<Record<string, readonly Before[]>> = {
  products: [
    ({ price }) => ({ price: cheaper(price) }),
    () => ({ note: 'Leaves the range in spring' }),
    ({ labels }) => ({ labels: (labels as string[]).slice(1) }),
    () => ({ brand: undefined }),
  ],
  invoices: [
    ({ paid }) => ({ paid: !paid }),
    ({ address }) => ({ address: { ...(address as object), street: 'Kade 100' } }),
    ({ total }) => ({ total: cheaper(total), note: 'Waits for a call' }),
  ],
  customers: [() => ({ language: 'en' })],
}
/** One in so many documents was removed by mistake, and brought back. */
const MISTAKES = 10

export const hasHistory = (storage: string): boolean => Object.hasOwn(PAST, storage)

/** The newest first. */
export function historyOf(store: Store, { _meta, ...fields }: Stored): Revision[] {
  const random = store.random(`history ${_meta.guid}`)
  const people = store.collection<User>('users').all().slice(0, 3).map(personOf)
  const blueprint = store
    .collection<Blueprint>('blueprints')
    .all()
    .find(({ title }) => title === 'Stock sync')
  const authors = [...people, ...(blueprint ? [{ firstname: 'BLUEPRINT', lastname: blueprint._meta.guid }] : [])]

  const steps: Pick<Revision, 'action' | 'changes_count' | 'changes_json'>[] = []
  const moved = (action: Revision['action']) => steps.push({ action, changes_count: 0, changes_json: '{}' })
  if (_meta.removed) moved('removed')
  if (random.int(1, MISTAKES) === 1) {
    moved('restored')
    moved('removed')
  }
  let now: Fields = fields
  for (const before of PAST[_meta.storage] ?? []) {
    const earlier = { ...now, ...before(now) }
    steps.push({ action: 'updated', ...revisionOf(earlier, now, new Set()) })
    now = earlier
  }
  steps.push({ action: 'created', ...revisionOf({}, now, new Set()) })

  const pace = (_meta.updated - _meta.created) / (steps.length - 1)
  return steps.map((step, i) => {
    const created = Math.round(_meta.updated - i * pace)
    return { _meta: { guid: random.guid(), created }, executed: created * 1000, user: random.pick(authors), ...step }
  })
}
