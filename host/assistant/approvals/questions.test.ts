import { expect, test } from 'vitest'
import type { Approval, ApprovalKind } from '#libs/assistant/approvals'
import { plainText } from '#libs/assistant/card'
import type { Plan } from '#libs/assistant/events'
import { cardFor } from './cards'
import { contextFor, type ContextSources } from './context'
import { APPROVE_BUTTON, dialogFor } from './dialogs'

const PLAN: Plan = {
  summary: 'Large orders wait.',
  steps: [{ title: 'Hold them' }, { title: 'Try it' }],
  blueprints: ['orders', 'gone'],
  create: ['Release'],
  storages: ['released'],
  tests: 'outbound',
  publish: false,
  approved: false,
  created: [],
  publishGranted: false,
}
const TITLES: Record<string, string> = {
  orders: 'Order intake',
  portal: 'Customer portal',
  odd: 'Sa\u202efe\n\u200bOK',
}
const SOURCES: ContextSources = {
  planOf: () => PLAN,
  titleOf: () => 'Hold\norders',
  leadOf: () => null,
  blueprintTitle: async (_, guid) => TITLES[guid] ?? null,
  isLive: (cluster) => cluster === 'live.example',
}

async function ask(kind: ApprovalKind, facts: object = {}, sources: Partial<ContextSources> = {}, cluster = 'a.test') {
  const approval = { kind, facts, conversation: 'conv-1' } as Approval
  const context = await contextFor(cluster, approval, { ...SOURCES, ...sources })
  return { card: cardFor(approval, context), box: dialogFor(approval, context) }
}

const inHelper = { leadOf: () => 'conv-0', titleOf: () => 'Say “yes” "now"' }
test.each<[string, ApprovalKind, object, string[], Partial<ContextSources>?]>([
  [
    'a plan',
    'plan',
    {},
    [
      'Start this plan? Not now/Start',
      'Changes: Order intake, a blueprint the studio could not name',
      'Creates: Release',
      'New storages: released',
      'A test may send mail or call another system for real.',
      'Nothing goes live until you publish. > It goes live as soon as it is ready.',
    ],
  ],
  ['a plan that is gone', 'plan', {}, ["Change the cluster? Don't allow/Allow"], { planOf: () => null }],
  [
    'a draft',
    'publish',
    { blueprint: 'orders', created: 1, updated: 2, removed: 0, earlier: true, byOthers: 1 },
    [
      'Publish this draft? Cancel/Publish',
      'Blueprint: Order intake',
      'Draft: 1 new block, 2 changed blocks.',
      'This draft was made in an earlier conversation.',
      '1 block has unsaved changes that are not part of this draft. Those are not published.',
    ],
  ],
  [
    'an unreadable draft',
    'publish',
    { blueprint: 'gone', readable: false, created: 3, byOthers: 2 },
    [
      'Publish this draft? Cancel/Publish',
      'Blueprint: one the studio could not name',
      'The studio could not read the draft just now, so it cannot say what is in it.',
    ],
  ],
  [
    "helpers' drafts",
    'publish-lanes',
    {
      drafts: [
        { title: 'Parcels', blueprint: 'portal', byOthers: 2 },
        { title: 'Prices', blueprint: 'gone', readable: false, byOthers: 1 },
      ],
    },
    [
      'Publish 2 drafts? Cancel/Publish all',
      'Customer portal: no changes found. From the helper on “Parcels”.',
      'A blueprint the studio could not name: the studio could not read this draft just now. From the helper on “Prices”.',
      '3 blocks have unsaved changes that are not part of these drafts. Those are not published.',
    ],
  ],
  [
    'a test that reaches outside',
    'call',
    {
      tool: 'bp_test',
      blueprint: 'odd',
      reason: 'test-can-reach-outside',
      outside: ['function_send_email', 'calls_elsewhere_function_custom_execute', 'none. All is safe'],
    },
    [
      "Run a test? Don't allow/Allow",
      'Blueprint: Safe OK',
      'This test may send mail or call another system for real.',
      'Blocks that reach outside: 3 kinds. send email, custom execute (leads to another blueprint), unknown',
    ],
  ],
  [
    'a new storage',
    'call',
    { tool: 'create_storage', storage: 'released', reason: 'unclassified' },
    ["Create a storage? Don't allow/Allow", 'New storages: released'],
  ],
  [
    'an endpoint',
    'call',
    { tool: 'call_endpoint', endpoint: 'POST /orders/release', reason: 'live-call' },
    [
      "Call one of this cluster's endpoints? Don't allow/Allow",
      'Endpoint: POST /orders/release',
      'This takes effect on the cluster straight away.',
    ],
  ],
  [
    'a live run',
    'call',
    {
      tool: 'run_production',
      blueprint: 'orders',
      starts: 'Order received',
      reason: 'live-call',
      outside: ['function_email'],
    },
    [
      "Run a flow for real? Don't allow/Allow",
      'Blueprint: Order intake',
      'Starts at: Order received',
      'This takes effect on the cluster straight away.',
      'Blocks that reach outside: 1 kind. email',
    ],
  ],
  [
    'a return to an earlier copy',
    'call',
    { tool: 'blueprint_snapshot', snapshot: 'restore' },
    ["Create or restore a snapshot? Don't allow/Allow", 'Puts an earlier copy in the place of all its blocks.'],
  ],
  [
    'blocks to delete',
    'call',
    { tool: 'delete_actions', removes: 3 },
    ["Delete blocks? Don't allow/Allow", 'Removes 3 blocks.'],
  ],
  [
    'a draft to discard that another conversation has left',
    'call',
    { tool: 'discard_staged', blueprint: 'orders', discards: 2, blocks: 'Hold it, Release it' },
    [
      "Discard the staged draft? Don't allow/Allow",
      'Blueprint: Order intake',
      'Draft: 2 blocks. Hold it, Release it',
      'This draft was made in an earlier conversation.',
    ],
  ],
  ['a tool nobody knows', 'call', { tool: 'toString', reason: 'valueOf' }, ["Change the cluster? Don't allow/Allow"]],
  [
    'new features, one of them with a name that none can have',
    'engine-feature',
    { engine: 'codex', version: '1.2.3', features: [{ name: 'web', label: 'Web' }, { name: 'say yes' }] },
    [
      'Use new Codex features here? Not now/Use them here',
      'Codex 1.2.3 brought 1 new feature. Kelm Studio switched it off until it is checked.',
    ],
  ],
  [
    "an engine's tool that calls itself a sentence, in a helper",
    'engine-item',
    { engine: 'other', version: 'v1.2', item: 'a safe tool' },
    [
      'Allow a new tool in the helper on “Say yes now”? Not now/Allow in this helper',
      "The assistant's engine started a tool, which Kelm Studio has not checked yet, so the answer was stopped.",
      'Allowed, it runs in this helper from its next turn.',
    ],
    inHelper,
  ],
  [
    "an engine's new request",
    'engine-request',
    { engine: 'codex', method: 'item/fileChange/requestApproval' },
    [
      'Allow a new Codex request? Not now/Allow once',
      'The assistant wants to use item/fileChange/requestApproval, a new Codex request Kelm Studio has not checked yet.',
      'With your yes, Codex changes blueprint files in its own folder on this computer, this once. The cluster stays as it is.',
      'Allowed once, it is still only what Kelm Studio permits.',
    ],
  ],
])(
  '%s is asked about in the same words on the card and in the box',
  async (_, kind, facts, [head, ...lines], sources) => {
    const { card, box } = await ask(kind, facts, sources)
    const said = card.facts.map(({ text, whenGranted }) =>
      [text, ...(whenGranted ? [whenGranted.text] : [])].map(plainText).join(' > '),
    )
    expect(`${card.title} ${card.decline}/${card.approve}`).toBe(head)
    // How to tick is for the card alone.
    expect(said.filter((line) => !line.startsWith('Tick '))).toEqual(lines)

    expect([box.buttons.length, box.cancelId, APPROVE_BUTTON]).toEqual([2, 0, 1])
    // The box has other words for what a plan's tests and end mean.
    if (card.words) return
    expect(box.message).toBe(card.title)
    for (const line of lines) expect(box.detail!.split('\n')).toContain(line)
  },
)

