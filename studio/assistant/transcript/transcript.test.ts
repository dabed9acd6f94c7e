/*
 * Plays lists of events into a transcript and compares what comes out: the rows in their order,
 * the questions that are open, the state of a plan, and the drafts that a turn has left. Small
 * builders make the events, play stamps them with times and applies them in order, and rows boils
 * each item down to a word or two. Many tests play further events into the same transcript and
 * look at it again, so they rely on its being changed in place. Messages that are sent or refused
 * on the page go in through addUserMessage and refuseUserMessage instead of an event.
 */
import type { Approval, ApprovalDecision, ApprovalKind } from '#libs/assistant/approvals'
import type { AssistantEvent, NewEvent, Plan, StoredEvent } from '#libs/assistant/events'
import { expect, test } from 'vitest'
import { contextPercent } from './engine-words'
import type { Item, Transcript } from './items'
import { laneUnpublished, lanesToPublish } from './lanes'
import { endsDraft, publishes, stagesDraft, takesBack } from './tool-sentences'
import { addUserMessage, applyAssistantEvent, newTranscript, refuseUserMessage, rowsWithCards } from './transcript'
import { lastTurnDrafts, planRows, UNDO, workDuration, workNow, workSummary } from './work'
import { doneLine, planNote, workTitle } from './work-texts'

/**
 * Has the form that blueprintLink accepts: 64 hexadecimal digits and a short tail. The first
 * letter tells the blueprints apart, so rows prints A as 'card a'.
 */
const guid = (letter: string) => `${letter.repeat(64)}a01`
const [A, B] = [guid('a'), guid('b')]

/**
 * The id doubles as the text, so an expected row names the message that an event refers to.
 */
const user = (id: string, queued = false): NewEvent => ({ type: 'user-message', id, text: id, queued })
const text = (said: string): NewEvent => ({ type: 'text', text: said })
const start = (id: string, tool = 'get_flow', blueprint?: string): NewEvent => ({
  type: 'tool-started',
  id,
  tool,
  blueprint,
})
const finish = (id: string, tool = 'get_flow', ok = true): NewEvent => ({ type: 'tool-finished', id, tool, ok })
/**
 * The plain end of a turn. Tests spread it and override ok or stopped for the other endings.
 */
const done: NewEvent = { type: 'turn-done', ok: true, stopped: false }
/**
 * Always three steps, so expected states have three entries. The blueprints matter too: a plan
 * that names some is held to making a change.
 */
const plan = (approved: boolean, blueprints: string[] = []): Plan => ({
  summary: 'All',
  steps: [{ title: 'one' }, { title: 'two' }, { title: 'three' }],
  blueprints,
  create: [],
  storages: [],
  tests: 'none',
  publish: false,
  approved,
  created: [],
  publishGranted: false,
})

/** Events happen a second apart. */
const play = (events: readonly NewEvent[], transcript = newTranscript()): Transcript =>
  events.reduce((before, event, at) => applyAssistantEvent(before, { ...event, at: (at + 1) * 1000 }), transcript)

/** Each row in a word or two. */
const rows = (transcript: Transcript): string[] =>
  rowsWithCards(transcript).map((item) => {
    if (item.kind === 'user') return `${item.text}${item.queued ? ' waits' : ''}${item.cancelled ? ' unsent' : ''}`
    if (item.kind === 'assistant') return `"${item.text}"`
    // Shows the outcome, or 'works' while there is none, then the log in order: notes in quotes,
    // steps by their id. So 'done: "Let me see." 1 2' is a note followed by two steps.
    if (item.kind === 'work')
      return `${item.outcome ?? 'works'}: ${item.log.map((entry) => (entry.type === 'note' ? `"${entry.text}"` : entry.id)).join(' ')}`
    return item.kind === 'blueprint' ? `card ${item.guid[0]}` : item.kind
  })

/**
 * Each lane's id is the given one behind 'conv-', and events about a helper have to use that full
 * form. All lanes share one batch, which the key of their item is made from.
 */
const lanes = (...ids: string[]): NewEvent => ({
  type: 'helpers-started',
  batch: 'batch-1',
  lanes: ids.map((id) => ({ id: `conv-${id}`, title: id, badge: '', shared: false, blueprints: [A] })),
})

