import { isOwnAgentAuthor } from '#libs/agent-drafts'
import { flag, guid, guids, needed, oneOf, records } from '../arguments'
import { fieldsOf, guidOf, hashesOf, namesOf, present, readBlueprint, type Row } from '../cluster/blocks'
import { applyEdits, type PinTypes } from '../edits'
import { Refusal } from '../refusals'
import {
  blocksOf,
  endDrafts,
  keepGround,
  meant,
  settle,
  stage,
  stagedRows,
  type Copy,
  type StagedRow,
} from '../staging'
import { defineTool } from '../tool'
import type { Cluster } from '../workshop'
import { faultsIn } from './block-types'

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

/** The faults in drafts that the cluster has taken all the same, as a wire to a pin that isn't there. */
async function faultsOfDraft(cluster: Cluster, blueprint: string, staged: readonly string[]): Promise<string[]> {
  const { rows } = await readBlueprint(cluster, blueprint)
  const names = namesOf(rows)
  const drafts = rows.filter((row) => row.unsaved && !row.unsaved.is_removed && staged.includes(guidOf(row)))
  const blocks = drafts.map((row) => ({ ...row.unsaved, _meta: row._meta }))
  const { errors, warnings } = await faultsIn(cluster, blocks)
  // Pins and markup of a component are worked out by the editor.
  const unbuilt = drafts
    .filter(({ unsaved }) => String(unsaved!.type).startsWith('component_') && !unsaved!.html)
    .map((row) => `${guidOf(row)}: has no markup until somebody changes this component in the studio`)
  return [...errors, ...warnings, ...unbuilt].map((line) =>
    line.replace(/^[a-f0-9]{64}[a-z]\d\d/, (block) => names.get(block) ?? block),
  )
}

export const draftTools = [
  defineTool({
    name: 'staged_status',
    description:
      'Lists the unsaved work on a blueprint, whoever it belongs to. `mine`: staged by you, and nobody has changed it since. `taken`: staged by you, and published, discarded or changed by somebody else since.',
    args: { blueprintGuid: guid(PENDING) },
    async run({ blueprintGuid }, workshop) {
      const blueprint = await meant(workshop, blueprintGuid)
      const { record, rows } = await readBlueprint(workshop.cluster, blueprint)
      const staged = await stagedRows(workshop, blueprint, rows)
      const [ours, now] = [await workshop.memory.staged(blueprint), hashesOf(rows)]
      const taken = Object.keys(ours).filter((block) => now[block] !== ours[block])
      workshop.memory.look(blueprint)
      return { blueprint, title: record.title, staged, ...(taken.length > 0 && { taken }) }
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
      const typeOfPin = await pinTypesOf(cluster, rows, added)
      const warnings = new Set<string>()
      const actions = applyEdits(rows, edits, (type, pin) => {
        const found = typeOfPin(type, pin)
        // Pins that an author adds one by one are known to the canvas alone.
        if (!found && !/_extended_\d+$|^foreach-/.test(pin))
          warnings.add(
            `Nothing says that this ${type} has an out-pin ${pin}. Does a field or pin have to be set first?`,
          )
        return found
      })
      return { actions, ...(warnings.size > 0 && { warnings: [...warnings] }) }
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
      // The draft stands; a check that fails is no failure of it.
      const warnings = await faultsOfDraft(workshop.cluster, blueprintGuid, staged).catch(() => [])
      return { staged, failed, ...(warnings.length > 0 && { warnings }) }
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
      await keepGround(
        workshop,
        blueprintGuid,
        rows.filter((row) => scope.includes(guidOf(row))),
      )
      const answer = await cluster.write<{
        positions: object
        frames: object
        skipped_foreign: string[]
        update_hashes?: Record<string, string>
      }>('POST', `blueprintactions/layout/${blueprintGuid}`, {
        query: { agent: 1 },
        body: { mode, ...(others.length > 0 && { scope }) },
        expects: 'positions',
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
      "Ends your draft: the blocks are again as they were before it. What is published stays published. The operator's and other people's unsaved work stays.",
    acts: 'draft',
    args: {
      blueprintGuid: guid(PENDING),
      guids: guids("Only these blocks, also when another conversation of the operator's agents staged them."),
      all: flag('Everything that agents of this operator have staged on the blueprint.'),
    },
    async run({ blueprintGuid, guids: named, all }, workshop) {
      const { cluster, isConversation } = workshop
      const blueprint = await meant(workshop, blueprintGuid)
      const { rows } = await readBlueprint(cluster, blueprint)
      const staged = await stagedRows(workshop, blueprint, rows)
      const username = await cluster.username()
      const isMeant = ({ guid: block, mine, modified_user }: StagedRow) =>
        isOwnAgentAuthor(modified_user, username) && (all || (named ? named.includes(block) : mine))
      const { blocks, missing } = blocksOf(rows, staged.filter(isMeant), named)
      if (missing.length > 0) {
        throw new Refusal(
          'Not all of these blocks hold a draft of an agent of this operator, so nothing was discarded.',
          { left_alone: missing },
        )
      }
      if (blocks.length === 0) {
        const ofAgents = staged.filter((one) => isOwnAgentAuthor(one.modified_user, username))
        const note =
          ofAgents.length > 0
            ? `None of the drafts here is yours as you left it. ${isConversation ? 'The operator can discard them.' : '`all` or `guids` ends those of other agents, too.'}`
            : 'There is no draft of yours here. What is published stays: to take it back, stage the blocks as they were.'
        return { discarded: [], note }
      }

      return { discarded: await endDrafts(workshop, blueprint, { rows: blocks, all }) }
    },
  }),
]
