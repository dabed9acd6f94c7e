import { messageOf } from '#libs/values'
import { count, guid, needed, text, whole } from '../arguments'
import {
  fieldsOf,
  guidOf,
  isWire,
  namesOf,
  present,
  readBlueprint,
  settingsInWords,
  settingsOf,
  shortened,
  wiresOf,
  type FlowWire,
  type Row,
} from '../cluster/blocks'
import { NoAnswer } from '../cluster/client'
import { defineTool } from '../tool'
import type { Workshop } from '../workshop'

interface Flow {
  title: string
  rows: Row[]
  /** Tells the model when the cluster could not be read, and the flow may be out of date. */
  note?: string
}

/** A flow as it is now; while the cluster gives no answer, as the studio read it last. */
async function readFlow({ cluster, cache, signal }: Workshop, blueprint: string): Promise<Flow> {
  try {
    const { record, rows } = await readBlueprint(cluster, blueprint)
    return { title: record.title, rows: present(rows) }
  } catch (error) {
    const copy = error instanceof NoAnswer && !signal?.aborted ? await cache.get(blueprint) : null
    if (!copy) throw error
    const note = `${messageOf(error)} This is the copy of ${new Date(copy.updated * 1000).toISOString()}.`
    return { title: copy.title, rows: present(copy.actions as Row[]), note }
  }
}

/** Blocks in reading order: top to bottom in columns. */
const inOrder = (rows: readonly Row[]): Row[] => {
  const place = (row: Row) => fieldsOf(row).position ?? [Infinity, Infinity]
  return rows.toSorted((a, b) => place(a)[1] - place(b)[1] || place(a)[0] - place(b)[0])
}

export const flowTools = [
  defineTool({
    name: 'get_flow',
    description:
      'Tells a flow in words: each block by its name, what is set on it, and where its wires lead. The names are those of the source that `bp_pull` writes.',
    args: {
      guid: needed(guid('The blueprint.')),
      offset: whole('How many blocks to pass over.'),
      limit: count('How many blocks at most; 100 when left out.'),
    },
    async run({ guid: blueprint, offset: from = 0, limit = 100 }, workshop) {
      const { title, rows, note } = await readFlow(workshop, blueprint)
      workshop.memory.look(blueprint)
      const names = namesOf(rows)
      const wires = new Map<string, FlowWire[]>()
      for (const wire of wiresOf(rows)) wires.set(wire.from, [...(wires.get(wire.from) ?? []), wire])
      const nameOf = (block: string) => names.get(block) ?? block
      const blocks = inOrder(rows)
        .slice(from, from + limit)
        .map((row) => {
          const block = fieldsOf(row)
          const constants = (block.in_pins ?? []).filter((pin) => pin && !isWire(pin) && pin.value !== undefined)
          const given = Object.fromEntries(constants.map((pin) => [String(pin.in_id), pin.value]))
          const set = { ...settingsInWords(block), ...given }
          return {
            name: nameOf(guidOf(row)),
            guid: guidOf(row),
            type: block.type,
            ...(Object.keys(set).length > 0 && { set }),
            wires: (wires.get(guidOf(row)) ?? []).map(({ out_id, to, in_id }) => `${out_id} -> ${nameOf(to)}.${in_id}`),
            ...(row.unsaved && { draft_of: row.unsaved.modified_user }),
          }
        })
      const next = from + limit
      return {
        title,
        total: rows.length,
        blocks,
        ...(next < rows.length && { next_offset: next }),
        ...(note && { note }),
      }
    },
  }),
  defineTool({
    name: 'flow_wiring',
    description: 'Lists the wires of a flow by the guids of their blocks, or only those of one block.',
    args: { guid: needed(guid('The blueprint.')), actionGuid: guid('Only the wires at this block.') },
    async run({ guid: blueprint, actionGuid }, workshop) {
      const { rows, note } = await readFlow(workshop, blueprint)
      const wires = wiresOf(rows).filter(({ from, to }) => !actionGuid || from === actionGuid || to === actionGuid)
      return { wires, ...(note && { note }) }
    },
  }),
  defineTool({
    name: 'find_examples',
    description: 'Shows how blocks of a type are used on this cluster: their settings and what they are wired to.',
    args: {
      type: needed(text('The type, as `search_blocks` names it.')),
      limit: count('How many at most; 5 when left out.'),
    },
    async run({ type, limit = 5 }, { cache }) {
      const examples: object[] = []
      for (const { guid: blueprint, title, types } of (await cache.digests()).values()) {
        if (examples.length >= limit) break
        if (!types.includes(type)) continue
        const rows = present(((await cache.get(blueprint))?.actions ?? []) as Row[])
        const typeOf = new Map(rows.map((row) => [guidOf(row), fieldsOf(row).type]))
        const wires = wiresOf(rows)
        // One example of each blueprint, since its blocks of a type are mostly alike.
        const row = rows.find((one) => fieldsOf(one).type === type)
        if (!row) continue
        const [ins, outs] = [
          wires
            .filter(({ to }) => to === guidOf(row))
            .map((one) => `${typeOf.get(one.from)}.${one.out_id} -> ${one.in_id}`),
          wires
            .filter(({ from }) => from === guidOf(row))
            .map((one) => `${one.out_id} -> ${typeOf.get(one.to)}.${one.in_id}`),
        ]
        examples.push({
          blueprint,
          title,
          guid: guidOf(row),
          set: shortened(settingsOf(fieldsOf(row)), 1500),
          ins,
          outs,
        })
      }
      return { examples }
    },
  }),
  defineTool({
    name: 'recent_changes',
    description: 'Tells what was published lately, by whom, and with which message.',
    args: {
      hours: whole('How far back; 24 when left out.'),
      blueprintGuid: guid('Only changes of this blueprint.'),
    },
    async run({ hours = 24, blueprintGuid }, { cluster }) {
      const since = Math.floor(Date.now() / 1000) - hours * 3600
      const filter = [
        { range: { '_meta.created': { gte: since } } },
        ...(blueprintGuid ? [{ term: { 'blueprint_guid.keyword': { value: blueprintGuid } } }] : []),
      ]
      const body = { bool: { filter }, sort: { '_meta.created': 'desc' }, limit: 50, include_hits: true }
      const { hits, results } = await cluster.read<{ hits: number; results: Change[] }>(
        'POST',
        'blueprintchanges/search',
        { body },
      )
      const changes = results.map((one) => ({
        at: new Date(one._meta.created * 1000).toISOString(),
        blueprint: one.blueprint_guid,
        title: one.blueprint_title,
        type: one.type,
        message: one.message,
        by: one.created_by?.user?.username,
        created: one.actions_created,
        modified: one.actions_modified,
        removed: one.actions_deleted,
      }))
      return { changes, total: hits }
    },
  }),
]

interface Change {
  _meta: { created: number }
  blueprint_guid: string
  blueprint_title: string
  type: string
  message: string
  created_by?: { user?: { username?: string } }
  actions_created: number
  actions_modified: number
  actions_deleted: number
}
