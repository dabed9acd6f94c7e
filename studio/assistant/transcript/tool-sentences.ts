/**
 * Turns the name of a tool into the words that a transcript shows for it, and tells what the tool
 * does to a draft. The sentences are grouped by kind of work, and that table is turned once, at
 * load, into a map from each tool to its sentence and kind. The kind then decides the label, the
 * count in the summary and whether a tool makes a change, so moving a tool to another group alters
 * all three. Names have to be unique across the groups, since the map keeps only the last of two
 * equal keys.
 */
export type ToolKind = 'read' | 'lookup' | 'source' | 'stage' | 'test' | 'change' | 'note'

/** The sentence for each tool while it runs. */
const DOING: Readonly<Record<ToolKind, Readonly<Record<string, string>>>> = {
  read: {
    list_blueprints: 'Looking through the blueprints',
    search_blueprints: 'Looking for the blueprint',
    get_blueprint: 'Opening the blueprint',
    get_blueprint_actions: 'Reading the blueprint',
    sync_cluster: 'Catching up with the cluster',
    search_flows: 'Looking for the flow',
    search_functions: 'Looking for the function',
    search_pages: 'Looking for the page',
    recent_changes: 'Checking what changed recently',
    get_flow: 'Reading the flow',
    flow_wiring: 'Following the wiring',
    get_nodes: 'Reading the blocks',
    find_examples: 'Looking at similar flows',
    blueprint_graph: 'Mapping how the flows connect',
    storage_info: 'Looking at the storage',
    analyze_field: 'Looking at how a field is used',
    field_xref: 'Finding where a field is used',
    audit_flows: 'Checking the flows for problems',
    block_economy: 'Checking whether the flows use the best blocks',
    flow_status: "Checking the flow's status",
    describe_flow: 'Working out what the flow does',
    generate_api_docs: 'Writing up the endpoint',
    cluster_resources: 'Looking at what the cluster has',
    cluster_query: 'Looking something up on the cluster',
    storage_query: 'Counting in the storage',
    storage_revisions: "Reading the record's history",
    system_query: "Counting the cluster's traffic and logs",
    engine_errors: 'Reading the error log',
    blueprint_traffic: 'Reading recent requests',
    blueprints_activity: 'Checking recent activity',
    flow_health: 'Checking how the flow is doing',
    tail_blueprint_console: 'Listening to the console',
    staged_status: 'Checking the draft',
    template_search: 'Looking for a template',
    template_get: 'Reading a template',
    template_defaults: 'Reading the template defaults',
    locate_nodes: 'Finding the blocks',
    read_batch: 'Reading several things at once',
    blueprint_fields: 'Looking at the fields',
    blueprint_snapshot: 'Looking at the snapshots',
    studio_conversations: 'Looking at an earlier conversation',
  },
  lookup: {
    search_blocks: 'Looking up a block',
    get_block_schema: 'Reading how a block works',
    next_blocks: 'Seeing which blocks fit next',
    search_docs: 'Looking it up in the documentation',
    get_doc: 'Reading the documentation',
    search_intel: 'Checking the notes on this cluster',
    ground_build: 'Gathering what is needed to build this',
    instructions_read: 'Reading how to do this',
  },
  source: {
    bp_pull: 'Opening the flow as source',
    source_read: 'Reading the source',
    source_search: 'Searching the source',
    source_edit: 'Editing the source',
  },
  stage: {
    bp_push: 'Staging the change',
    stage_flow: 'Staging the change',
    arrange_canvas: 'Tidying the canvas',
    fix_strays: 'Moving stray blocks back',
    discard_staged: 'Discarding the draft',
  },
  test: {
    simulate_flow: 'Running a test',
    bp_test: 'Running a test',
    replay_event: 'Replaying a request',
    run_flow_oracle: 'Running the checks',
  },
  change: {
    publish_staged: 'Publishing',
    apply_flow: 'Applying the change',
    edit_flow: 'Applying the change',
    delete_actions: 'Removing blocks',
    undo_last_apply: 'Undoing the last change',
    create_blueprint: 'Creating the blueprint',
    update_blueprint: 'Updating the blueprint',
    blueprint_active: 'Switching the blueprint',
    create_storage: 'Creating the storage',
    template_create: 'Creating the template',
    template_update: 'Updating the template',
    run_production: 'Running the flow for real',
    call_endpoint: 'Calling the endpoint',
  },
  note: {
    dry_run: 'Checking what a change would do',
    validate_flow: 'Checking the draft for mistakes',
    position_flow: 'Laying out the blocks',
    build_flow: 'Putting the flow together',
    html_to_state: 'Converting the page',
    build_edit: 'Preparing the change',
    comprehension_gate: 'Double-checking the draft',
    trace_start: 'Getting started',
    trace_note: 'Making a note',
    trace_finish: 'Wrapping up',
    trace_report: 'Reviewing the steps',
    trace_status: 'Reviewing the steps',
    work_checkpoint: 'Keeping track of the work',
    studio_propose_plan: 'Writing the plan',
    studio_step: 'Moving to the next step',
    studio_present: 'Drawing the answer',
    helpers_start: 'Handing the jobs to helpers',
  },
}