// Each case holds its name, the events and the rows they must end in. The words ' Let me see. '
// come out trimmed when they become a note, and the blank text between two steps leaves none at
// all. Cases without a 'turn-done' show their work as 'works', since nothing has ended it.
test.each<[string, NewEvent[], string[]]>([
  ['text grows', [user('q'), text('Hel'), text('lo')], ['q', '"Hello"']],
  [
    'words between steps become notes, the last ones stay the answer',
    [user('q'), text(' Let me see. '), start('1'), text(' \n'), start('2'), finish('2'), text('Done.'), done],
    ['q', 'done: "Let me see." 1 2', '"Done."'],
  ],
  [
    'what a turn has ended with stays when a step is allowed only then',
    [user('q'), text('Please confirm.'), done, start('1'), finish('1'), { type: 'studio-run-done' }],
    ['q', '"Please confirm."', 'done: 1'],
  ],
  [
    'whatever a turn makes stands above the messages that wait',
    [user('q'), start('1'), user('r', true), user('s', true), text('a'), { type: 'error', code: 'busy' }],
    ['q', 'works: 1', '"a"', 'error', 'r waits', 's waits'],
  ],
  [
    'the next message begins its turn above those that still wait',
    [user('q'), user('r', true), user('s', true), done, { type: 'message-started', id: 's' }, text('to s')],
    ['q', 's', '"to s"', 'r waits'],
  ],
  [
    'without an id the first message starts',
    [user('q'), user('r', true), user('s', true), done, { type: 'message-started', id: null }, text('to r')],
    ['q', 'r', '"to r"', 's waits'],
  ],
  [
    'a card stands below the last turn that has touched its blueprint',
    [user('q'), start('1', 'get_flow', A), start('2', 'get_flow', B), done, user('r'), start('3', 'get_flow', A)],
    ['q', 'done: 1 2', 'card b', 'r', 'works: 3', 'card a'],
  ],
  [
    'a stopped turn says so before its cards',
    [
      user('q'),
      start('1', 'get_flow', A),
      user('r', true),
      { type: 'queue-cleared', ids: ['r'] },
      { ...done, stopped: true } as NewEvent,
    ],
    ['q', 'stopped: 1', 'r unsent', 'stopped', 'card a'],
  ],
  [
    'helpers stay last in their turn',
    [
      user('q'),
      start('1', 'helpers_start'),
      finish('1', 'helpers_start'),
      lanes('aaaaaaaa'),
      text('They'),
      text(' work.'),
    ],
    ['q', 'works: 1', '"They work."', 'lanes'],
  ],
  [
    'an ended conversation sends nothing more',
    [user('q'), user('r', true), { type: 'conversation-ended' }],
    ['q', 'r unsent'],
  ],
  [
    'what is no event of a conversation changes nothing',
    [
      { type: 'toString' } as never,
      null as never,
      { type: 'approval-needed' } as never,
      { type: 'approval-settled' } as never,
    ],
    [],
  ],
])('%s', (_name, events, expected) => {
  expect(rows(play(events))).toEqual(expected)
})

test('a message refused in the middle of a turn neither cuts its answer nor its work in two', () => {
  const transcript = play([user('q'), start('1'), finish('1'), text('Half a sen')])
  // Sent while the turn goes on, so it is added as waiting. The refusal then turns it to unsent
  // and puts an error below it.
  addUserMessage(transcript, 'one too many', true, 'late')
  refuseUserMessage(transcript, 'late', 'queue-full')
  // What play returns is dropped, here and in later tests: the transcript that is passed in is
  // itself changed. Its times start again at 1000 with each call.
  play([text('tence')], transcript)
  // The second half has to find its answer although two items now stand below it. In places.ts,
  // isAside passes over a cancelled message and a 'queue-full' error, so the answer still counts
  // as the last item of the turn.
  expect(rows(transcript)).toEqual(['q', 'works: 1', '"Half a sentence"', 'one too many unsent', 'error'])
  play([start('2')], transcript)
  // The next step makes a note of the whole answer in the work that was there before. A second
  // work item would mean that the refused message had been taken for the start of a turn.
  expect(rows(transcript)).toEqual(['q', 'works: 1 "Half a sentence" 2', 'one too many unsent', 'error'])
})

