/*
 * Plays whole conversations against a simulated world, from handing out jobs to publishing what
 * the helpers have left. The text of a message is the script of its turn, so a job's brief decides
 * which tools its helper calls and what it says. Work goes on after `send` has answered, and so
 * the tests wait for events in the world's record, mostly by counting them before and after. They
 * bend the world through its hooks, such as `reach` for tool calls, `decide` for the operator's
 * answers, and `spawn` and `takes` for engines.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import type { AssistantOptions } from './assistant'
import { createAttachments } from './attachments'
import { CLUSTER, createWorld, guid, heard, type Turn } from './test-assistant'

vi.mock('./route', () => import('./test-route'))

const [A, B, C] = 'abc'.split('').map(guid) as [string, string, string]
const job = (title: string, brief: string, ...blueprints: string[]) => ({ title, brief, blueprints })

/**
 * A studio in which a message is a list of jobs to hand out, or lines of what to do: "stage", "publish" or "say"; "ask" is a
 * publish whose answer nobody waits for.
 */
function start(options: Partial<AssistantOptions> = {}) {
  const world = createWorld()
  /** What came of handing out jobs, in the words that the engine got. */
  const told: string[] = []
  const turns: Turn[] = []
  const tools: Record<string, string> = { stage: 'stage_flow', publish: 'publish_staged' }
  const until = async <T>(look: () => T): Promise<T> => vi.waitFor(look, { interval: 5 })
  world.play = async (turn) => {
    turns.push(turn)
    // A refusal is recorded here just like a success, so the entries of `told` follow the order in
    // which the calls were answered.
    if (turn.text.startsWith('{')) return void told.push(await turn.call('helpers_start', JSON.parse(turn.text)))
    for (const line of turn.text.split('\n')) {
      const [does = '', what = ''] = line.split(/ (.*)/)
      if (does === 'say') turn.say(what)
      if (does === 'ask') {
        void turn.call('publish_staged', { blueprintGuid: what })
        // The turn may end only once the question is open, or there would be nothing to cancel.
        // Until an approval is heard the look throws, and `waitFor` tries again.
        await until(() => expect(heard(world, 'approval-needed').at(-1)!.approval.kind).toBe('publish'))
      }
      // The tool's result becomes the turn's answer, which is how a refusal gets into the history
      // that a test reads.
      if (tools[does]) turn.say(await turn.call(tools[does], { blueprintGuid: what }))
    }
  }
  let studio = world.openStudio(options)
  return {
    world,
    told,
    turns,
    // A function, because `restart` puts another studio in this variable.
    studio: () => studio,
    async restart() {
      await studio.stopAll()
      studio = world.openStudio(options)
    },
    /** Answers the conversation that hands them out, and its helpers, once all of these have ended. */
    async handOut(...jobs: object[]) {
      // The record keeps the events of earlier batches, so the wait is for one more than there
      // were before the message.
      const count = heard(world, 'helpers-done').length
      const sent = await studio.send(CLUSTER, null, { text: JSON.stringify({ jobs }) })
      await until(() => expect(heard(world, 'helpers-done')).toHaveLength(count + 1))
      return {
        lead: (sent as { conversation: string }).conversation,
        helpers: heard(world, 'helpers-started')
          .at(-1)!
          .lanes.map(({ id }) => id),
      }
    },
    /** Answers what the helper did with it. */
    async answer(helper: string, text: string) {
      // The end of any helper counts here, so no other one should be at work during this call.
      const count = heard(world, 'lane-ended').length
      await studio.send(CLUSTER, helper, { text })
      await until(() => expect(heard(world, 'lane-ended')).toHaveLength(count + 1))
      return heard(world, 'lane-ended').at(-1)!
    },
  }
}

