// Drafts: whose they are, and how new ones are written.

import { isDeepStrictEqual } from 'node:util'
import { isOwnAgentAuthor } from '#libs/agent-drafts'
import { GUID } from '#libs/blueprint-guid'
import { placedRows, STRAY, strays } from './canvas'
import {
  fieldsOf,
  guidOf,
  hashesOf,
  namesOf,
  readBlueprint,
  readRows,
  type Blueprint,
  type Fields,
  type Row,
  type Wire,
} from './cluster/blocks'
import { ClusterError, NoAnswer } from './cluster/client'
import type { FindSent } from './memory'
import { Refusal, refusalAfter } from './refusals'
import { lookAgain, type Cluster, type Workshop } from './workshop'

/** In the query of a write: the draft is the agent's, and nothing is written over what changed since it was read. */
export const AS_AGENT = { agent: 1, guarded: 1 }

export interface StagedRow {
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
  const username = await cluster.username()
  const ofAgents = rows.filter(({ unsaved }) => isOwnAgentAuthor(unsaved?.modified_user, username))
  // What a write without an answer has left is known from here on by its hash.
  const arrived = await memory.arrived(ofAgents, cluster)
  if (arrived.length > 0) await memory.addStaged(blueprint, hashesOf(arrived))
  const hashes = await memory.staged(blueprint)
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

/** Whether a draft is the operator's work, made by hand or by an agent for them. */
export const isOfOperator = (author: string, username: string): boolean =>
  author === username || isOwnAgentAuthor(author, username)

/**
 * Drafts of other agents of the operator, as the Assistant's, which await a yes to what they hold now. Outside agents may
 * neither publish them nor build on them.
 */
export const reserved = ({ isConversation }: Workshop, drafts: readonly StagedRow[], username: string): StagedRow[] =>
  drafts.filter(({ mine, modified_user }) => !isConversation && !mine && isOwnAgentAuthor(modified_user, username))

/** The blocks of these drafts, and which of the named ones are not among them. */
export function blocksOf(rows: readonly Row[], drafts: readonly StagedRow[], named: readonly string[] = []) {
  const guids = new Set(drafts.map(({ guid }) => guid))
  return {
    blocks: rows.filter((row) => guids.has(guidOf(row))),
    missing: named.filter((guid) => !guids.has(guid)),
  }
}

/** How an answer names drafts that it left as they are. */
export const leftAlone = (drafts: readonly StagedRow[]) => ({
  left_alone: drafts.map(({ guid, name, modified_user }) => ({ guid, name, modified_user })),
})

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
  {
    touched,
    mayReplace,
    argument,
  }: {
    touched: readonly Row[]
    mayReplace?: boolean
    /** By which the caller can ask for it; null: they can't. */
    argument: string | null
  },
): Promise<void> {
  const username = await workshop.cluster.username()
  const others = (await stagedRows(workshop, blueprint, touched)).filter(({ mine }) => !mine)
  const foreign = others.filter(({ modified_user }) => !isOfOperator(modified_user, username))
  if (foreign.length > 0) {
    const why = 'Somebody else has unsaved work on these blocks, so nothing was staged. Leave them as they are.'
    throw new Refusal(why, leftAlone(foreign))
  }
  const ofAgents = reserved(workshop, others, username)
  if (ofAgents.length > 0) {
    const why =
      'Another agent of the operator has a draft on these blocks, so nothing was staged. Leave them as they are until the operator has published or discarded it.'
    throw new Refusal(why, leftAlone(ofAgents))
  }
  if (others.length > 0 && !mayReplace) {
    const why = others.every(({ modified_user }) => modified_user !== username)
      ? 'There is a draft on these blocks already, of another agent of the operator or of yours from before, so nothing was staged. Ask the operator to publish or discard it'
      : 'The operator has unsaved work on these blocks, so nothing was staged. Ask them to save it'
    const next = argument ? `, or with their yes pass \`${argument}\` true to build on it.` : '.'
    throw new Refusal(why + next, leftAlone(others))
  }
  await keepGround(workshop, blueprint, touched)
}