test('the end of a turn is not that of the messages that were sent after its Stop', () => {
  const stopped: NewEvent[] = [{ ...done, ok: false, stopped: true }, { type: 'conversation-ended' }]
  const transcript = play([user('q')])
  for (const id of ['r', 's']) addUserMessage(transcript, id, true, id)
  // The events go in one at a time, because neither may touch what was sent after the Stop. The
  // first lets r begin and leaves s waiting, and the end of the old conversation must change
  // nothing more.
  for (const event of stopped) {
    play([event], transcript)
    expect([rows(transcript), transcript.busy]).toEqual([['q', 'stopped', 'r', 's waits'], true])
  }
  // Both messages are on the page already. These events are the host's answer to them and must not
  // add them twice.
  play([user('r'), user('s', true), text('to r'), done, { type: 'message-started', id: 's' }], transcript)
  expect(rows(transcript)).toEqual(['q', 'stopped', 'r', '"to r"', 's'])
  // The same two events again, but now no message has been sent since, so this time they do end
  // the work.
  play(stopped, transcript)
  expect(transcript.busy).toBe(false)
})

test('a message that was not taken makes room for the next', () => {
  const transcript = newTranscript()
  // Whether the transcript is busy is read anew for each message: q finds it idle and is sent at
  // once, which makes it busy, so r has to wait.
  for (const id of ['q', 'r']) addUserMessage(transcript, id, transcript.busy, id)
  refuseUserMessage(transcript, 'q', 'failed')
  // With q refused, r no longer waits but takes its turn, so the transcript stays busy. Only when
  // r is refused too is nothing left to wait for.
  expect([rows(transcript), transcript.busy]).toEqual([['q unsent', 'error', 'r'], true])
  refuseUserMessage(transcript, 'r', 'failed')
  expect([rows(transcript), transcript.busy]).toEqual([['q unsent', 'error', 'r unsent', 'error'], false])
})

test("the host's answer to a message changes the one that is shown already", () => {
  // The text holds a character of no width, which the host takes out and reports as one hidden.
  const transcript = addUserMessage(newTranscript(), 'a\u200bb', true, 'm', [{ name: 'x.pdf', kind: 'pdf' }])
  applyAssistantEvent(transcript, { type: 'user-message', id: 'm', text: 'ab', queued: false, hidden: 1 })
  // The event names no attachments, so those of the first call have to survive it. A list in
  // toMatchObject must also match in length, which rules out a second message.
  expect(transcript.items).toMatchObject([{ text: 'ab', queued: false, hidden: 1, attachments: [{ name: 'x.pdf' }] }])
})

// Both turns use the id 'call-0'. The second finish has to settle the step of the later turn and
// leave the output and outcome of the first one alone.
test('steps are numbered anew in each run of the studio, so an old one keeps its answer', () => {
  const { items } = play([
    user('q'),
    start('call-0'),
    { ...finish('call-0'), output: 'old' } as NewEvent,
    done,
    user('r'),
    start('call-0'),
    { ...finish('call-0', 'get_flow', false), output: 'new' } as NewEvent,
  ])
  const steps = items.flatMap((item) => (item.kind === 'work' ? item.log : []))
  expect(steps).toMatchObject([
    { output: 'old', outcome: 'done' },
    { output: 'new', outcome: 'failed' },
  ])
})

test('a stored history that breaks off in the middle of a turn ended when its last event came', () => {
  // The last event carries no time, so the end has to be taken from the one before it.
  const history: StoredEvent[] = [
    { ...user('q'), at: 1000 },
    { ...start('1'), at: 4000 },
    { type: 'conversation-ended' },
  ]
  // Applied without play, which would put its own times over the stored ones.
  const transcript = history.reduce((before, event) => applyAssistantEvent(before, event), newTranscript())
  // From the message at 1000 to the step at 4000 makes 3000. Were the work still open, the present
  // time that is handed in would make it far longer.
  expect(workDuration(transcript.items[1] as Item<'work'>, Date.now())).toBe(3000)
  expect(transcript).toMatchObject({ busy: false, activity: null, ended: true, engine: null })
})

const asks = (id: string, kind: ApprovalKind): NewEvent => ({
  type: 'approval-needed',
  approval: { id, kind } as Approval,
})
const settled = (id: string, decision: ApprovalDecision): NewEvent => ({ type: 'approval-settled', id, decision })
const asked = ({ questions }: Transcript) => questions.map(({ id }) => id)

test('a question waits until it is settled, behind those before it and after the end of a turn', () => {
  const transcript = play([user('q'), ...['x', 'y', 'z'].map((id) => asks(id, 'publish-lanes')), done])
  expect(asked(transcript)).toEqual(['x', 'y', 'z'])
  // Settled out of order and with different decisions: either way the question goes, and z keeps
  // its place though the turn is over.
  play([settled('y', 'expired'), settled('x', 'approved')], transcript)
  expect(asked(transcript)).toEqual(['z'])
  // So does a history that was stored when the studio was killed.
  play([{ type: 'conversation-ended' }, asks('now', 'publish-lanes')], transcript)
  // The end of the conversation has dropped z. Only what was asked after it is still open.
  expect(asked(transcript)).toEqual(['now'])
})