test('helpers change what is theirs, and one yes publishes what they have left', async () => {
  const { world, told, turns, studio, handOut, answer } = start()
  const questions: unknown[] = []
  world.hear = (event) => void (event.type === 'approval-needed' && questions.push(event.approval))
  // The second job also tries to stage the first one's blueprint. The ends below show that only B
  // became its change.
  const { lead, helpers } = await handOut(
    job('Orders', `stage ${A}\nsay Done.`, A),
    job('Mail', `stage ${A}\nstage ${B}`, B),
    job('Look', 'say Shall I?'),
  )
  expect(questions).toMatchObject([{ kind: 'helpers', conversation: lead, facts: { lanes: [{ badge: '1' }, {}, {}] } }])
  expect(told[0]).toContain('The operator started 3 helpers: “Orders”, “Mail”, “Look”.')
  // `turns[0]` is the lead's own turn, and the helpers are brought up in the order of their jobs,
  // so `turns[1]` belongs to “Orders”.
  expect(turns[1]!.preamble).toContain(`- ${A} (named “Orders” on the cluster)`)
  // Ends come in the order in which the helpers finish, so they are sorted back into the order of
  // the jobs.
  const ends = heard(world, 'lane-ended').toSorted((a, b) => helpers.indexOf(a.helper) - helpers.indexOf(b.helper))
  expect(ends.map(({ state, changed }) => [state, changed.map((change) => change.guid)])).toEqual([
    ['changed', [A]],
    ['changed', [B]],
    ['question', []],
  ])
  expect(heard(world, 'helpers-done')[0]!.text).toContain('Two of three helpers made their change. “Look” needs')
  expect(studio().list(CLUSTER)).toMatchObject([{ id: lead, busy: false }])

  // Nobody else ends the draft of a helper, or is offered that, nor starts another one on it.
  expect(await studio().draftTaker(CLUSTER, lead, A)).toBe('helper')
  // The lead itself tries to publish the draft. The refusal shows up in its history, because the
  // turn says what the tool answered.
  await studio().send(CLUSTER, lead, { text: `publish ${A}` })
  await vi.waitFor(() => expect(JSON.stringify(studio().history(CLUSTER, lead))).toContain('belongs to the helper'))
  await studio().send(CLUSTER, lead, { text: JSON.stringify({ jobs: [job('Again', 'x', A)] }) })
  await vi.waitFor(() => expect(told[1]).toContain('unpublished draft of the helper that worked on “Orders”'))

  // Three helpers are named but only two have a draft, and the one without is not counted as
  // failed.
  expect(await studio().publishLanes(CLUSTER, lead, helpers)).toEqual({ ok: true, published: 2, failed: 0 })
  expect(questions.at(-1)).toMatchObject({ kind: 'publish-lanes', facts: { drafts: [{ title: 'Orders' }, {}] } })
  // A published blueprint may keep its entry in the map, so what counts is that the set of those
  // with a draft is empty.
  expect([...world.staged.values()].every((left) => !left.size)).toBe(true)
  expect(await studio().draftTaker(CLUSTER, lead, A)).toBeNull()
  expect(await studio().publishLanes(CLUSTER, lead, helpers)).toEqual({ ok: false, reason: 'nothing' })
  // What is live stays so, whatever else it says.
  expect((await answer(helpers[0]!, 'say It is live.')).state).toBe('published')
  // A new change after the publish takes the lane from published back to changed.
  expect((await answer(helpers[0]!, `stage ${A}`)).state).toBe('changed')
})

test('a helper’s question ends with its work, and its lane has the draft', async () => {
  const { world, studio, handOut } = start()
  // Null leaves the publish question open, while the one for the helpers' start gets its yes.
  world.decide = (kind) => (kind === 'publish' ? null : true)
  const { lead, helpers } = await handOut(job('Orders', `stage ${A}\nask ${A}`, A))
  // The first decision is about starting the helper. The second is about its own publish, which
  // was still open when its turn ended.
  expect(heard(world, 'approval-settled').map(({ decision }) => decision)).toEqual(['approved', 'cancelled'])
  await vi.waitFor(() => expect(world.engines.has(helpers[0]!)).toBe(false))
  expect(await studio().publishLanes(CLUSTER, lead, helpers)).toEqual({ ok: true, published: 1, failed: 0 })
})

