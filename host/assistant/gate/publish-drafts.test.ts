import { expect, test, vi } from 'vitest'
import { textResult } from './runs'
import { guid, startGate } from './test-gate'

const DRAFTS = [...'abcd'].map((letter) => ({
  grant: { conversation: `help-${letter}`, cluster: 'a.example' },
  blueprint: guid(letter),
  title: `Job ${letter}`,
}))

/** Four helpers' drafts, of which the last holds nothing. The operator's answer is what the test says. */
function start() {
  let isAway = false
  const versions = new Map(DRAFTS.map(({ blueprint }, at) => [blueprint, at < 3 ? 1 : 0]))
  const gate = startGate({
    draftOf: async (_, blueprint) => {
      const version = versions.get(blueprint)
      return { prints: version ? [`x:${version}`] : [], revisions: isAway ? null : { x: `r${version}` } }
    },
  })
  gate.decideBy(() => null)
  const answer = async (approve: boolean) => {
    await vi.waitFor(() => expect(gate.asked).toHaveLength(1))
    const { id, digest } = gate.asked[0]!
    gate.gate.answer(id, digest, approve)
  }
  const setAway = (away: boolean) => void (isAway = away)
  return { ...gate, versions, setAway, answer, publish: () => gate.gate.publishDrafts(gate.grant, DRAFTS) }
}

test('one yes publishes each draft from its own conversation, also when it was asked for twice', async () => {
  const { publish, answer, asked, sent } = start()
  const both = Promise.all([publish(), publish()])
  await answer(true)
  const [first, second] = await both
  expect(first).toEqual({
    ok: true,
    results: DRAFTS.slice(0, 3).map(({ grant, blueprint }) => ({
      conversation: grant.conversation,
      blueprint,
      ok: true,
    })),
  })
  expect(second).toEqual(first)
  expect(asked).toMatchObject([
    { kind: 'publish-lanes', conversation: 'conv-1', facts: { drafts: [{ title: 'Job a', created: 1 }, {}, {}] } },
  ])
  expect(sent.map(({ name, args, context }) => [name, context.conversation, args])).toEqual(
    DRAFTS.slice(0, 3).map(({ grant, blueprint }) => [
      'publish_staged',
      grant.conversation,
      {
        blueprintGuid: blueprint,
        expect_cluster: 'env:a.example',
        confirm_prod: true,
        expected_update_hashes: { x: 'r1' },
      },
    ]),
  )
})

test('what was changed, stopped or refused meanwhile is not published, and holds up no other', async () => {
  const { publish, answer, asked, cluster, gate, sent, versions } = start()
  cluster.answer = ({ context }) => textResult(JSON.stringify({ committed: context.conversation !== 'help-c' }))
  const publishing = publish()
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  versions.set(guid('a'), 2)
  gate.stopTurn('help-b')
  await answer(true)
  expect(await publishing).toMatchObject({
    results: [
      { ok: false, error: 'The draft changed while the operator was looking at it, so it was not published.' },
      { ok: false, error: 'This step did not run because the turn was stopped.' },
      { conversation: 'help-c', ok: false },
    ],
  })
  expect(sent).toHaveLength(1)
})

test('only where the cluster has refused a draft it is sure not to be live', async () => {
  const { publish, answer, cluster } = start()
  cluster.answer = ({ context }) => {
    if (context.conversation === 'help-a') throw new Error('the agent did not answer')
    const isRefused = context.conversation === 'help-b'
    return textResult(JSON.stringify({ ok: false, error: 'No.', ...(isRefused && { committed: false }) }))
  }
  const publishing = publish()
  await answer(true)
  expect(await publishing).toMatchObject({ results: [{ isInDoubt: true }, { isInDoubt: false }, { isInDoubt: true }] })
})

test('a helper shows why its draft was not published, also where the cluster was away before the question', async () => {
  const { publish, answer, asked, events, sent, setAway } = start()
  setAway(true)
  const publishing = publish()
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  setAway(false)
  await answer(true)
  expect(await publishing).toMatchObject({ results: [{ ok: false }, { ok: false }, { ok: false }] })
  const steps = events.filter((event) => event.type === 'tool-finished')
  const why = { tool: 'publish_staged', ok: false, output: expect.stringContaining('could not read the revisions') }
  expect([steps, sent]).toEqual([[why, why, why].map((step) => expect.objectContaining(step)), []])
})

test('without a yes, or without a draft, nothing is published', async () => {
  const { publish, answer, sent, events, versions } = start()
  const publishing = publish()
  await answer(false)
  expect(await publishing).toEqual({ ok: false, reason: 'declined' })
  versions.clear()
  expect(await publish()).toEqual({ ok: false, reason: 'nothing' })
  expect([sent, events.map(({ type }) => type)]).toEqual([[], ['approval-needed', 'approval-settled']])
})