/** Keeps the unsaved work that a draft is about to replace. */
export async function keepGround(
  { cluster, memory }: Workshop,
  blueprint: string,
  touched: readonly Row[],
): Promise<void> {
  const [username, hashes] = await Promise.all([cluster.username(), memory.staged(blueprint)])
  const isOfAgent = ({ unsaved }: Row) => isOwnAgentAuthor(unsaved?.modified_user, username)
  // A draft stays built on whatever it was built on first.
  const begun = touched.filter((row) => hashes[guidOf(row)] !== row._meta.update_hash)
  const drafts = (rows: readonly Row[], of: (row: Row) => Fields | undefined) =>
    Object.fromEntries(rows.map((row) => [guidOf(row), of(row) ?? null]))
  await memory.ofAgents
    .change(
      blueprint,
      drafts(begun, (row) => (isOfAgent(row) ? row.unsaved : undefined)),
    )
    .catch(() => {})
  const byHand = touched.filter((row) => !isOfAgent(row))
  await memory.byHand
    .change(
      blueprint,
      drafts(byHand, (row) => row.unsaved),
    )
    .catch(() => {
      if (byHand.some(({ unsaved }) => unsaved))
        throw new Refusal("The operator's unsaved work could not be kept on this machine, so nothing was staged.")
    })
}

/** Notes a write without an answer, which may stand on the cluster or not. */
export const inDoubt =
  ({ memory }: Workshop, blocks: readonly string[], findSent: FindSent) =>
  (error: unknown): never => {
    if (error instanceof NoAnswer && error.mayHaveDone) memory.doubt(blocks, findSent)
    throw error
  }

const OF_THE_CLUSTER = { _meta: undefined, modified_user: undefined, is_created: undefined, searchresults: undefined }
/** What an author has said of a block, as it comes back from the cluster. */
const said = (block: Fields): unknown => JSON.parse(JSON.stringify({ ...block, ...OF_THE_CLUSTER }))

interface Written {
  update_hashes?: Record<string, string>
  failed?: Record<string, string>
}

interface StageOptions {
  replace_existing_wip?: boolean
  accept_strays?: boolean
}

