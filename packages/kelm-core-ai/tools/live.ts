import { isDeepStrictEqual } from 'node:util'
import { infoOf, isNewInfo } from '#libs/blueprint-info'
import { fields, flag, guid, guids, needed, records, text } from '../arguments'
import { covering, strayRows } from '../canvas'
import {
  fieldsOf,
  guidOf,
  hashesOf,
  namesOf,
  readBlueprint,
  readCallers,
  type Blueprint,
  type Fields,
  type Row,
} from '../cluster/blocks'
import { ClusterError } from '../cluster/client'
import { applyEdits } from '../edits'
import { Refusal, refusalOf } from '../refusals'
import {
  blocksOf,
  endDrafts,
  isOfOperator,
  leftAlone,
  meant,
  reserved,
  stage,
  stagedRows,
  tornFrom,
  type Copy,
  type StagedRow,
} from '../staging'
import { defineTool } from '../tool'
import { lookAgain, type Cluster, type Workshop } from '../workshop'

/** A refusal of the tool itself: nothing was sent. */
const blocked = (why: string, fields: object = {}) =>
  new Refusal(why, { gate_blocked: true, committed: false, ...fields })

interface Save {
  failed?: Record<string, string>
  draft_checked?: boolean
}

/** Publishes these drafts, if every one is still as it was read: the cluster looks at that in the same step. */
async function publish(
  workshop: Workshop,
  blueprint: string,
  { rows, expected = {}, message = '' }: { rows: readonly Row[]; expected?: Record<string, unknown>; message?: string },
) {
  const guidsOfAll = rows.map(guidOf)
  const { failed = {}, draft_checked = false } = await workshop.cluster
    .write<Save>('POST', `blueprintactions/unsaved/${blueprint}`, {
      body: {
        guids: guidsOfAll,
        commit_message: message,
        revisions: [],
        expected_update_hashes: { ...hashesOf(rows), ...expected },
      },
      expects: 'change_doc',
    })
    .catch(notCommitted)
  const published = guidsOfAll.filter((block) => !Object.hasOwn(failed, block))
  await workshop.memory.forget(blueprint, published)
  await lookAgain(workshop, blueprint)
    .then((now) => {
      noteSame(workshop, rows, now.rows)
      return summarise(workshop.cluster, now)
    })
    .catch(() => {})
  if (published.length === 0)
    throw new Refusal('The cluster published none of these blocks.', { committed: false, failed })
  return { committed: true, draft_checked, published, failed }
}

/** Notes which blocks hold just what was published, so that a file pulled before still fits them. */
function noteSame({ memory }: Workshop, drafts: readonly Row[], now: readonly Row[]): void {
  const content = (row: Row) => ({ ...fieldsOf(row), modified_user: '', is_created: false, blueprint_title: '' })
  const saved = new Map(now.map((row) => [guidOf(row), row]))
  for (const draft of drafts) {
    const row = saved.get(guidOf(draft))
    if (row && !row.unsaved && isDeepStrictEqual(content(draft), content(row)))
      memory.notePublished(draft._meta.update_hash, row._meta.update_hash)
  }
}

/** Brings the summary up to date by which lists of blueprints are searched. Whoever publishes has to do it. */
async function summarise(
  cluster: Cluster,
  { record, rows }: { record: Blueprint; rows: readonly Row[] },
): Promise<void> {
  const value = infoOf(rows.filter(({ unsaved }) => !unsaved?.is_created))
  if (!isNewInfo(value, record.info)) return
  const body = [{ type: 'set.field', key: 'info', value }]
  await cluster.write('PUT', `blueprints/apply/${record._meta.guid}`, { body })
}

/** Says that nothing was published, where the cluster refused. Without an answer nobody knows. */
function notCommitted(error: unknown): never {
  if (error instanceof ClusterError) {
    const { message, fields } = refusalOf(error)
    throw new Refusal(message, { committed: false, ...fields })
  }
  throw error
}

const PLACE = new Set([
  'position',
  'width',
  'height',
  'placeholder_width',
  'placeholder_height',
  'min_width',
  'modified_user',
  'blueprint_title',
])