test('what a helper has left is not lost while the cluster is away, and free when it was ended by hand', async () => {
  const { world, told, studio, handOut } = start()
  // With the state of the drafts out of reach, the lane has to keep the change it knows of, and
  // publishing answers “failed” instead of claiming that there is nothing.
  world.reach = (tool) => {
    if (tool === 'staged_status') throw new Error('away')
  }
  const { lead, helpers } = await handOut(job('Orders', `stage ${A}`, A))
  expect(heard(world, 'lane-ended')[0]).toMatchObject({ state: 'changed', changed: [{ guid: A }] })
  expect(await studio().publishLanes(CLUSTER, lead, helpers)).toEqual({ ok: false, reason: 'failed' })
  // Now the drafts can be looked up, but the publish itself breaks off. Whether it went through is
  // unknown, hence `isInDoubt` next to the failed count.
  world.reach = (tool) => {
    if (tool === 'publish_staged') throw new Error('away')
  }
  const inDoubt = { ok: true, published: 0, failed: 1, isInDoubt: true }
  expect(await studio().publishLanes(CLUSTER, lead, helpers)).toEqual(inDoubt)
  world.reach = () => {}
  // The draft vanishes without the studio taking part, as when somebody discards it by hand. The
  // next call has to notice this, or A would stay taken.
  world.staged.clear()
  await handOut(job('Again', 'say Hello', A))
  expect(told.at(-1)).toContain('The operator started 1 helper')
})

test('a helper whose draft somebody else has ended is done, and does not ask for anything', async () => {
  const { world, handOut, answer } = start()
  // The lead is told of a helper's end by what is there then.
  world.reach = (tool) => void (tool === 'staged_status' && world.staged.clear())
  const { helpers } = await handOut(job('Orders', `stage ${A}\nsay Shall I go on?`, A))
  // The state remains a question because of what the helper said last. `draftGone` is what makes
  // the summary count it as made and leave out that it needs a call.
  expect(heard(world, 'lane-ended')[0]).toMatchObject({ state: 'question', draftGone: true })
  expect(heard(world, 'helpers-done')[0]!.text).toBe(
    'The helper made its change. “Orders” is done. Its draft was published, discarded or changed by somebody else.',
  )
  // The lost draft was told with the earlier end, so a later turn without a change does not bring
  // it up again.
  expect(await answer(helpers[0]!, 'say Which one?')).not.toHaveProperty('draftGone')
})

test('a helper whose blueprint was removed before it began has changed nothing', async () => {
  const { world, handOut } = start()
  // The blueprint is gone before the helper stages it, so that helper ends without a change and
  // the summary counts one of two.
  world.removed.add(A)
  await handOut(job('Orders', `stage ${A}`, A), job('Mail', `stage ${B}`, B))
  expect(heard(world, 'lane-ended').find(({ changed }) => !changed.length)).toMatchObject({ state: 'question' })
  expect(heard(world, 'helpers-done')[0]!.text).toContain('One of two helpers made their change.')
})

test('the summary tells what was published while the other helpers were at work', async () => {
  const { world, studio, handOut } = start()
  // The usual play is kept, since the other two jobs still need it.
  const { play } = world
  world.play = async (turn) => {
    if (turn.text === 'wait')
      await vi.waitFor(async () => {
        // Before the first end `ended` is undefined and reading its helper throws, so `waitFor`
        // looks again. The waiting helper is still at work when the publish goes through, which
        // puts that publish before the summary.
        const [started, ended] = [heard(world, 'helpers-started')[0]!, heard(world, 'lane-ended')[0]]
        expect(await studio().publishLanes(CLUSTER, started.conversation, [ended!.helper])).toMatchObject({ ok: true })
      })
    else await play(turn)
  }
  await handOut(job('Orders', `stage ${A}`, A), job('Look', 'wait'), job('Mail', `stage ${B}`, B))
  // Either name will do, because “Orders” or “Mail” may be the first to end.
  expect(heard(world, 'helpers-done')[0]!.text).toMatch(
    /Already live: “(Orders|Mail)”. The rest is not live until you publish.$/,
  )
})

