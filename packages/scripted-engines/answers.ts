// What the model does about the sentences that the Assistant's panel sends by itself, as a script of script.ts.

const use = (tool: string, args: object = {}): string => `call mcp__studio__${tool} ${JSON.stringify(args)}`

/** Changes blocks of a blueprint as a draft. */
const stage = (blueprint: string, edits: object[]): string[] => [
  use('build_edit', { blueprintGuid: blueprint, edits }),
  use('stage_flow', { blueprintGuid: '$blueprintGuid', actions: '$actions' }),
]

/**
 * Maps a sentence, as the panel sends it, to the script lines that the model then works through in
 * order. In these entries the calls to the studio's tools come first, and a "say" line closes
 * them. Words with a dollar sign, such as $open or $guid, are places in the arguments: the engines
 * fill them from what they have heard so far, just before they make the call. So order matters: in
 * a staged change, build_edit has to be answered before stage_flow can pass on $actions, and
 * create_blueprint before $guid can be used. The key has to match the sentence to the letter.
 */
export const ANSWERS: ReadonlyMap<string, readonly string[]> = new Map([
  ['Explain this flow', [use('get_flow', { guid: '$open' }), 'say It takes what comes in and keeps it.']],
  [
    'Change this flow',
    [
      use('get_flow', { guid: '$open' }),
      use('studio_propose_plan', {
        summary: 'Write down each order',
        steps: [{ title: 'Add a line to the log' }],
        blueprints: ['$open'],
      }),
      use('studio_step', { step: 1 }),
      ...stage('$open', [{ add: 'line', type: 'function_log', set: { label: 'An order came in' } }]),
      'say Each order is written down once you publish.',
    ],
  ],
  [
    'Find out why a request failed',
    [
      use('flow_health', { blueprintGuid: '$open' }),
      use('engine_errors', { hours: 24 }),
      'say The mail server did not answer.',
    ],
  ],
  [
    'Show me what is on this cluster',
    [
      use('list_blueprints'),
      use('storage_info', { name: 'orders' }),
      'say There are flows for orders, and storages that keep them.',
    ],
  ],
  [
    'Build a new flow',
    [
      use('studio_propose_plan', {
        summary: 'Keep track of returns',
        steps: [{ title: 'Make the flow' }, { title: 'Write down each return' }],
        create: ['Returns'],
      }),
      use('studio_step', { step: 1 }),
      use('create_blueprint', { title: 'Returns', confirm: true }),
      use('studio_step', { step: 2 }),
      ...stage('$guid', [
        { add: 'start', type: 'trigger_custom_function', set: { event: 'take_return' } },
        { add: 'line', type: 'function_log', set: { label: 'A return came in' } },
        { wire: 'start.flow -> line.flow' },
      ]),
      'say The flow for returns is ready. Publish it when you like.',
    ],
  ],
  ['Tell me what changed recently', [use('recent_changes'), 'say Somebody has changed the orders.']],
  [
    'Publish it',
    [
      use('staged_status', { blueprintGuid: '$open' }),
      use('publish_staged', { blueprintGuid: '$open' }),
      'say The flow for returns is live.',
    ],
  ],
  [
    'Discard the draft',
    [
      // The plan by which it was made may have ended, as with a restart of the studio.
      use('studio_propose_plan', {
        summary: 'Discard the draft',
        steps: [{ title: 'Discard what is not published' }],
        blueprints: ['$open'],
      }),
      use('discard_staged', { blueprintGuid: '$open' }),
      'say The flow is as it was.',
    ],
  ],
])
