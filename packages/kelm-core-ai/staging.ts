// Drafts: whose they are, and how new ones are written.

import { isOwnAgentAuthor } from '#libs/agent-drafts'
import { GUID } from './arguments'
import { placedRows, STRAY, strays } from './canvas'
import {
  fieldsOf,
  guidOf,
  hashesOf,
  namesOf,
  readBlueprint,
  type Blueprint,
  type Fields,
  type Row,
  type Wire,
} from './cluster/blocks'
import { ClusterError } from './cluster/client'
import { Refusal } from './refusals'
import { lookAgain, type Cluster, type Workshop } from './workshop'

/** In the query of a write: the draft is the agent's, and nothing is written over what has changed since it was read. */
export const AS_AGENT = { agent: 1, guarded: 1 }

interface StagedRow {
  guid: string
  name: string
  type: unknown
  /** Staged by this set of tools, and nobody has written over it since. */
  mine: boolean
  modified_user: string
  is_created: boolean
  is_removed: boolean
}

export async function stagedRows(
  { cluster, memory }: Workshop,
  blueprint: string,
  rows: readonly Row[],
): Promise<StagedRow[]> {
  const [username, hashes] = await Promise.all([cluster.username(), memory.staged(blueprint)])
  const names = namesOf(rows)
  return rows.flatMap((row) => {
    const { _meta, type, unsaved } = row
    if (!unsaved) return []
    const { modified_user = '', is_created = false, is_removed = false } = unsaved
    const mine = isOwnAgentAuthor(modified_user, username) && hashes[_meta.guid] === _meta.update_hash
    const name = names.get(_meta.guid)!
    return [{ guid: _meta.guid, name, type: unsaved.type ?? type, mine, modified_user, is_created, is_removed }]
  })
}

/** The blueprint that a call means: the one it names, else the one in which something was staged last. */
export async function meant({ memory }: Workshop, blueprint: string | undefined): Promise<string> {
  const pending = blueprint ?? (await memory.pending())
  if (!pending) throw new Refusal('Nothing is staged by you. Say which blueprint you mean: pass `blueprintGuid`.')
  return pending
}

/**
 * Refuses to write over unsaved work of somebody else. Work of the operator, by hand or by another agent, may be built
 * on when that is asked for; it is kept, and comes back when the draft is discarded.
 */
export async function claim(
  workshop: Workshop,
  blueprint: string,
  { touched, mayReplace, argument }: { touched: readonly Row[]; mayReplace?: boolean; argument: string },
): Promise<void> {
  const username = await workshop.cluster.username()
  const others = (await stagedRows(workshop, blueprint, touched)).filter(({ mine }) => !mine)
  const told = (drafts: readonly StagedRow[]) => ({
    left_alone: drafts.map(({ guid, name, modified_user }) => ({ guid, name, modified_user })),
  })
  const isOfOperator = (author: string) => author === username || isOwnAgentAuthor(author, username)
  const foreign = others.filter(({ modified_user }) => !isOfOperator(modified_user))
  if (foreign.length > 0) {
    const why = 'Somebody else has unsaved work on these blocks, so nothing was staged. Leave them as they are.'
    throw new Refusal(why, told(foreign))
  }
  if (others.length > 0 && !mayReplace) {
    const why = `The operator has unsaved work on these blocks, so nothing was staged. Ask them to save it, or pass \`${argument}\` true to build on it.`
    throw new Refusal(why, told(others))
  }
  const hashes = await workshop.memory.staged(blueprint)
  // A draft stays built on whatever it was built on first.
  const begun = touched.filter((row) => hashes[guidOf(row)] !== row._meta.update_hash)
  await workshop.memory.setReplaced(
    blueprint,
    Object.fromEntries(begun.map((row) => [guidOf(row), row.unsaved ?? null])),
  )
}

interface Written {
  update_hashes?: Record<string, string>
  failed?: Record<string, string>
}

interface StageOptions {
  replace_existing_wip?: boolean
  accept_strays?: boolean
}

/** A block as a tool hands it over. A new one has a name of its own in place of a guid, by which wires can lead to it. */
export type Copy = Fields & { _meta?: { guid?: string; update_hash?: string } }

interface Staging {
  staged: string[]
  failed: Record<string, string>
}