test('a lead hears of drafts that others have ended since, and takes none for such while it is published', async () => {
  const { world, studio, handOut } = start()
  const { lead, helpers } = await handOut(job('Orders', `stage ${A}\nstage ${B}`, A, B), job('Mail', `stage ${C}`, C))
  // Skips the ends from the handing out, one for each of the two helpers, and leaves what was told
  // since.
  const ends = () => heard(world, 'lane-ended').slice(helpers.length)
  world.staged.delete(A)
  // The check gives its result as an event and not as an answer. One draft of “Orders” is left, so
  // its lane still counts as changed and its draft not as gone.
  studio().checkLanes(CLUSTER, lead)
  await vi.waitFor(() => expect(ends()).toMatchObject([{ state: 'changed', changed: [{ guid: B }], draftGone: false }]))

  // The window hears of each published blueprint before the last one is.
  world.reach = (tool) => void (tool === 'publish_staged' && studio().checkLanes(CLUSTER, lead))
  expect(await studio().publishLanes(CLUSTER, lead, helpers)).toMatchObject({ published: 2 })
  // Another batch gives a late check time to be heard. Of the two ends expected below, one is from
  // the check above and one from this helper, so the publish must have added none.
  await handOut(job('Again', `stage ${A}`, A))
  expect(ends()).toHaveLength(2)
})

test('a draft that went with its blueprint is offered again once that is restored', async () => {
  const { world, studio, handOut } = start()
  const { lead, helpers } = await handOut(job('Orders', `stage ${A}\nstage ${B}`, A, B))
  async function look(state: string, ...left: string[]): Promise<void> {
    // Each look has to bring exactly one new end, which tells the state and the drafts that are
    // left at that moment.
    const count = heard(world, 'lane-ended').length
    studio().checkLanes(CLUSTER, lead)
    await vi.waitFor(() => expect(heard(world, 'lane-ended')).toHaveLength(count + 1))
    expect(heard(world, 'lane-ended').at(-1)).toMatchObject({ state, changed: left.map((guid) => ({ guid })) })
  }
  world.removed.add(A)
  await look('changed', B)
  world.removed.add(B)
  // With both blueprints removed no change is left, and the lane falls back to a question.
  await look('question')
  world.removed.clear()
  // The list is compared in order: B comes first here, although A was staged first.
  await look('changed', B, A)
  expect(await studio().publishLanes(CLUSTER, lead, helpers)).toMatchObject({ published: 2 })
})

test('a draft that a colleague takes over as its publish begins is not asked about, and its lane says so', async () => {
  const { world, studio, handOut } = start()
  const { lead, helpers } = await handOut(job('Orders', `stage ${A}`, A))
  // The draft changes hands inside the publish, at the moment the blueprint's actions are read. A
  // check made only before that would still find the helper's draft and ask the operator about it.
  world.reach = (tool) => void (tool === 'get_blueprint_actions' && world.staged.set(A, new Set(['colleague'])))
  expect(await studio().publishLanes(CLUSTER, lead, helpers)).toEqual({ ok: false, reason: 'nothing' })
  expect(heard(world, 'approval-needed').map(({ approval }) => approval.kind)).toEqual(['helpers'])
  expect(heard(world, 'lane-ended').at(-1)).toMatchObject({ changed: [], draftGone: true })
})

test('a helper whose engine does not start, or does not take its job, has failed at once', async () => {
  const { world, handOut } = start()
  world.spawn = (id) => {
    // The lead's engine starts before any helpers are announced, so the lookup gives undefined
    // then and only the first helper breaks.
    if (heard(world, 'helpers-started')[0]?.lanes[0]!.id === id) throw new Error('broken')
  }
  world.takes = (text) => text !== 'deaf'
  await handOut(job('One', 'x', A), job('Two', 'deaf', B), job('Three', `stage ${C}`, C))
  expect(heard(world, 'lane-ended').map(({ state }) => state)).toEqual(['failed', 'failed', 'changed'])
  // The first code is the state of the engine that did not start, the second stands for a job that
  // was not taken. Neither keeps the third helper from its work.
  expect(heard(world, 'error').map(({ code }) => code)).toEqual(['failed', 'engine'])
})