/** Whether only the block's place on the canvas is new. */
function isOnlyMoved({ unsaved, _meta, ...saved }: Row): boolean {
  if (!unsaved || unsaved.is_created || unsaved.is_removed) return false
  const content = (block: Fields) => Object.fromEntries(Object.entries(block).filter(([key]) => !PLACE.has(key)))
  return isDeepStrictEqual(content(unsaved), content(saved))
}

/** Faults on the canvas for which a draft is refused, unless the call sets the flag named in `unless`. */
const ON_THE_CANVAS = [
  {
    unless: 'accept_canvas_regression',
    found: covering,
    why: 'These blocks cover others on the canvas. `arrange_canvas` puts them in order.',
  },
  {
    unless: 'accept_strays',
    found: strayRows,
    why: 'These blocks stand far from all others, where nobody finds them. `arrange_canvas` puts them in order.',
  },
] as const

/** The drafts that are to go out: those that are named, else all of this set of tools. */
function chosenDrafts(
  workshop: Workshop,
  { rows, staged, username }: { rows: readonly Row[]; staged: readonly StagedRow[]; username: string },
  { guids: named, exclude_position_only }: { guids?: string[]; exclude_position_only?: boolean },
): Row[] {
  const ofAgents = reserved(workshop, staged, username)
  const isMeant = (one: StagedRow) =>
    named ? named.includes(one.guid) && isOfOperator(one.modified_user, username) && !ofAgents.includes(one) : one.mine
  const { blocks, missing } = blocksOf(rows, staged.filter(isMeant), named)
  if (missing.length > 0) {
    const why = 'Not all of these blocks hold unsaved work of yours or of the operator, so nothing was published.'
    throw blocked(why, { left_alone: missing })
  }
  const chosen = exclude_position_only ? blocks.filter((row) => !isOnlyMoved(row)) : blocks
  if (chosen.length > 0) return chosen
  const others = staged.map(({ name, modified_user }) => ({ name, modified_user }))
  throw new Refusal('Nothing of yours is staged on this blueprint.', { committed: false, staged_by_others: others })
}

/** Refuses drafts that lack a part, that nobody has looked at, or that spoil the canvas. */
function refuseHalfDone(
  { memory, isConversation }: Workshop,
  { blueprint, rows, chosen }: { blueprint: string; rows: readonly Row[]; chosen: readonly Row[] },
  allowed: { confirm_blind?: boolean; accept_canvas_regression?: boolean; accept_strays?: boolean },
): void {
  const torn = tornFrom(rows, chosen)
  if (torn.length > 0) {
    const why = `These blocks belong to the draft, but somebody else has changed them since. Ask the operator to save them${isConversation ? '.' : ', or with their yes name them in `guids` with your own.'}`
    const whose = torn.map((row) => ({ guid: guidOf(row), modified_user: row.unsaved!.modified_user }))
    throw blocked(why, { left_alone: whose, yours: chosen.map(guidOf) })
  }
  if (!memory.hasSeen(blueprint) && !allowed.confirm_blind) {
    throw blocked(
      'You have not looked at this draft since it was staged. Call `staged_status` or `simulate_flow`, then publish.',
    )
  }
  const names = namesOf(rows)
  for (const { unless, found, why } of ON_THE_CANVAS) {
    const blocks = allowed[unless] ? [] : found(rows, chosen)
    if (blocks.length > 0) throw blocked(why, { blocks: blocks.map((row) => names.get(guidOf(row))) })
  }
}