export async function stage(
  workshop: Workshop,
  blueprint: string,
  copies: readonly Copy[],
  options: StageOptions = {},
): Promise<Staging> {
  const { cluster, memory } = workshop
  const { record, rows } = await readBlueprint(cluster, blueprint)
  const known = new Map(rows.map((row) => [guidOf(row), row]))
  const keyOf = ({ _meta }: Copy, i: number) => _meta?.guid ?? `new:${i}`
  const unknown = copies.map(keyOf).filter((key) => GUID.test(key) && !known.has(key))
  if (unknown.length > 0) throw new Refusal('These blocks are not in this blueprint.', { unknown })

  const touched = copies.flatMap((copy, i) => known.get(keyOf(copy, i)) ?? [])
  await claim(workshop, blueprint, {
    ...{ touched, argument: 'replace_existing_wip' },
    mayReplace: options.replace_existing_wip,
  })
  if (!options.accept_strays) refuseStrays(rows, copies, keyOf)

  const username = await cluster.username()
  const guids = new Map<string, string>()
  const hashes = new Map(Object.entries(hashesOf(rows)))
  async function write(): Promise<Written> {
    for (const [i, copy] of copies.entries()) {
      const key = keyOf(copy, i)
      if (known.has(key)) continue
      const body = { ...bare(copy, record), blueprint_guid: blueprint }
      const { _meta } = await cluster.write<Row>('POST', 'blueprintactions', { query: AS_AGENT, body })
      guids.set(key, _meta.guid)
      hashes.set(_meta.guid, _meta.update_hash)
    }
    const wired = (pins: Wire[] = []) =>
      pins.map((pin) => (guids.has(pin.action_guid ?? '') ? { ...pin, action_guid: guids.get(pin.action_guid!) } : pin))
    const body = copies.map((copy, i) => {
      const guid = guids.get(keyOf(copy, i)) ?? keyOf(copy, i)
      const before = known.get(guid)
      // What is not said of a block stays as it is.
      const { _meta, modified_user, ...fields } = { ...(before ? fieldsOf(before) : bare(copy, record)), ...copy }
      return {
        ...fields,
        ...{ in_pins: wired(fields.in_pins), out_pins: wired(fields.out_pins) },
        // An agent's draft without a signature ends where it equals the saved block again.
        modified_user: isOwnAgentAuthor(modified_user, username) ? undefined : modified_user,
        _meta: { guid, update_hash: _meta?.update_hash ?? hashes.get(guid) },
      }
    })
    return cluster.write('PUT', 'blueprintactions/bulkunsaved', { query: AS_AGENT, body })
  }

  const { update_hashes = {}, failed = {} } = await write().catch(async (error: unknown) => {
    // Blocks without their wires are of no use to anybody.
    if (error instanceof ClusterError && guids.size > 0)
      await drop(cluster, blueprint, [...guids.values()]).catch(() => {})
    throw error
  })
  await memory.addStaged(blueprint, update_hashes)
  await settle(workshop, blueprint, guids.values())
  return { staged: Object.keys(update_hashes), failed }
}

/**
 * What follows a staging: new blocks without a place get one beside what they are wired to, and the copy on the disk is
 * made anew. The work is done by then, so what fails here is no failure of it.
 */
export async function settle(workshop: Workshop, blueprint: string, created: Iterable<string> = []): Promise<void> {
  const own = new Set(created)
  if (own.size > 0) await placeNew(workshop, blueprint, own).catch(() => {})
  await lookAgain(workshop, blueprint).catch(() => {})
}

async function placeNew({ cluster, memory }: Workshop, blueprint: string, own: ReadonlySet<string>): Promise<void> {
  const { update_hashes = {} } = await cluster.write<Written>('POST', `blueprintactions/layout/${blueprint}`, {
    ...{ query: { agent: 1 }, body: { unpositioned: true } },
  })
  const placed = Object.entries(update_hashes).filter(([guid]) => own.has(guid))
  await memory.addStaged(blueprint, Object.fromEntries(placed))
}

const bare = ({ _meta, ...copy }: Copy, { active }: Blueprint): Fields => ({
  active,
  ...copy,
  in_pins: [],
  out_pins: [],
})

function refuseStrays(rows: readonly Row[], copies: readonly Copy[], keyOf: (copy: Copy, i: number) => string): void {
  const changed = copies.flatMap((copy, i) =>
    copy.position && !copy.is_removed ? [{ name: keyOf(copy, i), position: copy.position }] : [],
  )
  const others = placedRows(rows).filter(({ name }) => !changed.some((one) => one.name === name))
  const lost = strays(changed, [...others, ...changed])
  if (lost.length > 0) throw new Refusal(STRAY, { strays: lost.map(({ name }) => name) })
}

/**
 * Drafts that have to be published with these, or a wire would lead nowhere: new blocks at the other end, and blocks
 * that let go of one that is removed.
 */
export function tornFrom(rows: readonly Row[], chosen: readonly Row[]): Row[] {
  const others = rows.filter((row) => row.unsaved && !chosen.includes(row))
  const linked = (block: Fields) => [...(block.in_pins ?? []), ...(block.out_pins ?? [])].map((pin) => pin?.action_guid)
  const goes = (row: Row) => row.unsaved?.is_removed === true
  const reached = new Set(chosen.filter((row) => !goes(row)).flatMap((row) => linked(fieldsOf(row))))
  const removed = new Set(chosen.filter(goes).map(guidOf))
  return others.filter((row) =>
    row.unsaved!.is_created ? reached.has(guidOf(row)) : linked(row).some((guid) => removed.has(guid ?? '')),
  )
}

/** Ends drafts of the agent; `expected` holds the cluster to what was read of them. */
export const drop = (cluster: Cluster, blueprint: string, guids?: string[], expected?: Record<string, string>) =>
  cluster.write('DELETE', `blueprintactions/unsaved/${blueprint}`, {
    ...{ query: { agent: 1 }, body: { user: 'me', guids, expected_update_hashes: expected } },
  })