test('what is being handed to one helper is not handed to another, and five work at once', async () => {
  const { world, told, turns, studio } = start()
  world.decide = () => null
  const ask = (...jobs: object[]) => studio().send(CLUSTER, null, { text: JSON.stringify({ jobs }) })
  // Two equal jobs in one call are fine; only the blueprint makes jobs exclude each other here.
  await ask(job('Orders', 'hang', A), job('Look', 'hang'), job('Look', 'hang'))
  await vi.waitFor(() => expect(heard(world, 'approval-needed')).toHaveLength(1))
  await ask(job('Again', 'x', A))
  // The first call is still waiting for its yes, yet it has reserved A already. So the second one
  // is refused first and gets `told[0]`.
  await vi.waitFor(() => expect(told).toEqual([expect.stringContaining('“Orders” is being handed to a helper right')]))
  const { id, digest } = heard(world, 'approval-needed')[0]!.approval
  const { play } = world
  // These turns never finish, which keeps three helpers at work for the count below.
  world.play = (turn) => (turn.text === 'hang' ? new Promise(() => {}) : play(turn))
  studio().answer(id, digest, true)
  await vi.waitFor(() => expect(told[1]).toContain('The operator started 3 helpers'))
  // Five may work at once and three do, so three more are refused with room for 2, and none of
  // them starts.
  await ask(...Array(3).fill(job('More', 'x')))
  await vi.waitFor(() => expect(told[2]).toContain('Only 2 more helpers can start'))
  // Three leads have had a turn. The hanging helpers never reach the play that records turns.
  expect(turns).toHaveLength(3)
})

test('the same jobs, handed out twice at once, are shown once and started once', async () => {
  const { world, studio } = start()
  const args = { jobs: [job('Look', 'say Hello')] }
  const told: string[] = []
  world.play = async (turn) => {
    if (turn.text === 'go')
      told.push(...(await Promise.all([turn.call('helpers_start', args), turn.call('helpers_start', args)])))
  }
  await studio().send(CLUSTER, null, { text: 'go' })
  await vi.waitFor(() => expect(told).toHaveLength(2))
  // Either call may be the one that starts the helper, so the answers are sorted before they are
  // compared.
  expect(told.toSorted()).toEqual([
    expect.stringContaining('The operator started 1 helper'),
    expect.stringContaining('none was started twice'),
  ])
  expect([heard(world, 'approval-needed').length, heard(world, 'helpers-started').length]).toEqual([1, 1])
})

test('helpers that start without a question may not publish, and know that nobody has read their job', async () => {
  const { world, turns, handOut, answer } = start()
  // Publish questions get a no, so the publish below can only succeed because the yes to the start
  // included it.
  world.decide = (kind) => kind !== 'publish' && { publishWhenReady: true }
  const asked = await handOut(job('Orders', `stage ${A}\npublish ${A}`, A))
  expect(heard(world, 'lane-ended')[0]).toMatchObject({ state: 'published', published: [A] })
  expect([turns[1]!.context.from, turns[1]!.preamble]).toEqual([undefined, expect.stringContaining('chose to publish')])
  // The yes was for the job, and not for what is said later.
  expect(await answer(asked.helpers[0]!, `stage ${A}\npublish ${A}`)).toMatchObject({ state: 'changed', published: [] })

  // With this setting nobody is asked at the start, so the `publishWhenReady` from above never
  // comes into play and the helper's publish meets the no.
  world.settings.assistantAutoStart = [`${CLUSTER} ann`]
  await handOut(job('Mail', `stage ${B}\npublish ${B}`, B))
  expect(heard(world, 'lane-ended').at(-1)).toMatchObject({ state: 'changed', published: [] })
  expect(turns.at(-1)!.context.from).toBe('lead')
  expect(turns.at(-1)!.preamble).toContain('The operator did not see it')
  expect(heard(world, 'user-message').at(-1)!.by).toBe('assistant')
})