/** A block as a tool hands it over. A new one has a name in place of a guid, so that wires can lead to it. */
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
    touched,
    argument: workshop.isConversation ? null : 'replace_existing_wip',
    mayReplace: options.replace_existing_wip,
  })
  if (!options.accept_strays) refuseStrays(rows, copies, keyOf)

  const username = await cluster.username()
  const guids = new Map<string, string>()
  const hashes = new Map(Object.entries(hashesOf(rows)))
  let sent = new Map<string, Fields>()
  async function write(): Promise<Written> {
    for (const [i, copy] of copies.entries()) {
      const key = keyOf(copy, i)
      if (known.has(key)) continue
      const body = { ...bare(copy, record), blueprint_guid: blueprint }
      const { _meta } = await cluster.write<Row>('POST', 'blueprintactions', {
        query: AS_AGENT,
        body,
        expects: '_meta',
      })
      guids.set(key, _meta.guid)
      hashes.set(_meta.guid, _meta.update_hash)
    }
    const wired = (pins: Wire[] = []) =>
      pins.map((pin) => (guids.has(pin.action_guid ?? '') ? { ...pin, action_guid: guids.get(pin.action_guid!) } : pin))
    const body = copies.map((copy, i) => {
      const guid = guids.get(keyOf(copy, i)) ?? keyOf(copy, i)
      const before = known.get(guid)
      // Fields that the copy leaves out keep their values.
      const { _meta, modified_user, ...fields } = { ...(before ? fieldsOf(before) : bare(copy, record)), ...copy }
      return {
        ...fields,
        // A copy may name another, and would move there.
        blueprint_guid: blueprint,
        in_pins: wired(fields.in_pins),
        out_pins: wired(fields.out_pins),
        // An agent's draft without a signature ends where it equals the saved block again.
        modified_user: isOwnAgentAuthor(modified_user, username) ? undefined : modified_user,
        _meta: { guid, update_hash: _meta?.update_hash ?? hashes.get(guid) },
      }
    })
    sent = new Map(body.map((block) => [block._meta.guid, block]))
    return cluster.write('PUT', 'blueprintactions/bulkunsaved', { query: AS_AGENT, body, expects: 'updated' })
  }

  const { update_hashes = {}, failed = {} } = await write().catch(async (error: unknown) => {
    // Blocks without their wires are of no use to anybody.
    if (error instanceof ClusterError && guids.size > 0)
      await drop(cluster, blueprint, [...guids.values()]).catch(() => {})
    const isSent = (row: Row) => isDeepStrictEqual(said(row.unsaved!), said(sent.get(guidOf(row))!))
    return inDoubt(workshop, [...sent.keys()], async (drafts) => drafts.filter(isSent))(error)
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
    query: { agent: 1 },
    body: { unpositioned: true },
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

/**
 * Ends drafts of the operator's agents: what each was built on comes back. With `all` that is what the operator had
 * made by hand, however many agents have built on it since.
 */
export async function endDrafts(
  workshop: Workshop,
  blueprint: string,
  { rows, all = false }: { rows: readonly Row[]; all?: boolean },
): Promise<string[]> {
  const { cluster, memory } = workshop
  const [ofAgents, byHand, hashes, username] = await Promise.all([
    memory.ofAgents.read(blueprint),
    memory.byHand.read(blueprint),
    memory.staged(blueprint),
    cluster.username(),
  ])
  const onAgents = rows.filter((row) => !all && hashes[guidOf(row)] === row._meta.update_hash && ofAgents[guidOf(row)])
  // Other conversations go on meanwhile, so what lies beneath is looked up once.
  const back = rows.flatMap((row) => {
    const beneath = (onAgents.includes(row) ? ofAgents : byHand)[guidOf(row)]
    // Somebody else may have been signed in on this device before.
    const isOwn = isOfOperator(beneath?.modified_user ?? '', username)
    return isOwn ? [{ ...beneath, _meta: row._meta }] : []
  })
  const given = new Set(back.map(({ _meta }) => _meta))
  const plain = rows.filter(({ _meta }) => !given.has(_meta))
  const forget = (ended: readonly Row[]) =>
    memory.forget(blueprint, ended.map(guidOf), ended.filter((row) => onAgents.includes(row)).map(guidOf))
  if (plain.length > 0) {
    await drop(cluster, blueprint, plain.map(guidOf), hashesOf(plain))
    // The cluster's answer to this is empty, so only a look tells it from that of a proxy in between.
    const hashesNow = hashesOf(await readRows(cluster, blueprint).catch(() => []))
    if (plain.some((row) => hashesNow[guidOf(row)] === row._meta.update_hash))
      throw new NoAnswer('The cluster gives no answer.', true)
    await forget(plain)
  }
  if (back.length > 0) {
    const write = cluster.write('PUT', 'blueprintactions/bulkunsaved', {
      query: { guarded: AS_AGENT.guarded },
      body: back,
      expects: 'updated',
    })
    await write.catch((error: unknown) => {
      if (plain.length === 0) throw error
      const discarded = plain.map(guidOf)
      throw refusalAfter('Only a part of the draft was discarded: see `discarded`.', { discarded }, error)
    })
    await forget(rows.filter((row) => !plain.includes(row)))
  }
  await settle(workshop, blueprint)
  return rows.map(guidOf)
}

/** Ends drafts of the agent; `expected` holds the cluster to what was read of them. */
export const drop = (cluster: Cluster, blueprint: string, guids?: string[], expected?: Record<string, string>) =>
  cluster.write('DELETE', `blueprintactions/unsaved/${blueprint}`, {
    query: { agent: 1 },
    body: { user: 'me', guids, expected_update_hashes: expected },
  })
