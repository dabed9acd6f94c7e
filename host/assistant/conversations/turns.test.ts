import { expect, test, vi } from 'vitest'
import { CLUSTER, createWorld, guid, heard, type Turn } from './test-assistant'

vi.mock('./route', () => import('./test-route'))

const ORDERS = guid('a')
const publish = { blueprintGuid: ORDERS }
const plan = { summary: 'Write it down', steps: ['Add a line'], blueprints: [ORDERS] }

/** A conversation whose turns do what a test says, one after the other. */
function startTalk() {
  const world = createWorld()
  const studio = world.openStudio()
  let conversation: string | null = null
  let turns = 0
  async function turn(play: (turn: Turn) => Promise<unknown>) {
    world.play = async (turn) => void (await play(turn))
    const sent = await studio.send(CLUSTER, conversation, { text: 'Go on' })
    conversation = (sent as { conversation: string }).conversation
    turns++
    await vi.waitFor(() => expect(heard(world, 'turn-done')).toHaveLength(turns))
  }
  return { world, studio, turn, asked: () => heard(world, 'approval-needed').map(({ approval }) => approval.kind) }
}

test('what a plan may publish without a question is published in the turn that it was started in, or asked about', async () => {
  const { world, turn, asked } = startTalk()
  world.decide = () => ({ publishWhenReady: true })
  const change = async ({ call }: Turn) => {
    await call('stage_flow', publish)
    await call('publish_staged', publish)
  }
  await turn(async (turn) => {
    await turn.call('studio_propose_plan', plan)
    await change(turn)
  })
  expect(asked()).toEqual(['plan'])
  await turn(({ call }) => call('studio_propose_plan', plan))
  // Whatever it has read by now may have told it to.
  await turn(change)
  expect(asked()).toEqual(['plan', 'plan', 'publish'])
})

test('a plan that nobody has started by the end of its turn is not started', async () => {
  const { world, studio, turn } = startTalk()
  world.decide = () => null
  const answer = vi.fn()
  await turn(async ({ call }) => {
    void call('studio_propose_plan', plan).then(answer)
    await vi.waitFor(() => expect(heard(world, 'approval-needed')).toHaveLength(1))
  })
  await vi.waitFor(() => expect(answer).toHaveBeenCalledWith(expect.stringMatching(/did not run/)))
  expect(heard(world, 'approval-settled')).toMatchObject([{ decision: 'cancelled' }])
  const { id, digest } = heard(world, 'approval-needed')[0]!.approval
  expect(studio.answer(id, digest, true)).toEqual({ ok: false, reason: 'gone' })
})

test('a draft that the operator lets go live after the turn is published, and the conversation rests', async () => {
  const { world, studio, turn } = startTalk()
  await turn(async ({ call }) => {
    await call('studio_propose_plan', plan)
    await call('stage_flow', publish)
  })
  world.decide = () => null
  await turn(async ({ call }) => {
    void call('publish_staged', publish)
    await vi.waitFor(() => expect(heard(world, 'approval-needed')).toHaveLength(2))
  })
  const { approval } = heard(world, 'approval-needed').at(-1)!
  expect(studio.answer(approval.id, approval.digest, true)).toEqual({ ok: true })
  await vi.waitFor(() => expect(world.events.at(-1)).toMatchObject({ type: 'studio-run-done' }))
  expect(heard(world, 'tool-finished').at(-1)).toMatchObject({ tool: 'publish_staged', ok: true })
})