test('a helper that is answered after a restart works on all that is its own, however much', async () => {
  const { world, restart, handOut, answer } = start()
  // Sixteen letters with two forms each make 32 blueprints: 20 go with the job, and the other 12
  // are written into the stored record as created by the helper.
  const many = [...'0123456789abcdef'].flatMap((letter) => [guid(letter), `${letter.repeat(64)}a01`])
  const { helpers } = await handOut(job('Orders', 'say Hello', ...many.slice(0, 20)))
  await restart()
  // The record is changed after the restart but before the helper is written to, so its next turn
  // has to work from what is stored.
  const path = [...world.stored.keys()].find((name) => name.includes(helpers[0]!))!
  const record = JSON.parse(world.stored.get(path)!)
  world.stored.set(path, JSON.stringify({ ...record, lane: { ...record.lane, created: many.slice(20) } }))
  expect(await answer(helpers[0]!, `stage ${many.at(-1)}`)).toMatchObject({ changed: [{ guid: many.at(-1) }] })
  // The one question is that of the start; staging a blueprint known only from the record raised
  // none.
  expect(heard(world, 'approval-needed')).toHaveLength(1)
})

test('files go with the message that the engine takes, and on to the helper whose job names them', async () => {
  const home = temporaryFolder()
  const attachments = createAttachments({ dir: join(home, 'staged'), log: recordingLog() })
  const { world, turns, studio } = start({ attachments, clusterDirFor: () => home })
  const page = { on: () => () => {} }
  writeFileSync(join(home, 'plan.png'), 'plan')
  const staged = await attachments.stagePicked({ cluster: CLUSTER, page }, join(home, 'plan.png'))
  const tickets = staged.ok ? [staged.ticket.id] : []
  const send = (conversation: string | null) =>
    studio().send(CLUSTER, conversation, { text: ' ', context: { attachments: tickets }, page })

  // The engine refuses the first message. Its conversation and the staged file have to survive
  // that, so the same tickets can be sent again.
  world.takes = () => false
  const refused = await send(null)
  expect(refused).toMatchObject({ ok: false, reason: 'engine' })
  world.takes = () => true
  const conversation = refused.ok || refused.state ? null : refused.conversation!
  expect(await send(conversation)).toMatchObject({ ok: true, conversation })
  const plan = { name: 'plan.png', kind: 'image' }
  // One message is heard, so the refused one left none. The blank text is replaced, since a file
  // came with it.
  expect(heard(world, 'user-message')).toMatchObject([{ text: 'See the attached file.', attachments: [plan] }])
  await vi.waitFor(() => expect(turns[0]!.context.attachments).toMatchObject([{ path: 'attachments/plan.png' }]))
  // The tickets were used up by the message that was taken, which leaves a blank text with no
  // file. That is refused before a conversation is made for it.
  expect(await send(null)).toEqual({ ok: false, reason: 'empty' })
  expect(studio().list(CLUSTER)).toHaveLength(1)

  // The job names the file as the lead's conversation knows it, and the start copies it into the
  // helper's own workspace.
  const jobs = [{ ...job('Look', 'say Seen'), attachments: ['plan.png'] }]
  await vi.waitFor(() => expect(studio().list(CLUSTER)[0]!.busy).toBe(false))
  await studio().send(CLUSTER, conversation, { text: JSON.stringify({ jobs }) })
  await vi.waitFor(() => expect(heard(world, 'lane-ended')).toHaveLength(1))
  expect(turns.at(-1)!.context.attachments).toMatchObject([{ path: 'attachments/plan.png', data: 'cGxhbg==' }])
})