export const liveTools = [
  defineTool({
    name: 'publish_staged',
    description:
      'Publishes a draft: from then on the cluster runs it. Without `guids` what you have staged; unsaved work of others stays a draft. Look at it and test it first.',
    acts: 'live',
    production: true,
    args: {
      blueprintGuid: guid(
        'The blueprint; left out, the one in which you staged something last, and `confirm` is needed.',
      ),
      guids: guids('Only these blocks, whether you or the operator has changed them.'),
      confirm: flag('Needed only without `blueprintGuid`.'),
      confirm_blind: flag('Publishes what you have not looked at since it was staged.'),
      accept_canvas_regression: flag('Publishes blocks that cover others on the canvas.'),
      accept_strays: flag('Publishes blocks that stand far from all others.'),
      exclude_position_only: flag('Leaves blocks out that were only moved.'),
      expected_update_hashes: fields(
        'The revision of each block as it was approved: nothing is published when one has changed since.',
      ),
    },
    async run(args, workshop) {
      const blueprint = await meant(workshop, args.blueprintGuid)
      const { record, rows } = await readBlueprint(workshop.cluster, blueprint)
      const staged = await stagedRows(workshop, blueprint, rows)
      if (!args.blueprintGuid && args.confirm !== true) {
        const why = `Your last draft is in "${record.title}". Pass its guid as \`blueprintGuid\`, or \`confirm\` true, to publish it.`
        throw blocked(why, { blueprint })
      }
      const chosen = chosenDrafts(workshop, { rows, staged, username: await workshop.cluster.username() }, args)
      refuseHalfDone(workshop, { blueprint, rows, chosen }, args)
      const ours = await workshop.memory.staged(blueprint)
      const taken = args.guids ? [] : staged.filter(({ guid: block, mine }) => !mine && Object.hasOwn(ours, block))
      const answer = await publish(workshop, blueprint, { rows: chosen, expected: args.expected_update_hashes })
      if (taken.length === 0) return answer
      const note =
        'Not all that you staged is published: somebody has changed these blocks since, and they stay drafts.'
      return { ...answer, note, ...leftAlone(taken) }
    },
  }),
  defineTool({
    name: 'apply_flow',
    description:
      'Stages blocks and publishes them in one go. For small, certain changes; a draft can be looked at first.',
    acts: 'live',
    production: true,
    args: {
      blueprintGuid: needed(guid('The blueprint.')),
      actions: needed(records('Blocks, as `build_edit` answers them.')),
      replace_existing_wip: flag("Publishes the operator's own unsaved work on these blocks, too."),
      accept_strays: flag('Takes blocks that stand far from all others.'),
      confirm_blind: flag('Does it without having told the plan for exactly these blocks.'),
    },
    async plan({ blueprintGuid, actions }, { cluster, memory }) {
      const { rows, record } = await readBlueprint(cluster, blueprintGuid)
      memory.tellPlan(actions)
      const isKnown = ({ _meta }: Copy) => rows.some((row) => guidOf(row) === _meta?.guid)
      const [changed, created] = [true, false].map((known) =>
        (actions as Copy[]).filter((one) => isKnown(one) === known),
      ) as [Copy[], Copy[]]
      const typesOf = (copies: Copy[]) => copies.map(({ type, _meta }) => ({ type, guid: _meta?.guid }))
      return { title: record.title, would_change: typesOf(changed), would_create: typesOf(created) }
    },
    async run({ blueprintGuid, actions, confirm_blind, ...options }, workshop) {
      if (!confirm_blind && !workshop.memory.wasToldPlan(actions)) {
        throw blocked('Ask for the plan first: call this with the same `actions` and without `confirm`.')
      }
      const earlier = await workshop.memory.staged(blueprintGuid)
      const { staged, failed } = await stage(workshop, blueprintGuid, actions as Copy[], options)
      if (Object.keys(failed).length > 0) {
        throw new Refusal('Not all blocks could be staged. The others are a draft now.', {
          committed: false,
          staged,
          failed,
        })
      }
      return { staged, ...(await publishMine(workshop, blueprintGuid, { staged, earlier })) }
    },
  }),
  defineTool({
    name: 'delete_actions',
    description: 'Removes blocks and their wires from a blueprint, published at once.',
    acts: 'live',
    production: true,
    args: {
      blueprintGuid: needed(guid('The blueprint.')),
      guids: needed(guids('The blocks.')),
      force: flag('Removes functions, too, that other blueprints call.'),
    },
    async plan({ blueprintGuid, guids: doomed }, workshop) {
      const { rows } = await readBlueprint(workshop.cluster, blueprintGuid)
      const names = namesOf(rows)
      return {
        would_remove: doomed.map((block) => names.get(block) ?? `${block}: not in this blueprint`),
        called_by: await callersOf(workshop, blueprintGuid, doomed),
      }
    },
    async run({ blueprintGuid, guids: doomed, force }, workshop) {
      const callers = force ? [] : await callersOf(workshop, blueprintGuid, doomed)
      if (callers.length > 0) {
        const next = workshop.isConversation ? '.' : ', or with the yes of the operator pass `force` true.'
        throw blocked(`Other blueprints call these functions. Change them first${next}`, { called_by: callers })
      }
      const { rows } = await readBlueprint(workshop.cluster, blueprintGuid)
      const edits = doomed.map((block) => ({ remove: block }))
      const copies = applyEdits(rows, edits, () => undefined)
      const earlier = await workshop.memory.staged(blueprintGuid)
      const { staged } = await stage(workshop, blueprintGuid, copies)
      const { published, ...rest } = await publishMine(workshop, blueprintGuid, { staged, earlier })
      return { removed: published.filter((block) => doomed.includes(block)), ...rest }
    },
  }),
  defineTool({
    name: 'create_blueprint',
    description: 'Makes an empty blueprint, switched off. `bp_pull` it to write its flow.',
    acts: 'live',
    production: true,
    args: { title: needed(text('What it is called.')) },
    async plan({ title }, { cluster }) {
      const body = { bool: { filter: [{ term: { 'title.keyword': { value: title } } }] }, limit: 1 }
      const same = await cluster.read<Row[]>('POST', 'blueprints/search', { body })
      return { would_create: title, ...(same[0] && { exists_already: guidOf(same[0]) }) }
    },
    async run({ title }, { cluster }) {
      if (!title.trim()) throw new Refusal('A blueprint needs a title.')
      const made = await cluster.write<Row>('POST', 'blueprints', { body: { title, active: false }, expects: '_meta' })
      return { created: true, guid: guidOf(made), title }
    },
  }),
  defineTool({
    name: 'create_storage',
    description: 'Makes a place where blueprints keep documents.',
    acts: 'live',
    production: true,
    args: { name: needed(text('What it is called.')) },
    async run({ name }, { cluster }) {
      const made = await cluster.write<{ name: string }>('POST', '_system/storages', {
        body: { name },
        expects: '_meta',
      })
      return { created: true, name: made.name }
    },
  }),
]

