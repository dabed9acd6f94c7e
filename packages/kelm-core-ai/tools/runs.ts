/*
 * Runs a flow on the cluster, either its draft as a trial or the published flow for real, and
 * shortens the answer to what a model can use. Both tools go the same way: `startsFor` reads the
 * blueprint, compares revisions and settles the start blocks, then `run` sends the order and sorts
 * the flat report into names, values and a first error. Nothing is kept here between calls, so
 * each run begins with a new read of the blueprint.
 */
import { fields, guid, guids, needed, records } from '../arguments'
import { fieldsOf, guidOf, hashesOf, namesOf, present, readBlueprint, shortened, type Row } from '../cluster/blocks'
import { ClusterError } from '../cluster/client'
import { Refusal, refusalAfter } from '../refusals'
import { startsOf } from '../source-file'
import { defineTool } from '../tool'
import type { Cluster } from '../workshop'

const ARGS = {
  blueprintGuid: needed(guid('The blueprint.')),
  actionGuids: guids('Where the run starts. Left out, the only start of the blueprint.'),
  body: fields(
    'What comes in, by the out-pins of the start. For an endpoint the data that a caller would send, or {"connection": {"body", "query", "headers"}}.',
  ),
  expected_update_hashes: fields('The revision of each block as you have read it: refused when one has changed since.'),
}

interface Order {
  blueprintGuid: string
  actionGuids?: string[]
  body?: Record<string, unknown>
  expected_update_hashes?: Record<string, unknown>
}

/**
 * `values` is a flat map: its keys hold the guid of a block and what is told of it, and `run`
 * takes them apart.
 */
interface Report {
  paths: { flow: string[]; values: Record<string, unknown>; execution_time: number }[]
  side_effects_note: string | null
  draft_checked?: boolean
}

/** Blocks of a run whose values a model is told. */
const MOST_TOLD = 200

/** The blocks at which the run starts, and the names of all. */
async function startsFor(cluster: Cluster, { blueprintGuid, actionGuids, expected_update_hashes = {} }: Order) {
  const { record, rows } = await readBlueprint(cluster, blueprintGuid)
  // Older clusters don't compare revisions, and run whatever is there by now.
  const now = hashesOf(rows)
  // A block that is gone has no revision in `now`, so it counts as changed, just like an edited
  // one. Blocks that the caller did not list are not compared.
  const changed = Object.keys(expected_update_hashes).filter((block) => now[block] !== expected_update_hashes[block])
  if (changed.length > 0) throw new ClusterError('DRAFT_CHANGED', { guids: changed })
  const names = namesOf(rows)
  const nameOf = (block: string) => names.get(block) ?? block
  const own = present(rows)
  const starts = actionGuids ? own.filter((row) => actionGuids.includes(guidOf(row))) : startsOf(own)
  // The Set lets a guid be given twice: two equal guids find one start, and 1 is not less than 1.
  // One unknown guid among them leaves too few starts and is refused.
  if (actionGuids && starts.length < new Set(actionGuids).size) {
    throw new Refusal('Not all of `actionGuids` are blocks of this blueprint.')
  }
  if (starts.length !== 1 && !actionGuids) {
    const why =
      starts.length === 0
        ? 'Nothing in this blueprint starts a flow.'
        : 'This blueprint has several starts. Say which you mean: pass its guid in `actionGuids`.'
    // The candidates go along with the refusal, so that the next call can pass one of their guids.
    throw new Refusal(why, { starts: starts.map((row) => ({ guid: guidOf(row), name: nameOf(guidOf(row)) })) })
  }
  return { title: record.title, starts, nameOf }
}

/** The values that the starts get for a run. An endpoint's data comes in by its connection. */
function givenTo(starts: readonly Row[], body: Record<string, unknown> = {}): Record<string, unknown> {
  const pins = (row: Row) => {
    // Plain data for an endpoint is wrapped: {"a": 1} becomes {"connection": {"body": {"a": 1}}}.
    // Data that already has a `connection`, or is empty, passes as it is.
    const isEndpoint = String(fieldsOf(row).type).startsWith('on_startup_register_uri_')
    return isEndpoint && Object.keys(body).length > 0 && !('connection' in body) ? { connection: { body } } : body
  }
  // Every start gets the same data, kept apart by its guid: for a start G that is no endpoint,
  // {"x": 1} becomes "G_pin_out_x": 1.
  return Object.fromEntries(
    starts.flatMap((row) => Object.entries(pins(row)).map(([pin, value]) => [`${guidOf(row)}_pin_out_${pin}`, value])),
  )
}

