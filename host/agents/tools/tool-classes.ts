import { REFUSED_TOOLS } from './tool-policy'

// What the Assistant may use of the AI core, and how far one call of each tool reaches. A tool without a row isn't
// offered to it, so a newer AI core brings nothing in that nobody has judged.

/** Changes nothing but the conversation's own files. */
export const READ = 'read'
/** Changes a draft. What the cluster serves stays as it is until somebody publishes. */
export const STAGE = 'stage'
/** Takes effect at once in what the cluster serves, keeps or sends out. */
export const LIVE = 'live'
/** Runs a flow in the simulator: harmless only as long as the flow holds no block that reaches outside. */
export const TEST = 'test'

export type ToolClass = typeof READ | typeof STAGE | typeof LIVE | typeof TEST

/**
 * What the studio does with an argument that isn't the model's to choose:
 * - "strip": taken out of the call
 * - "cluster": the conversation's cluster, as the AI core names it
 * - "approved": true where the studio has approved the call itself, else taken out
 * - "true": always true
 * - "timezone": the time zone of this machine
 * - "workspace-dir", "workspace-file": held to the conversation's workspace (`path-pins.ts`)
 */
export type ArgumentRule = 'strip' | 'cluster' | 'approved' | 'true' | 'timezone' | 'workspace-dir' | 'workspace-file'

export type OwnedArguments = Record<string, ArgumentRule>

type Arguments = Record<string, unknown>

export interface ToolClassEntry {
  class: ToolClass
  own: OwnedArguments
  /** True: this call only reads. */
  readWhen?: (args: Arguments) => boolean
  /** What it then reads is what the tool would change. */
  hasDryRun?: true
}

/**
 * The argument that names for each block the revision which the studio has read. The cluster publishes or runs only if
 * all of them are current. It is always the studio's own: with a map of its choice a model could pass any state off as
 * the one that was approved.
 */
export const EXPECTED_HASHES = 'expected_update_hashes'

type Extra = Pick<ToolClassEntry, 'readWhen' | 'hasDryRun'>

const read = (own: OwnedArguments = {}): ToolClassEntry => ({ class: READ, own })
const stage = (own: OwnedArguments = {}, extra: Extra = {}): ToolClassEntry => ({
  class: STAGE,
  own: { expect_cluster: 'cluster', ...own },
  ...extra,
})
const live = (own: OwnedArguments = {}, extra: Extra = {}): ToolClassEntry => ({
  ...stage(own, extra),
  class: LIVE,
})
const simulated = (): ToolClassEntry => ({ class: TEST, own: { [EXPECTED_HASHES]: 'strip' } })

const PROD: OwnedArguments = { confirm_prod: 'approved' }
/** These tools only tell their plan until `confirm` is exactly true. */
const DRY_RUN: Extra = { readWhen: (args) => args.confirm !== true, hasDryRun: true }
const AS_THE_OPERATOR_COUNTS: OwnedArguments = { strict: 'strip', include_removed: 'strip' }

const PLAIN_READS = [
  // the record of a run, kept in the agent's own folder
  'trace_start',
  'trace_note',
  'trace_finish',
  'trace_report',
  'trace_status',
  'work_checkpoint',
  // the cluster
  'list_blueprints',
  'search_blueprints',
  'get_blueprint',
  'get_blueprint_actions',
  'sync_cluster',
  'search_flows',
  'search_functions',
  'search_pages',
  'recent_changes',
  'get_flow',
  'flow_wiring',
  'get_nodes',
  'find_examples',
  'blueprint_graph',
  'storage_info',
  'analyze_field',
  'field_xref',
  'audit_flows',
  'block_economy',
  'flow_status',
  'describe_flow',
  'generate_api_docs',
  'cluster_resources',
  'cluster_query',
  'engine_errors',
  'blueprint_traffic',
  'blueprints_activity',
  'flow_health',
  'tail_blueprint_console',
  'staged_status',
  'template_search',
  'template_get',
  'template_defaults',
  'locate_nodes',
  // knowledge and block types
  'search_blocks',
  'get_block_schema',
  'next_blocks',
  'search_docs',
  'get_doc',
  // worked out without sending anything
  'validate_flow',
  'position_flow',
  'build_flow',
  'html_to_state',
  'build_edit',
  'comprehension_gate',
  'read_batch',
]

