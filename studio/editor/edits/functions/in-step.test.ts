// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { ask, tokenFor } from '../../../../packages/dev-cluster/test-client'
import { serveEditors } from '../../../../tests/support/editor-connections'
import { createDrafts } from '../drafts/drafts'
import { createJournal } from '../journal/journal'
import { readBlock } from '../../model/read-block'
import type { ActionRecord, PinDef } from '../../model/records'
import { joinPins } from '../../model/wires'
import { testGround } from '../../ground/test-ground'
import { createFunctions } from './functions'

const server = serveEditors()
const windows: { close(): Promise<void> }[] = []

afterEach(async () => {
  for (const { close } of windows.splice(0)) await close()
})

async function search(body: object): Promise<ActionRecord[]> {
  const answer = await ask(server.url, 'POST', 'blueprintactions/search', { token: await tokenFor(server.url), body })
  return answer.body.flatMap((row: unknown) => readBlock(row) ?? [])
}
const storedBlock = async (guid: string) =>
  readBlock((await ask(server.url, 'GET', `blueprintactions/${guid}`, { token: await tokenFor(server.url) })).body)!

/** The trigger of a function of the demo cluster. */
async function functionNamed(name: string): Promise<ActionRecord> {
  const found = await search({ term: { type: 'trigger_custom_function' }, limit: 5000 })
  return found.find(({ event = '' }) => event.split('.').at(-1) === name)!
}

async function openWindow(username: string, blueprint: string) {
  const { hub, cluster, hearDrafts } = await server.connect(username)
  const notices: string[] = []
  hub.on('notifications:open', ({ body }) => notices.push(String(body)))
  const ground = testGround({ cluster, hub, user: { username } })
  const { blocks, state, types } = ground
  const plain = createDrafts({ ...ground, journal: createJournal() })
  const drafts = createFunctions({ ...ground, drafts: plain })
  await hearDrafts(blueprint, drafts)
  state.blueprint = { _meta: { guid: blueprint }, tags: [] }
  blocks.put(await search({ term: { blueprint_guid: blueprint }, limit: 5000 }))
  await types.loadTypesFromCache([...blocks.records.values()].map(({ type }) => type))

  async function close(): Promise<void> {
    await drafts.drain()
    drafts.dispose()
    plain.dispose()
    cluster.closeConnection()
  }
  windows.push({ close })
  const get = (guid: string) => blocks.records.get(guid)!
  return {
    blocks,
    drafts,
    notices,
    get,
    change: (guid: string, fields: Partial<ActionRecord>) => drafts.updateActionWithData({ ...get(guid), ...fields }),
    wire(from: string, to: string, type: string): void {
      const pin = { id: type, type }
      const ends = joinPins({ action: get(from), method: 'out', pin }, { action: get(to), method: 'in', pin })
      drafts.updateActions(ends)
    },
  }
}

const idsOf = (pins: unknown) => ((pins ?? []) as readonly PinDef[]).map(({ id }) => id)

test('two people change one function in the same moment: its pins get in step', { timeout: 20_000 }, async () => {
  const { _meta, blueprint_guid } = await functionNamed('reserve_stock')
  const [mine, theirs] = [await openWindow('demo', blueprint_guid!), await openWindow('tomas', blueprint_guid!)]
  const start = _meta.guid
  const [end] = mine.get(start).function_return_guids as string[]
  const guid = mine.get(end!).in_pins.find(({ type }) => type === 'flow')!.action_guid!
  const added = await theirs.drafts.storeAction({
    type: 'function_return',
    custom_pins: [{ id: 'reason', type: 'value' }],
    in_pins: [],
    out_pins: [],
  })
  await vi.waitFor(() => expect(mine.get(added!._meta.guid)).toBeDefined())

  mine.change(end!, { custom_pins: [...mine.get(end!).custom_pins!, { id: 'left', type: 'number' }] })
  theirs.wire(guid, added!._meta.guid, 'flow')

  await vi.waitFor(
    async () => {
      const pins = ['reserved', 'left', 'reason'].sort()
      for (const get of [mine.get, theirs.get, storedBlock]) {
        const trigger = await get(start)
        const ends = [await get(end!), await get(added!._meta.guid)]
        expect(trigger.function_return_guids).toHaveLength(2)
        const lists = [trigger.function_return_pins, ...ends.map(({ custom_pins }) => custom_pins)]
        expect(lists.map((list) => idsOf(list).sort())).toEqual([pins, pins, pins])
      }
    },
    { timeout: 10_000, interval: 200 },
  )
})