/** Publishes what was staged for that alone. Where the cluster refuses, it doesn't stay behind as a draft. */
async function publishMine(
  workshop: Workshop,
  blueprint: string,
  { staged, earlier }: { staged: readonly string[]; earlier: object },
) {
  const { rows } = await readBlueprint(workshop.cluster, blueprint)
  const mine = (await stagedRows(workshop, blueprint, rows)).filter((one) => one.mine && staged.includes(one.guid))
  const { blocks: chosen } = blocksOf(rows, mine)
  if (chosen.length === 0) throw new Refusal('These blocks are as they should be already.', { committed: false })
  return publish(workshop, blueprint, { rows: chosen }).catch(async (error: unknown) => {
    if (!(error instanceof Refusal)) throw error
    // On a block that was a draft before, nobody could tell the two apart.
    const isOnlyThis = !staged.some((block) => Object.hasOwn(earlier, block))
    const isGone = isOnlyThis && (await endDrafts(workshop, blueprint, { rows: chosen }).catch(() => null))
    if (isGone) throw error
    const why = `${error.message} The change stands as a draft now: publish it later, or end it with \`discard_staged\`.`
    throw new Refusal(why, { ...error.fields, staged })
  })
}

/** Blocks of other blueprints that call one of these. */
async function callersOf({ cluster }: Workshop, blueprint: string, called: readonly string[]) {
  const elsewhere = (await readCallers(cluster, called)).filter((row) => row.blueprint_guid !== blueprint)
  return elsewhere.map((row) => ({ blueprint: row.blueprint_guid, title: row.blueprint_title, block: guidOf(row) }))
}