const TOOL_CLASSES: ReadonlyMap<string, ToolClassEntry> = new Map([
  ...PLAIN_READS.map((name) => [name, read()] as const),

  ['storage_query', read({ time_zone: 'timezone', ...AS_THE_OPERATOR_COUNTS })],
  ['storage_revisions', read(AS_THE_OPERATOR_COUNTS)],
  ['system_query', read({ time_zone: 'timezone' })],
  // Without `read_only` the first run of these two would create a storage on the cluster.
  ['search_intel', read({ read_only: 'true' })],
  ['ground_build', read({ read_only: 'true' })],
  ['bp_pull', read({ dir: 'workspace-dir', macros: 'workspace-file' })],

  // To stage stranded blocks all the same is the operator's decision; `fix_strays` puts them right.
  [
    'bp_push',
    stage({
      path: 'workspace-file',
      macros: 'workspace-file',
      accept_strays: 'strip',
      // The operator's own unsaved work, and blueprints that nobody has agreed on.
      replace_draft: 'strip',
      cascade: 'strip',
    }),
  ],
  ['stage_flow', stage({ replace_existing_wip: 'strip', open_canvas: 'strip', accept_strays: 'strip' })],
  ['fix_strays', stage({}, { readWhen: (args) => args.dryRun !== false, hasDryRun: true })],
  ['arrange_canvas', stage()],
  // `all` would throw away everybody's unsaved work, and `guids` could name somebody else's.
  ['discard_staged', stage({ all: 'strip', guids: 'strip' })],

  ['simulate_flow', simulated()],
  ['bp_test', simulated()],
  ['replay_event', simulated()],

  [
    'publish_staged',
    // The operator approves the whole draft of a blueprint, so the whole draft is what goes out.
    live({
      ...PROD,
      confirm_blind: 'strip',
      accept_canvas_regression: 'strip',
      guids: 'strip',
      accept_strays: 'strip',
      exclude_position_only: 'strip',
      [EXPECTED_HASHES]: 'strip',
    }),
  ],
  ['apply_flow', live({ ...PROD, confirm_blind: 'strip' }, DRY_RUN)],
  ['edit_flow', live({ ...PROD, confirm_blind: 'strip' }, DRY_RUN)],
  ['delete_actions', live({ ...PROD, force: 'strip' }, DRY_RUN)],
  ['undo_last_apply', live()],
  ['create_blueprint', live(PROD, DRY_RUN)],
  ['update_blueprint', live(PROD, DRY_RUN)],
  ['blueprint_active', live(PROD, DRY_RUN)],
  ['create_storage', live(PROD)],
  ['template_create', live()],
  ['template_update', live()],
  ['run_production', live({ ...PROD, [EXPECTED_HASHES]: 'strip' }, DRY_RUN)],
  ['run_flow_oracle', live(PROD, DRY_RUN)],
  ['blueprint_fields', live(PROD, { readWhen: ({ mode }) => mode === 'list' || mode === 'check' })],
  ['blueprint_snapshot', live({ ...PROD, confirm_empty: 'strip' }, { readWhen: ({ action }) => action === 'list' })],
  // A route that is asked with GET may write and send just like any other.
  ['call_endpoint', live(PROD)],
])

/** Tools that other agents have and the Assistant doesn't, each with what it says to the operator instead. */
export const CHAT_REFUSED: ReadonlyMap<string, string> = new Map([
  [
    'record_intel',
    'Writing durable notes to the cluster is not available in the Assistant yet. Tell the operator what you learned instead; nothing is stored between conversations.',
  ],
  ['forget_intel', 'Removing durable notes from the cluster is not available in the Assistant yet.'],
  ['pending_intel', 'Durable notes are not written from the Assistant yet, so there is never a pending one to retry.'],
  [
    'trace_prune',
    'Clearing old run records is housekeeping the studio does itself when a conversation ends. There is nothing for the Assistant to prune.',
  ],
])

export const NOT_AVAILABLE = 'This tool is not available in the Kelm Studio Assistant.'

/** How far one call reaches, which can depend on its arguments. Null: no tool of the Assistant. */
export function classOf(name: string, args?: unknown): ToolClass | null {
  const entry = TOOL_CLASSES.get(name)
  if (!entry) return null
  if (typeof args === 'object' && args !== null && entry.readWhen?.(args as Arguments) === true) return READ
  return entry.class
}

/** Whether a call only tells what it would change. */
export const isDryRun = (name: string, args: unknown): boolean =>
  TOOL_CLASSES.get(name)?.hasDryRun === true && classOf(name, args) === READ

export const ownedArguments = (name: string): OwnedArguments => ({ ...TOOL_CLASSES.get(name)?.own })

export const isServedInChat = (name: string): boolean => TOOL_CLASSES.has(name)

export function chatRefusalFor(name: string): string | null {
  if (isServedInChat(name)) return null
  return REFUSED_TOOLS.get(name) ?? CHAT_REFUSED.get(name) ?? NOT_AVAILABLE
}

/** The tools that nobody has judged yet. */
export const unclassified = (names: readonly string[]): string[] =>
  names.filter((name) => ![TOOL_CLASSES, CHAT_REFUSED, REFUSED_TOOLS].some((table) => table.has(name)))
