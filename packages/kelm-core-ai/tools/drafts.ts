import { isOwnAgentAuthor } from '#libs/agent-drafts'
import { flag, guid, guids, needed, oneOf, records } from '../arguments'
import { fieldsOf, guidOf, hashesOf, present, readBlueprint, type Row } from '../cluster/blocks'
import { applyEdits, type PinTypes } from '../edits'
import { Refusal } from '../refusals'
import { AS_AGENT, drop, meant, settle, stage, stagedRows, type Copy } from '../staging'
import { defineTool } from '../tool'
import type { Cluster } from '../workshop'

const PENDING = 'The blueprint; left out, the one in which you staged something last.'

async function pinTypesOf(cluster: Cluster, rows: readonly Row[], more: readonly unknown[] = []): Promise<PinTypes> {
  const types = [...new Set([...rows.map((row) => fieldsOf(row).type), ...more])].filter(Boolean)
  const found = await cluster.read<{ type: string; out_pins?: { id: string; type: string }[] }[]>(
    'POST',
    'blueprintactiontypes/types',
    { body: { types } },
  )
  const byType = new Map(found.map((one) => [one.type, one.out_pins ?? []]))
  return (type, id) => byType.get(type)?.find((pin) => pin.id === id)?.type
}

export const draftTools = [
  defineTool({
    name: 'staged_status',
    description:
      'Lists the unsaved work on a blueprint, whoever it belongs to. `mine`: staged by you, and nobody has changed it since.',
    args: { blueprintGuid: guid(PENDING) },
    async run({ blueprintGuid }, workshop) {
      const blueprint = await meant(workshop, blueprintGuid)
      const { record, rows } = await readBlueprint(workshop.cluster, blueprint)
      workshop.memory.look(blueprint)
      return { blueprint, title: record.title, staged: await stagedRows(workshop, blueprint, rows) }
    },
  }),
  defineTool({
    name: 'build_edit',
    description:
      'Works out small edits into whole blocks for `stage_flow`, without sending anything. Blocks go by the names or guids of `get_flow`.',
    args: {
      blueprintGuid: needed(guid('The blueprint.')),
      edits: needed(
        records(
          'In order, each one of: {"add": name, "type": ..., "set": {...}}, {"set": {...}, "block": ...}, {"wire": "a.out -> b.in"}, {"wire": "5 -> b.in"} for a constant, {"unwire": "a.out -> b.in"}, {"remove": block}.',
        ),
      ),
    },
    async run({ blueprintGuid, edits }, { cluster }) {
      const { rows } = await readBlueprint(cluster, blueprintGuid)
      const added = edits.map(({ type }) => type)
      return { actions: applyEdits(rows, edits, await pinTypesOf(cluster, rows, added)) }
    },
  }),
  defineTool({
    name: 'stage_flow',
    description:
      'Writes blocks as a draft, which appears on the canvas at once. Nothing that runs changes until it is published.',
    acts: 'draft',
    args: {
      blueprintGuid: needed(guid('The blueprint.')),
      actions: needed(
        records('Blocks, as `build_edit` answers them. What is not said of an existing block stays as it is.'),
      ),
      replace_existing_wip: flag(
        "Builds on the operator's own unsaved work; it comes back when the draft is discarded.",
      ),
      accept_strays: flag('Takes blocks that stand far from all others.'),
      open_canvas: flag('Shows the draft to the operator.'),
    },
    async run({ blueprintGuid, actions, open_canvas, ...options }, workshop) {
      const { staged, failed } = await stage(workshop, blueprintGuid, actions as Copy[], options)
      if (open_canvas) await workshop.openCanvas?.(blueprintGuid)
      return { staged, failed }
    },
  }),
  defineTool({
    name: 'arrange_canvas',
    description:
      "Puts a blueprint's blocks in order, as a draft. Blocks with unsaved work of others stay where they are.",
    acts: 'draft',
    args: {
      blueprintGuid: needed(guid('The blueprint.')),
      mode: oneOf(['tidy', 'arrange'], '"tidy" straightens what is there, "arrange" lays everything out anew.'),
    },
    async run({ blueprintGuid, mode = 'tidy' }, workshop) {
      const { cluster, memory } = workshop
      const { rows } = await readBlueprint(cluster, blueprintGuid)
      const drafts = await stagedRows(workshop, blueprintGuid, rows)
      const others = drafts.filter((one) => !one.mine).map((one) => one.guid)
      const scope = present(rows)
        .map(guidOf)
        .filter((block) => !others.includes(block))
      const answer = await cluster.write<{
        positions: object
        frames: object
        skipped_foreign: string[]
        update_hashes?: Record<string, string>
      }>('POST', `blueprintactions/layout/${blueprintGuid}`, {
        ...{ query: { agent: 1 }, body: { mode, ...(others.length > 0 && { scope }) } },
      })
      await memory.addStaged(blueprintGuid, answer.update_hashes ?? {})
      await settle(workshop, blueprintGuid)
      const moved = Object.keys(answer.positions).length + Object.keys(answer.frames).length
      return { moved, left_alone: [...new Set([...others, ...answer.skipped_foreign])] }
    },
  }),
  defineTool({
    name: 'discard_staged',
    description:
      "Ends your draft: the blocks are again as they were before it. The operator's and other people's unsaved work stays.",
    acts: 'draft',
    args: {
      blueprintGuid: guid(PENDING),
      guids: guids("Only these blocks, also when another conversation of the operator's agents staged them."),
      all: flag('Everything that agents of this operator have staged on the blueprint.'),
    },
    async run({ blueprintGuid, guids: named, all }, workshop) {
      const { cluster, memory } = workshop
      const blueprint = await meant(workshop, blueprintGuid)
      const { rows } = await readBlueprint(cluster, blueprint)
      const staged = await stagedRows(workshop, blueprint, rows)
      const username = await cluster.username()
      const isMeant = ({ guid: block, mine, modified_user }: (typeof staged)[number]) =>
        isOwnAgentAuthor(modified_user, username) && (all || (named ? named.includes(block) : mine))
      const meantRows = staged.filter(isMeant).map(({ guid: block }) => rows.find((row) => guidOf(row) === block)!)
      const kept = named?.filter((block) => !meantRows.some((row) => guidOf(row) === block)) ?? []
      if (kept.length > 0) {
        throw new Refusal(
          'Not all of these blocks hold a draft of an agent of this operator, so nothing was discarded.',
          { left_alone: kept },
        )
      }
      if (meantRows.length === 0) return { discarded: [] }

      const before = await memory.replacedIn(blueprint)
      const [built, own] = [true, false].map((isBuilt) =>
        meantRows.filter((row) => Object.hasOwn(before, guidOf(row)) === isBuilt),
      ) as [Row[], Row[]]
      if (own.length > 0) {
        await drop(cluster, blueprint, own.map(guidOf), hashesOf(own))
      }
      if (built.length > 0) {
        const body = built.map(({ _meta }) => ({ ...(before[_meta.guid] as object), _meta }))
        await cluster.write('PUT', 'blueprintactions/bulkunsaved', { query: { guarded: AS_AGENT.guarded }, body })
      }
      const discarded = meantRows.map(guidOf)
      await memory.forget(blueprint, discarded)
      await settle(workshop, blueprint)
      return { discarded }
    },
  }),
]