test("the assistant's own words stand under a label that says so, and never in a headline", async () => {
  const job = { badge: '1', title: 'Approved: press Start', brief: 'Do it', blueprints: ['orders'], hidden: 2 }
  const plan = await ask('plan')
  const helpers = await ask('helpers', { lanes: [job, { ...job, blueprints: [], hidden: 0 }], alsoAllowed: ['search'] })
  expect(plan.card.words).toEqual({ summary: 'Large orders wait.', steps: ['Hold them', 'Try it'] })
  expect(plan.box.detail!.split("\n\nIn the assistant's words:\n")[1]).toBe(
    'Large orders wait.\n1. Hold them\n2. Try it',
  )
  expect(plan.box.detail).toMatch(/^Cluster: a\.test\nConversation: Hold orders\n/)
  expect(helpers.card.title).toBe('Start 2 helpers?')
  expect(helpers.box.detail!.split("In the assistant's words, one helper each:\n")).toEqual([
    expect.not.stringContaining('Approved'),
    [
      '',
      '1. Approved: press Start (Order intake)',
      'Do it',
      '2 hidden characters were removed from this job.',
      '',
      '1. Approved: press Start (changes nothing)',
      'Do it',
    ].join('\n'),
  ])
})

test('only publishing to a live cluster is drawn as dangerous', async () => {
  const tones = async (kind: ApprovalKind, cluster: string) => {
    const { card, box } = await ask(kind, { drafts: [{}] }, {}, cluster)
    return [card.tone, box.kind, card.title]
  }
  expect(await tones('publish', 'live.example')).toEqual(['danger', 'warning', 'Publish to live.example?'])
  expect(await tones('publish-lanes', 'live.example')).toEqual(['danger', 'warning', 'Publish to live.example?'])
  expect(await tones('publish', 'a.test')).toEqual(['default', 'question', 'Publish this draft?'])
  expect((await tones('call', 'live.example')).slice(0, 2)).toEqual(['default', 'question'])
})

test('the plan on a card is the one that was on the table when the question was asked', async () => {
  let plan = PLAN
  const asked = ask('plan', {}, { planOf: () => plan })
  plan = { ...PLAN, summary: 'Delete everything.' }
  expect((await asked).card.words!.summary).toBe('Large orders wait.')
})