test('a plan goes forward only, and is declined by any answer but a yes', () => {
  const planned: NewEvent = { type: 'plan-ready', plan: plan(false), autoStarted: false }
  // The plan is put forward twice, each time with a question of its own, and both belong to the
  // same work.
  const transcript = play([user('q'), planned, asks('w', 'plan'), planned, asks('x', 'plan')])
  const work = transcript.items[1] as Item<'work'>
  // A function, since the states are worked out from the work as it is at each call.
  const states = () => planRows(work).map(({ state }) => state)
  expect(states()).toEqual(['waiting', 'waiting', 'waiting'])

  play([settled('w', 'cancelled')], transcript)
  // Cancelling the question about the earlier plan declines nothing while x is still open. Once x
  // itself expires, the work counts as declined.
  expect([work.declined, asked(transcript)]).toEqual([false, ['x']])
  play([settled('x', 'expired')], transcript)
  expect([work.declined, asked(transcript)]).toEqual([true, []])

  play([{ type: 'plan-ready', plan: plan(true), autoStarted: false }], transcript)
  expect(states()).toEqual(['running', 'waiting', 'waiting'])
  // Only the first index moves the plan. 0 would take it back, 3 lies past its last step, and -1
  // and 0.5 are no steps at all.
  for (const index of [1, 0, 3, -1, 0.5]) play([{ type: 'plan-step', index }], transcript)
  expect(states()).toEqual(['done', 'running', 'waiting'])
  play([{ ...done, ok: false } as NewEvent], transcript)
  // A turn that fails stops the step it was at; the one before it stays done and the one after it
  // was never begun.
  expect(states()).toEqual(['done', 'stopped', 'waiting'])
})

test.each<[string, NewEvent[], boolean]>([
  ['ended its turn before the answer', [done, settled('x', 'cancelled')], true],
  ['was told no', [settled('x', 'declined'), done], false],
  ['was stopped', [settled('x', 'cancelled'), { ...done, stopped: true } as NewEvent], false],
])('a plan that was not started says why if the assistant %s', (_name, events, isTold) => {
  const planned: NewEvent = { type: 'plan-ready', plan: plan(false), autoStarted: false }
  const work = play([user('q'), planned, asks('x', 'plan'), ...events]).items[1] as Item<'work'>
  // The title is the same in all three cases. The note appears only where the turn ended before
  // the answer came, not after a no or a Stop.
  expect([workTitle(work, 0), planNote(work) !== '']).toEqual(['Plan not started', isTold])
})

test.each([true, false])('tells what work is at, and what it came to; stopped: %s', (stopped) => {
  // Step 2 is left without its finish, so the turn ends while it is still open.
  const transcript = play([user('q'), start('1'), finish('1'), start('2', 'stage_flow')])
  const work = transcript.items[1] as Item<'work'>
  expect(workNow(work)).toEqual({ tool: 'stage_flow' })
  play([{ ...done, stopped } as NewEvent], transcript)
  // Its answer may still come.
  expect([workNow(work), workSummary(work)]).toEqual([null, { tools: ['get_flow'], steps: 2, failed: 0, notes: 0 }])
  // Step 2 is among the steps but not among the tools, so the line doesn't claim that a change was
  // staged.
  expect(doneLine(work)).toBe('Read 1 thing on the cluster')
  // The finish that comes after the turn has ended is still taken in, and turns step 2 into a
  // failed one.
  play([{ ...finish('2', 'stage_flow'), ok: false } as NewEvent], transcript)
  expect(doneLine(work)).toBe('Read 1 thing on the cluster (1 did not work)')
  // Leaves the failed step alone in the log, so there is no finished work to sum up and the line
  // tells of the failure only.
  work.log.shift()
  expect(doneLine(work)).toBe('1 step did not work')
})

/**
 * Its finish is marked unchecked, which is why cases built with it expect the blueprint under
 * unchecked as well. The case that undoes one of two publishes B without the mark, so its list
 * stays empty.
 */
