/*
 * Turns the raw revisions of a document into a list of who changed which field, from what to what.
 * Authors are settled first, with at most one search for all revisions together, and come back as
 * a function that then names the author of each revision. Old and new values pass through `told`
 * before they are handed out. The order of the revisions is kept.
 */
import { guidOf, type Blueprint } from '../cluster/blocks'
import type { Cluster } from '../workshop'
import { told } from './told'

/** A change of a document, as the cluster keeps it. */
export interface Revision {
  executed: number
  user?: { firstname?: string; lastname?: string; name?: string; username?: string }
  action?: string
  changes_json?: string | null
}

/** Who made each change. A blueprint is named by its title. */
async function authorsOf(cluster: Cluster, revisions: readonly Revision[]): Promise<(one: Revision) => string> {
  // Such a revision carries the blueprint's guid in `lastname`, which is why that is collected
  // below and looked up again for the title.
  const isBlueprint = ({ user }: Revision) => user?.firstname === 'BLUEPRINT'
  const guids = [...new Set(revisions.filter(isBlueprint).map(({ user }) => user!.lastname))]
  const body = { bool: { filter: [{ terms: { '_meta.guid.keyword': guids } }] }, fields: ['title'], limit: -1 }
  const found = guids.length > 0 ? await cluster.read<Blueprint[]>('POST', 'blueprints/search', { body }) : []
  const titles = new Map(found.map((one) => [guidOf(one as never), one.title]))
  return (one) => {
    if (isBlueprint(one)) return `Blueprint ${titles.get(one.user!.lastname!) ?? 'that is gone'}`
    return one.user?.name ?? one.user?.username ?? ''
  }
}

function changesIn({ changes_json }: Revision) {
  // A revision without recorded changes gives an empty list.
  const changes = JSON.parse(changes_json ?? '{}') as Record<string, { old?: unknown; new?: unknown }>
  return Object.entries(changes).map(([field, change]) => {
    // `told` is given a record, so each value goes in under its field's name and is read back from
    // there.
    const [before, after] = [change.old, change.new].map((value) => told({ [field]: value }) as Record<string, unknown>)
    return { field, old: before![field], new: after![field] }
  })
}

/** The changes in words, each with who made it. */
export async function historyTold(cluster: Cluster, revisions: readonly Revision[]) {
  const authorOf = await authorsOf(cluster, revisions)
  return revisions.map((one) => ({
    at: one.executed,
    executed: one.executed,
    user: authorOf(one),
    action: one.action ?? 'updated',
    changes: changesIn(one),
  }))
}