/** Every tool that the assistant can call, with the kind of work it is. */
export const toolSentences: ReadonlyMap<string, { doing: string; kind: ToolKind }> = new Map(
  Object.entries(DOING).flatMap(([kind, sentences]) =>
    Object.entries(sentences).map(([tool, doing]) => [tool, { doing, kind: kind as ToolKind }] as const),
  ),
)

/**
 * The type demands a label for each kind, so a new kind fails the type check until it has one
 * here. COUNTED has no such check: a kind that is missing there is silently left out of the
 * summary, as notes are on purpose.
 */
const KIND_LABELS: Readonly<Record<ToolKind, string>> = {
  read: 'Read',
  lookup: 'Looked up',
  source: 'Source',
  stage: 'Staged',
  test: 'Tested',
  change: 'Changed',
  note: 'Checked',
}

/** How finished work is counted, in the order of its sentence. Notes aren't counted. */
const COUNTED: readonly [kind: ToolKind, before: string, one: string, after?: string][] = [
  ['read', 'read', 'thing', ' on the cluster'],
  ['lookup', 'looked up', 'topic'],
  ['source', 'worked on the source in', 'step'],
  ['stage', 'staged', 'change'],
  ['test', 'ran', 'test'],
  ['change', 'made', 'change', ' on the cluster'],
]

/**
 * A tool without a sentence is taken for a note, so it is labelled 'Checked', isn't counted and
 * doesn't pass for a change. A new tool that does change something has to be added to its group,
 * or makesChange answers false for it.
 */
const kindOf = (tool: string): ToolKind => toolSentences.get(tool)?.kind ?? 'note'

export const doingSentence = (tool: string): string => toolSentences.get(tool)?.doing ?? 'Working'
export const toolKindLabel = (tool: string): string => KIND_LABELS[kindOf(tool)]

/**
 * Sums up finished tools by kind: get_flow twice and search_docs once give 'Read 2 things on the
 * cluster, looked up 1 topic'. A tool that ran twice counts twice. The caller picks which tools to
 * hand over, as this doesn't look at how they ended.
 */
export function doneSummary(tools: readonly string[]): string {
  const kinds = tools.map(kindOf)
  // Going through COUNTED rather than the tools keeps the phrases in one order, whatever order the
  // tools ran in. A kind with no tools returns an empty list, which flatMap drops, so it leaves no
  // stray comma.
  const phrases = COUNTED.flatMap(([kind, before, one, after = '']) => {
    const count = kinds.filter((other) => other === kind).length
    return count ? `${before} ${count} ${one}${count === 1 ? '' : 's'}${after}` : []
  })
  // Nothing is left to join when the list is empty or holds notes only. The fallback also means
  // that the sentence has a first letter to raise in the next line.
  const sentence = phrases.join(', ') || 'worked it out'
  return sentence[0]!.toUpperCase() + sentence.slice(1)
}

/**
 * Read by toolLabel once a name has passed its pattern. A tool that isn't listed goes by its own
 * name: source_edit shows as 'patch', get_flow as 'get_flow'.
 */
const SHORT_LABELS: Readonly<Record<string, string>> = {
  source_edit: 'patch',
  source_read: 'read',
  source_search: 'search',
  instructions_read: 'skill',
}

/** A tool's short name, which a step shows beside its sentence. */
export const toolLabel = (name: unknown): string =>
  typeof name === 'string' && /^[a-z][a-z0-9_]{0,47}$/.test(name) ? (SHORT_LABELS[name] ?? name) : ''

/**
 * Discarding a draft is of the kind 'stage', so it counts as a change here. Editing the source
 * doesn't, as its kind is 'source': only staging it with bp_push does.
 */
export const makesChange = (tool: string): boolean => kindOf(tool) === 'stage' || kindOf(tool) === 'change'
/**
 * Discarding shares its kind with the tools that stage, but leaves no draft behind, so it is taken
 * out by name.
 */
export const stagesDraft = (tool: string): boolean => kindOf(tool) === 'stage' && tool !== 'discard_staged'
export const publishes = (tool: string): boolean => tool === 'publish_staged'
export const takesBack = (tool: string): boolean => tool === 'undo_last_apply'
/**
 * A draft ends by going live or by being thrown away. Callers that need to know which of the two
 * it was ask publishes as well.
 */
export const endsDraft = (tool: string): boolean => publishes(tool) || tool === 'discard_staged'