const publish = (id: string, blueprint: string): NewEvent[] => [
  start(id, 'publish_staged', blueprint),
  { ...finish(id, 'publish_staged'), unchecked: true } as NewEvent,
]
const stage = (id: string, blueprint: string, ok = true): NewEvent[] => [
  start(id, 'stage_flow', blueprint),
  finish(id, 'stage_flow', ok),
]
// A draft outlives the next message, while what was published is told only until then. The message
// UNDO is the exception: after it, a publish is still listed unless the undo has worked, and then
// only the blueprint it names is taken off.
test.each<[string, NewEvent[], object]>([
  ['published', [...stage('1', A), ...publish('2', A)], { drafts: [], published: [A], unchecked: [A] }],
  ['changed again', [...publish('1', A), ...stage('2', A)], { drafts: [A], published: [], unchecked: [] }],
  ['refused', stage('1', A, false), { drafts: [], published: [], unchecked: [] }],
  ['asked on', [...stage('1', A), done, user('r')], { drafts: [A], published: [], unchecked: [] }],
  ['changed two', [...stage('1', A), ...stage('2', B)], { drafts: [A, B], published: [], unchecked: [] }],
  [
    'published another',
    [...stage('1', A), ...stage('2', B), done, user('r'), ...publish('3', B)],
    { drafts: [A], published: [B], unchecked: [B] },
  ],
  [
    'published before the last message',
    [...stage('1', A), ...publish('2', A), done, user('r')],
    { drafts: [], published: [], unchecked: [] },
  ],
  [
    'tried in vain to undo',
    [...publish('1', A), done, user(UNDO), start('2', 'undo_last_apply', A), finish('2', 'undo_last_apply', false)],
    { drafts: [], published: [A], unchecked: [A] },
  ],
  [
    'undone',
    [...publish('1', A), done, user(UNDO), start('2', 'undo_last_apply', A), finish('2', 'undo_last_apply')],
    { drafts: [], published: [], unchecked: [] },
  ],
  [
    'published two, and undone one of them',
    [
      ...publish('1', A),
      start('2', 'publish_staged', B),
      finish('2', 'publish_staged'),
      done,
      user(UNDO),
      start('3', 'undo_last_apply', A),
      finish('3', 'undo_last_apply'),
    ],
    { drafts: [], published: [B], unchecked: [] },
  ],
  ['published two', [...publish('1', A), ...publish('2', B)], { drafts: [], published: [A, B], unchecked: [A, B] }],
])('what the last turn has left: %s', (_name, events, expected) => {
  const transcript = play([user('q'), ...events])
  expect(lastTurnDrafts(transcript, { stagesDraft, endsDraft, publishes, takesBack })).toEqual(expected)
})

const refuse = (kind: ApprovalKind): NewEvent[] => [asks('x', kind), settled('x', 'declined')]
test.each(['declined', 'expired'] as const)('a draft whose publishing was %s says so below the answer', (decision) => {
  // The facts of the question are the only thing in the second turn that names the blueprint, as
  // step 2 has none.
  const approval = { id: 'x', kind: 'publish', facts: { blueprint: A } as object } as Approval
  const transcript = play([
    user('q'),
    ...stage('1', A),
    text('Ready.'),
    done,
    user('r'),
    start('2'),
    finish('2'),
    { type: 'approval-needed', approval },
    { type: 'approval-settled', id: 'x', decision },
    text('It is live.'),
    done,
  ])
  // The card stands below the second answer, so the refused question counts as touching the
  // blueprint. The draft is still there too, whatever the answer claims.
  expect(rows(transcript)).toEqual(['q', 'done: 1', '"Ready."', 'r', 'done: 2', '"It is live."', 'card a'])
  expect(lastTurnDrafts(transcript, { stagesDraft, endsDraft, publishes, takesBack }).drafts).toEqual([A])
})