test(
  'a wire to a parameter that somebody else takes away in the same moment goes too',
  { timeout: 20_000 },
  async () => {
    const { _meta, event, blueprint_guid } = await functionNamed('reserve_stock')
    const [mine, theirs] = [await openWindow('demo', blueprint_guid!), await openWindow('tomas', blueprint_guid!)]
    const start = _meta.guid
    const custom_out_pins = mine.get(start).custom_out_pins ?? []
    mine.change(start, { custom_out_pins: [...custom_out_pins, { id: 'value', type: 'value' }] })
    await vi.waitFor(() => expect(idsOf(theirs.get(start).custom_out_pins)).toContain('value'))
    const store = async (fields: Partial<ActionRecord> & { type: string }) =>
      (await theirs.drafts.storeAction({ in_pins: [], out_pins: [], ...fields }))!._meta.guid
    const custom_pins = theirs.get(start).custom_out_pins
    const caller = await store({ type: 'function_custom_execute', function: { _meta, event }, custom_pins })
    const value = await store({ type: 'value_default' })
    await vi.waitFor(() => expect([mine.get(caller), mine.get(value)]).not.toContain(undefined))

    mine.change(start, { custom_out_pins })
    theirs.wire(value, caller, 'value')
    expect(theirs.get(caller).in_pins).toHaveLength(1)

    await vi.waitFor(
      async () => {
        for (const get of [mine.get, theirs.get, storedBlock]) {
          const [to, from] = [await get(caller), await get(value)]
          expect([idsOf(to.custom_pins), to.in_pins, from.out_pins]).toEqual([idsOf(custom_out_pins), [], []])
        }
      },
      { timeout: 10_000, interval: 200 },
    )
  },
)

test('a function of another blueprint gets its pins beside what somebody else does there', async () => {
  const far = await functionNamed('reserve_stock')
  const home = (await functionNamed('discount_for')).blueprint_guid!
  const there = await openWindow('tomas', far.blueprint_guid!)
  there.change(far._meta.guid, { description: 'their unsaved words' })
  await there.drafts.drain()

  const here = await openWindow('demo', home)
  const store = async (fields: Partial<ActionRecord> & { type: string }) =>
    (await here.drafts.storeAction({ in_pins: [], out_pins: [], ...fields }))!._meta.guid
  const required = ['item', 'index'].map((id) => ({ id, type: 'value' }))
  const loop = { id: 'execute_function', type: 'execute_function', custom_function_required_pins: required }
  const each = await store({ type: 'function_foreach', custom_out_pins: [loop] })
  const called = { _meta: far._meta, event: far.event }
  const run = await store({ type: 'function_custom_execute_from_trigger', function: called })
  here.wire(each, run, 'execute_function')

  await vi.waitFor(async () => {
    expect(idsOf((await storedBlock(far._meta.guid)).pre_custom_out_pins)).toEqual(['item', 'index'])
  })
  expect(await storedBlock(far._meta.guid)).toMatchObject({ description: 'their unsaved words', event: far.event })
  expect(here.blocks.records.has(far._meta.guid)).toBe(false)
  await vi.waitFor(() => expect(idsOf(there.get(far._meta.guid).pre_custom_out_pins)).toEqual(['item', 'index']))
})

test('whether a function is public reaches its callers everywhere, and no others', async () => {
  const target = await functionNamed('find_customer')
  const { guid } = target._meta
  const executing = await search({ term: { type: 'function_custom_execute' }, limit: 5000 })
  const callers = executing.filter(({ function: called }) => called)
  const isCaller = (block: ActionRecord) => block.function!._meta!.guid === guid
  const before = new Map(callers.map((block) => [block._meta.guid, block.function!.is_public]))
  expect(callers.filter(isCaller).length).toBeGreaterThan(1)
  const here = await openWindow('demo', target.blueprint_guid!)
  const shown = here.blocks.records.size

  here.change(guid, { is_public: false })
  await vi.waitFor(async () => {
    for (const caller of callers) {
      const { function: called } = await storedBlock(caller._meta.guid)
      expect(called!.is_public).toBe(isCaller(caller) ? false : before.get(caller._meta.guid))
    }
  }, 5000)
  expect([here.blocks.records.size, here.notices]).toEqual([shown, []])
})
