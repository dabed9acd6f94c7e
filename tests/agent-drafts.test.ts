import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { openAgent, type Agent } from '../packages/kelm-core-ai/test-agent'
import type { ActionRecord } from '../studio/editor/model/records'
import { useEditors } from './support/editors'
import { editBlock } from './support/operator'

// An agent works on a blueprint that its operator has open.
const editors = useEditors()
let blueprint: Awaited<ReturnType<typeof editors.newBlueprint>>
let robin: Page
let agent: Agent
let free: string[]

beforeAll(async () => {
  blueprint = await editors.newBlueprint(40)
  robin = await editors.openWindow('demo', blueprint.guid)
  agent = openAgent(`http://${editors.host}:8000`, await editors.token())
  free = (await blueprint.stored()).filter(({ type }) => type !== 'group').map(({ _meta }) => _meta.guid)
})

const edit = (guid: string, fields: Partial<ActionRecord>) => robin.evaluate(editBlock, { guid, fields })
const agreed = () => blueprint.agreed([robin])
const stored = async (guid: string) => (await blueprint.stored()).find(({ _meta }) => _meta.guid === guid)
async function stage(edits: object[]): Promise<string[]> {
  const { actions } = await agent.call('build_edit', { blueprintGuid: blueprint.guid, edits })
  const answer = await agent.call('stage_flow', { blueprintGuid: blueprint.guid, actions })
  expect(answer).toMatchObject({ ok: true, failed: {} })
  return answer.staged
}

it("its draft appears on the canvas, and goes out without the operator's own", async () => {
  const [one, two] = free as [string, string]
  const [, made] = await stage([
    { block: one, set: { label: 'By the agent' } },
    { add: 'note', type: 'value_default', set: { value: 'new' } },
  ])
  await edit(two, { label: 'By Robin' })
  const picture = await agreed()
  expect([picture[one]!.label, picture[two]!.label]).toEqual(['By the agent', 'By Robin'])
  expect(picture).toHaveProperty(made!)

  await agent.call('staged_status')
  const publish = { blueprintGuid: blueprint.guid, confirm_prod: true }
  expect((await agent.call('publish_staged', publish)).published.toSorted()).toEqual([one, made].toSorted())
  await agreed()
  expect(await stored(one)).toMatchObject({ label: 'By the agent' })
  expect(await stored(one)).not.toHaveProperty('modified_user')
  expect(await stored(two)).toMatchObject({ label: 'By Robin', modified_user: 'demo' })
})

it('what the operator changes in it is theirs from then on', async () => {
  const [, , three] = free as [string, string, string]
  await stage([{ block: three, set: { label: 'By the agent' } }])
  await agreed()
  await edit(three, { label: 'Better so' })
  await agreed()
  expect(await agent.call('discard_staged', { blueprintGuid: blueprint.guid })).toMatchObject({ discarded: [] })
  expect((await agreed())[three]!.label).toBe('Better so')
})

it('a new block that the operator has moved goes out with the rest of the draft, or nothing does', async () => {
  const [, , , four] = free as [string, string, string, string]
  const { name } = (await agent.call('get_flow', { guid: blueprint.guid })).blocks.find(
    ({ guid }: { guid: string }) => guid === four,
  )
  const [made] = await stage([{ add: 'note', type: 'value_default' }, { wire: `note.value -> ${name}.extra` }])
  await agreed()
  const [top, left] = (await stored(made!))!.position!
  await edit(made!, { position: [top, left + 32] })
  await agreed()
  await agent.call('staged_status')
  const publish = { blueprintGuid: blueprint.guid, confirm_prod: true, accept_canvas_regression: true }
  const refused = await agent.call('publish_staged', publish)
  expect(refused).toMatchObject({ gate_blocked: true, left_alone: [{ guid: made }], yours: [four] })
  expect(await agent.call('discard_staged', { blueprintGuid: blueprint.guid, guids: [made] })).toMatchObject({
    ok: false,
  })
  const guids = [made, four]
  expect((await agent.call('publish_staged', { ...publish, guids })).published.toSorted()).toEqual(guids.toSorted())
  expect((await agreed())[made!]!.position).toEqual([top, left + 32])
})

it('the bar that tells of its draft covers no question', async () => {
  const [five, six] = free.slice(4) as [string, string]
  await stage([{ block: five, set: { label: 'By the agent' } }])
  await edit(six, { label: 'By Robin' })
  await agreed()
  await robin.getByRole('button', { name: 'Show changes' }).waitFor()
  await robin.getByRole('button', { name: 'Reset', exact: true }).click()
  await robin.getByRole('button', { name: 'Yes, Reset all' }).click({ timeout: 10_000 })
  await expect.poll(async () => (await stored(six))?.label).not.toBe('By Robin')
})