const step = (index: number): NewEvent => ({ type: 'plan-step', index })
const [ALL_DONE, NONE_DONE] = ['done done done', 'stopped waiting waiting']
// Every case ends with an answer and a turn that went well, so the states can't come from that
// alone. Where the only change failed, even the steps that were gone through fall back to not
// done. Where nothing but reading was tried, a failed read doesn't count against the plan.
test.each<[string, NewEvent[], string, string]>([
  ['whose change was made', stage('1', A), ALL_DONE, 'Done'],
  ['that only looked', [start('1'), finish('1', 'get_flow', false)], ALL_DONE, 'Done'],
  ['whose only change failed', [step(0), ...stage('1', A, false), step(1), step(2)], NONE_DONE, 'Did not finish'],
  ['whose only change was declined', refuse('call'), NONE_DONE, 'Did not finish'],
  ['whose change worked at the second try', [...stage('1', A, false), ...stage('2', A)], ALL_DONE, 'Done'],
  [
    'whose draft may not go live',
    [...stage('1', A), step(2), ...refuse('publish')],
    'done done stopped',
    'Did not finish',
  ],
])('a plan %s tells so when the assistant is done', (_, events, states, title) => {
  const started: NewEvent = { type: 'plan-ready', plan: plan(true), autoStarted: false }
  const work = play([user('q'), started, ...events, text('That is it.'), done]).items[1] as Item<'work'>
  const shown = planRows(work).map(({ state }) => state)
  // Only what stands before a comma or ' in' is compared, so the rest of the title may vary.
  expect([shown.join(' '), workTitle(work, 0).split(/,| in/)[0]]).toEqual([states, title])
})

test('a plan of changes is not done while none was made, as when each call was refused', () => {
  // Naming a blueprint makes this a plan of changes. Without any step it did not finish, although
  // its turn ended well.
  const started: NewEvent = { type: 'plan-ready', plan: plan(true, [A]), autoStarted: false }
  const shown = (events: NewEvent[]) =>
    workTitle(play([user('q'), started, ...events, done]).items[1] as Item<'work'>, 0)
  expect([shown([]), shown(stage('1', A))]).toEqual([expect.stringMatching('Did not'), expect.stringMatching('Done')])
})

test('a helper that changes a blueprint again has not published it', () => {
  // The same report is played twice, before and after publishing, and its list of published
  // blueprints is empty both times.
  const ended = (published: string[]): NewEvent => ({
    type: 'lane-ended',
    helper: 'conv-aaaaaaaa',
    state: 'changed',
    changed: [{ guid: A, created: 1, updated: 0, removed: 0 }],
    tested: true,
    published,
    answer: '',
  })
  const transcript = play([user('q'), lanes('aaaaaaaa', 'no'), ended([])])
  const item = transcript.items[1] as Item<'lanes'>
  // Two lanes were sent but one is kept: 'no' doesn't make an id that is taken for a helper's.
  expect([item.key, item.lanes.length, lanesToPublish(item)]).toEqual(['lanes-batch-1', 1, ['conv-aaaaaaaa']])
  play([{ type: 'lanes-published', results: [{ helper: 'conv-aaaaaaaa', blueprint: A, ok: true }] }], transcript)
  expect([laneUnpublished(item.lanes[0]!), lanesToPublish(item)]).toEqual([[], []])
  play([ended([])], transcript)
  // The later report counts as new changes, so the earlier publishing no longer covers them.
  expect(lanesToPublish(item)).toEqual(['conv-aaaaaaaa'])
})

test('figures are kept within their bounds, and a context needs its engine', () => {
  const context: NewEvent = { type: 'context', used: 50, window: 200 }
  // The context comes before any engine and is dropped. 123.6 is cut to 100, and NaN leaves that
  // figure as it was.
  const transcript = play([context, { type: 'limit', percent: 123.6 }, { type: 'limit', percent: NaN }])
  expect([transcript.engine, transcript.limit?.percent]).toEqual([null, 100])
  play([{ type: 'engine', engine: 'claude', model: 'm'.repeat(99), effort: null }, context], transcript)
  // The name of 99 letters is cut to 40, and 50 of 200 makes 25 percent.
  expect([transcript.engine?.model.length, contextPercent(transcript)]).toEqual([40, 25])
})

test('a chart without the form of one adds nothing', () => {
  const chart = { v: 1, form: 'pie', title: 'Sales', table: { columns: [], rows: [] }, plot: {} }
  // The first is whole. The next two fail on their version and on a table without rows. A trimmed
  // chart is kept by its title and form alone, which the last one, a 'cube' without a title,
  // doesn't manage.
  const events = [
    { chart },
    { chart: { ...chart, v: 2 } },
    { chart: { ...chart, table: { columns: [] } } },
    { trimmed: true, form: 'pie', title: 'Gone' },
    { trimmed: true, form: 'cube' },
  ].map((fields) => ({ type: 'chart', ...fields }) as unknown as AssistantEvent)
  const { items } = events.reduce((before, event) => applyAssistantEvent(before, event), newTranscript())
  expect(items).toMatchObject([
    { chart, title: 'Sales' },
    { chart: null, title: 'Gone', form: 'pie' },
  ])
})