async function run(
  cluster: Cluster,
  kind: 'simulating' | 'production',
  { starts, nameOf }: Awaited<ReturnType<typeof startsFor>>,
  { body, expected_update_hashes }: Pick<Order, 'body' | 'expected_update_hashes'>,
) {
  // The order has the same form for both kinds, so the data goes under `simulating_body` in
  // production as well. The revisions are sent too, although `startsFor` has compared them,
  // because a block can change between that read and the run.
  const order = {
    action_guids: starts.map(guidOf),
    simulating_body: givenTo(starts, body),
    ...(expected_update_hashes && { expected_update_hashes }),
  }
  // A simulation may be left at any time.
  const act = kind === 'production' ? cluster.write : cluster.read
  const report = await act<Report>('POST', `blueprints/${kind}`, { body: order, expects: 'paths' })
  const values: Record<string, Record<string, unknown>> = {}
  const executed: string[] = []
  const faults: string[] = []
  // Paths are read in their order. When two of them report the same pin of a block, the later
  // value replaces the earlier.
  for (const [key, value] of report.paths.flatMap((one) => Object.entries(one.values))) {
    const ran = /^er_executed_([a-f0-9]{64}[a-z]\d\d)$/.exec(key)
    if (ran) executed.push(nameOf(ran[1]!))
    // A key of the executed kind cannot match here, since this pattern has to begin with the guid
    // itself. The `s` flag allows line breaks in the name of a pin.
    const [, block, pin] = /^([a-f0-9]{64}[a-z]\d\d)_pin_out_(.+)$/s.exec(key) ?? []
    if (!block || !pin) continue
    const isLarge = (value as { bp_internal_values?: unknown } | null)?.bp_internal_values === true
    ;(values[nameOf(block)] ??= {})[pin] = isLarge ? 'too large to show' : shortened(value)
    // Matches the pins "error" and "http_error", but not "terror". An empty text or a value that
    // is no string is no fault.
    if (/(?:^|_)error$/.test(pin) && typeof value === 'string' && value) faults.push(`${nameOf(block)}: ${value}`)
  }
  // Of 250 blocks the first 100 and the last 100 stay, and the note gives the 250. `error` is
  // taken from all reported values, so a fault in the cut middle is still told.
  const told =
    executed.length > MOST_TOLD ? [...executed.slice(0, MOST_TOLD / 2), ...executed.slice(-MOST_TOLD / 2)] : executed
  return {
    ...(told.length < executed.length && { note: `Of ${executed.length} blocks the first and the last are told.` }),
    executed: told,
    values: Object.fromEntries(told.flatMap((name) => (values[name] ? [[name, values[name]]] : []))),
    error: faults[0] ?? null,
    ms: report.paths.reduce((sum, { execution_time }) => sum + execution_time, 0),
    ...(report.side_effects_note && { side_effects: report.side_effects_note }),
    draft_checked: report.draft_checked ?? false,
  }
}

export const runTools = [
  defineTool({
    name: 'simulate_flow',
    description:
      'Tests a flow with its draft, without storing or sending anything. `executed` names the blocks that ran, `values` what came out of them.',
    acts: 'test',
    args: { ...ARGS, cases: records('Several runs, each with its own {"body"}.') },
    async run({ cases, ...order }, { cluster, memory }) {
      const runs: Awaited<ReturnType<typeof run>>[] = []
      // With `cases` the single `body` is not used. An empty list runs nothing.
      const all = cases ?? [{ body: order.body }]
      for (const { body } of all) {
        const given = { ...order, body: body as Order['body'] }
        try {
          // Read anew for each: the flow may change between two runs.
          runs.push(await run(cluster, 'simulating', await startsFor(cluster, order), given))
        } catch (error) {
          // A failure in the first case is thrown as it came. Later ones keep the results so far:
          // when the second of three fails, the refusal says that 1 of 3 ran.
          if (runs.length === 0) throw error
          throw refusalAfter(`Only ${runs.length} of ${all.length} cases ran: see \`runs\`.`, { runs }, error)
        }
      }
      memory.look(order.blueprintGuid)
      // `every` is true for an empty list, hence the check of the length.
      return { runs, draft_checked: runs.length > 0 && runs.every((one) => one.draft_checked) }
    },
  }),
  defineTool({
    name: 'run_production',
    description: 'Runs a flow as it is published, for real: what it stores stays, what it sends arrives.',
    acts: 'live',
    production: true,
    args: ARGS,
    // Runs nothing, but refuses on the same grounds as the run, because both go through
    // `startsFor`.
    async plan(order, { cluster }) {
      const { title, starts, nameOf } = await startsFor(cluster, order)
      return { would_run: starts.map((row) => nameOf(guidOf(row))), title }
    },
    async run(order, { cluster }) {
      const result = await run(cluster, 'production', await startsFor(cluster, order), order)
      return { runs: [result], draft_checked: result.draft_checked }
    },
  }),
]
