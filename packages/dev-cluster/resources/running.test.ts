/*
 * Starts one cluster, resets it before each test, and runs blueprints on it through windows that
 * speak to it as a studio does. A test finds its blocks by blueprint title or draws new ones,
 * starts a run from one block's guid, and reads the values, flows and side-effects note of the
 * answer. Values come back under keys made of block guids, so they are renamed to "<type>.<pin>"
 * before they are compared. Console lines and caught events arrive as frames on a window, which
 * must have subscribed before the run starts.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import type { Block, Blueprint, PinEntry } from '../blueprints/records'
import { createCluster } from '../server'
import type { Stored } from '../store'
import { ask, openWindow, play, tokenFor } from '../test-client'

type Page = Awaited<ReturnType<typeof openWindow>>
type Values = Record<string, unknown>
/**
 * A run that is refused answers an object with `error` and no paths, which is why `run` widens
 * this type.
 */
interface Result {
  paths: { simulation_id: string; precompiled: string[]; execution_time: number; flow: string[]; values: Values }[]
  side_effects_note: string | null
}

/**
 * Port 0 lets the system pick a free port, so tests must take the address from `cluster.url`,
 * which is known once the cluster has started.
 */
const cluster = createCluster({ address: '127.0.0.18', port: 0, quiet: true })
beforeAll(() => cluster.start())
// Tests count documents and read logs, so what an earlier test stored has to be gone first.
beforeEach(() => play(cluster.url, 'reset'))
afterAll(() => cluster.stop())

const open = async (user = 'demo') => openWindow(cluster.url, await tokenFor(cluster.url, user))

async function blocksOf(page: Page, title: string): Promise<Stored<Block>[]> {
  const body = { term: { blueprint_title: title }, limit: -1 }
  const { result } = await page.request('POST', 'blueprintactions/search', { body })
  // Keeps blocks whose title is exactly this one, however loosely the search matches.
  return (result as Stored<Block>[]).filter((block) => block.blueprint_title === title)
}

async function run(page: Page, start: string, path = 'simulating', more: object = {}) {
  // `more` is spread last, so a test can replace any default field: passing `action_guids: []`
  // overrides the start given as an argument.
  const body = { simulation_user: null, action_guids: [start], simulating_body: {}, ...more }
  const { code, result } = await page.request('POST', `blueprints/${path}`, { body })
  return { code, result: result as Result & { error?: string } }
}

/** "<type>.<pin>" of each value, so that a table can name them. */
function named(values: Values, blocks: readonly Stored<Block>[]): Record<string, unknown> {
  // Two blocks of the same type with the same pin get the same name, and the later value then
  // replaces the earlier one. Assertions on these names need a type that occurs once, or must mean
  // the last one.
  const types = new Map(blocks.map((block) => [block._meta.guid, block.type]))
  const pins = Object.entries(values).flatMap(([key, value]) => {
    // "<guid>_pin_out_number" splits into the guid and "number". Keys without that middle part,
    // such as "er_executed_<guid>", have no pin and are dropped.
    const [guid = '', pin] = key.split('_pin_out_')
    return pin ? [[`${types.get(guid)}.${pin}`, value]] : []
  })
  return Object.fromEntries(pins)
}

/** Draws a blueprint as a studio does. Wires: "<from>.<pin> <to>.<pin>", blocks by their place in the list. */
async function draw(page: Page, blocks: object[], wires: string[]): Promise<string[]> {
  // The server gives out the guids, and a wire needs the guids of both its ends. So the blocks are
  // first made without pins, and the wires follow in one bulk write of drafts.
  const { result } = await page.request('POST', 'blueprints', { body: { title: 'Drawn' } })
  const blueprint_guid = (result as Stored<Blueprint>)._meta.guid
  const made: Stored<Block>[] = []
  for (const block of blocks) {
    const body = { ...block, blueprint_guid, in_pins: [], out_pins: [] }
    // Blocks are created one after the other, so that `made` keeps the order of the list, which
    // the numbers in the wires refer to.
    made.push((await page.request('POST', 'blueprintactions', { body })).result)
  }
  const guids = made.map((block) => block._meta.guid)
  const pins = guids.map(() => ({ in_pins: [] as PinEntry[], out_pins: [] as PinEntry[] }))
  // Each wire is entered at both ends. "0.flow 1.flow" adds an out pin to block 0 that names the
  // guid of block 1, and an in pin to block 1 that names the guid of block 0.
  for (const wire of wires) {
    const [, from, out_id, to, in_id] = /^(\d+)\.(\S+) (\d+)\.(\S+)$/.exec(wire)!
    // The name of the out pin decides the kind of wire: "flow" carries control, any other name
    // carries a value.
    const shared = { type: out_id === 'flow' ? 'flow' : 'value', out_id, in_id }
    pins[Number(from)]!.out_pins.push({ ...shared, action_guid: guids[Number(to)] })
    pins[Number(to)]!.in_pins.push({ ...shared, action_guid: guids[Number(from)] })
  }
  // The pins come after the draft in the spread, so they replace the empty lists that the block
  // was created with.
  const body = made.map(({ _meta, unsaved }, i) => ({ ...unsaved, ...pins[i], _meta }))
  expect((await page.request('PUT', 'blueprintactions/bulkunsaved', { body })).code).toBe(200)
  return guids
}

describe('an order of a thousand lines', () => {
  const start = (blocks: Stored<Block>[]) =>
    blocks.find(({ type }) => type === 'on_startup_register_uri_post')!._meta.guid
  /** As a customer typed them; the 500th asks for "a few". */
  const lines = Array.from({ length: 1000 }, (_, i) => ({ quantity: i === 499 ? 'a few' : String(i + 1), price: 4 }))
  // The lines enter as if they had been posted to the start block: the key is its guid,
  // "_pin_out_" and the pin name, and the route cuts that prefix off again. An undefined `path`
  // falls back to "simulating" in `run`.
  const order = (page: Page, blocks: Stored<Block>[], path?: string) =>
    run(page, start(blocks), path, {
      simulating_body: { [`${start(blocks)}_pin_out_connection`]: { body: { lines } } },
    })

  it('gives the values that one works out by hand, in two windows at once', async () => {
    // Two users run the same blueprint at the same moment, so values that leak from one run into
    // the other would show up as wrong sums or a shared session.
    const pages = await Promise.all([open(), open('ines')])
    const blocks = await blocksOf(pages[0], 'Order processing')
    const results = await Promise.all(pages.map((page) => order(page, blocks)))
    const sessions = results.map(({ result }) => result.paths[0]!.simulation_id)
    // The simulation id is what later requests use to ask for a run's data, so two runs must not
    // share one.
    expect(new Set(sessions).size).toBe(2)

    for (const [i, { result }] of results.entries()) {
      const { values, flow, precompiled } = result.paths[0]!
      const known = named(values, blocks)
      // The reduce gives 4 * 500,000 = 2,000,000. The multiplication gives 420,000, which is 21
      // percent of that, and the addition of both gives 2,420,000.
      expect(known).toMatchObject({
        'array_length.number': 1000,
        // 4 euros for each of 1 + 2 + ... + 1000 pieces, less the 500 that nobody can read.
        'function_reduce.value': 4 * (500_500 - 500),
        'number_multiply.number': 420_000,
        'number_add.number': 2_420_000,
        'function_custom_execute.price': 2_420_000,
        'function_http_request.status': 200,
        'value_elseif.value': 'waits for the carrier',
        'function_create_document.object': { quantity: 1000, total: 2_420_000, status: 'waits for the carrier' },
      })
      // The bad address is reported as a value of the run, and the order is still created with its
      // full total.
      expect(Object.values(values)).toContain('"carrier address" is no address of a web service.')
      const loop = blocks.find(({ type }) => type === 'function_reduce')!._meta.guid
      // A step of the flow is written as "<guid it left>_<guid it reached>".
      expect(flow).toContain(`${start(blocks)}_${loop}`)
      expect(values).toMatchObject({ [`er_executed_${loop}`]: true, [`er_executed_time_${loop}`]: expect.any(Number) })
      // The output of this block is listed as precompiled, under the same kind of key as a value.
      const rate = blocks.find(({ type }) => type === 'float_default')!._meta.guid
      expect(precompiled).toContain(`${rate}_pin_out_float`)

      // The answer holds just an index and a path for each iteration. The values inside an
      // iteration have to be fetched with that path.
      const iterations = values[`foreach_${loop}`] as { index: number; path: string }[]
      expect(iterations).toHaveLength(1000)
      // The mere presence of `include_foreach` makes the route read `key` as an iteration's path;
      // without it, the key would be looked up as a large value.
      const options = (key: string) => ({ query: { include_foreach: 'no' }, body: { session: sessions[i], key } })
      // The accumulator is what came in before the line was added. At index 9 that is 4 * (1 + ...
      // + 9) = 180, plus 10 * 4 = 40 makes 220. At index 499 it is 4 * (1 + ... + 499) = 499,000,
      // and the unreadable quantity gives an error. At index 995 the line has 996 pieces, so 996 *
      // 4 = 3984.
      for (const [index, expected] of [
        [9, { 'trigger_custom_function.accumulator': 4 * 45, 'number_multiply.number': 40, 'number_add.number': 220 }],
        [499, { 'number_from_value.error': '"a few" is no number.', 'trigger_custom_function.accumulator': 499_000 }],
        [995, { 'function_create_document.object': { quantity: 996, total: 3984 } }],
      ] as const) {
        const answer = await pages[i]!.request('POST', 'blueprints/simulating/data', options(iterations[index]!.path))
        expect(named((answer.result as { values: Values }).values, blocks)).toMatchObject(expected)
      }
    }
    for (const page of pages) page.close()
  })

  it('keeps the catalogue of five million characters until it is asked for, or the run is gone', async () => {
    const page = await open()
    const blocks = await blocksOf(page, 'Order processing')
    const { simulation_id: session, values } = (await order(page, blocks)).result.paths[0]!
    // In place of the text, the value holds an object with the key under which the whole text can
    // be fetched.
    const { bp_value_key: key } = named(values, blocks)['value_join.value'] as { bp_value_key: string }
    expect(JSON.stringify(values).length).toBeLessThan(300_000)
    const body = { inject: true, session, key }
    // The row has 50 characters, and 100,000 of them make the five million.
    const row = 'SPADE-100;Spade with ash handle;39.50;EUR;in stock'
    const whole = (await page.request('POST', 'blueprints/simulating/data', { body })).result
    // Compared to a boolean, so that a failure does not print both texts in full.
    expect(whole === row.repeat(100_000)).toBe(true)
    expect((await page.request('DELETE', `blueprints/simulating/data/${session}`)).result).toEqual({})
    // Once the session is deleted, the same question is answered with null and not with an error.
    expect((await page.request('POST', 'blueprints/simulating/data', { body })).result).toBeNull()
    page.close()
  })

  it('stores its orders only in production, and writes to the console while it runs', async () => {
    const page = await open()
    const blocks = await blocksOf(page, 'Order processing')
    const count = async () => {
      const path = '_system/storages/orders/documents/search'
      return (await page.request('POST', path, { body: { count: true } })).result as number
    }
    // Counts are compared with this one, so the test does not depend on how many orders the reset
    // leaves in the storage.
    const before = await count()
    const simulated = await order(page, blocks)
    expect([await count(), simulated.result.side_effects_note]).toEqual([
      before,
      expect.stringContaining('Not stored: 11 documents.'),
    ])

    const channel = `blueprint:${blocks[0]!.blueprint_guid}:console`
    // Subscribes after the simulated run and before the production run, so that the frames hold
    // the console lines of the latter alone.
    page.send({ method: 'subscribe', channel })
    const live = await order(page, blocks, 'production')
    expect([await count(), live.result.side_effects_note]).toEqual([
      before + 11,
      expect.stringContaining('Stored: 11 documents.'),
    ])
    const lines = page.frames as { broadcast?: { message: { data: unknown } } }[]
    // Frames without a broadcast, such as replies, add nothing to the list. The comparison is
    // exact, so both the number of console lines and their order matter.
    expect(lines.flatMap(({ broadcast }) => broadcast?.message.data ?? [])).toEqual([
      { Skipped: '"a few" is no number.' },
      { 'Goes with the carrier': 'NL' },
      expect.objectContaining({ quantity: 1000, total: 2_420_000 }),
    ])
    const ines = await open('ines')
    // Production needs a right of its own, which this user lacks. The route checks it before it
    // looks at the body.
    expect((await run(ines, start(blocks), 'production')).result).toMatchObject({ error: 'INSUFFICIENT_PERMISSIONS' })
    ines.close()
    page.close()
  })
})

it.each([
  ['Invoice mail', 'Not sent: 1 message'],
  ['Stock sync', 'Stored: 50 documents'],
  ['Night reports', 'Not sent: 1 message'],
])('%s goes through to its end', async (title, note) => {
  const page = await open()
  const blocks = await blocksOf(page, title)
  // These blueprints are started by an event or a schedule, and the test starts them directly from
  // that block.
  const start = blocks.find(({ type }) => /^(storage_event|schedule_repeating_event)$/.test(type!))!
  expect((await run(page, start._meta.guid, 'production')).result.side_effects_note).toContain(note)
  page.close()
})

it('reaches 2,000 blocks with one flow, quickly', async () => {
  const page = await open()
  const blocks = await blocksOf(page, 'Long run 2000')
  const start = blocks.find(({ type }) => type === 'trigger_custom_function')!._meta.guid
  // This run is not measured, so that work done only the first time does not count against the
  // limit.
  await run(page, start)
  const before = process.cpuUsage()
  const { values } = (await run(page, start)).result.paths[0]!
  // Its own work, in microseconds: other work on the machine is not what this measures.
  expect(process.cpuUsage(before).user).toBeLessThan(1_000_000)
  // The 64 hex digits right after the prefix keep out the "er_executed_time_" keys, which would
  // count each block twice.
  expect(Object.keys(values).filter((key) => /^er_executed_[0-9a-f]{64}/.test(key))).toHaveLength(1981)
  expect(Object.values(values)).toContain('Booking 198: 19701')
  page.close()
})

it('runs drafts in simulation, what is saved in production, with the values that were typed in', async () => {
  const page = await open()
  const blocks = await blocksOf(page, 'Order intake')
  const start = blocks.find(({ type }) => type === 'on_startup_register_uri_post')!._meta.guid
  // The total of 27 lies between the two limits, so the same order is refused by the draft (27 <
  // 30, status 422) and accepted by the saved version (27 >= 25, status 201).
  const simulating_body = { [`${start}_pin_out_connection`]: { body: { number: 'A-1', total: 27 } } }
  const [draft, saved] = [
    await run(page, start, 'simulating', { simulating_body }),
    await run(page, start, 'production', { simulating_body }),
  ].map(({ result }) => ({ ...named(result.paths[0]!.values, blocks), note: result.side_effects_note }))
  // The smallest order is 25 as saved, and 30 in a draft.
  expect(draft).toMatchObject({ 'number_default.number': 30, note: 'Answered with status 422.' })
  expect(saved).toMatchObject({
    'number_default.number': 25,
    'object_field_getter_multiple.number': 'A-1',
    'function_create_document.object': { number: 'A-1', status: 'new' },
    note: 'Answered with status 201. Stored: 2 documents.',
  })
  page.close()
})

describe('a run that cannot end well', () => {
  it('ends an endless loop after its time, while others are answered', { timeout: 15_000 }, async () => {
    const [page, other] = [await open(), await open('ines')]
    const types = [{ type: 'function_log' }, { type: 'function_log' }]
    // The two blocks point at each other, so the flow goes 0, 1, 0, 1 and has no last block.
    const [start = ''] = await draw(page, types, ['0.flow 1.flow', '1.flow 0.flow'])
    const loop = { ended: false }
    // The flag ends the polling below, however the run ends, and `finally` hands on the answer, so
    // it can still be awaited afterwards.
    const endless = run(page, start).finally(() => (loop.ended = true))
    const waits: number[] = []
    // One small request at a time from another user, for as long as the loop runs. If the loop
    // blocked the server, these waits would grow with it.
    while (!loop.ended) {
      const asked = performance.now()
      await other.request('GET', 'users/me')
      waits.push(performance.now() - asked)
    }
    expect((await endless).result).toEqual({ error: 'RUN_TIMEOUT' })
    // Takes the median, so a few slow answers on a busy machine do not fail the test, but a server
    // that is held up throughout does.
    expect(waits.toSorted((a, b) => a - b)[Math.floor(waits.length / 2)]).toBeLessThan(250)
    page.close()
    other.close()
  })

  it('ends functions that call themselves, and says so in the console and the answer', async () => {
    const page = await open()
    const types = [{ type: 'trigger_custom_function', event: 'self' }, { type: 'function_custom_execute' }]
    const [start = '', caller = ''] = await draw(page, types, ['0.flow 1.flow'])
    // The function to call is the start block, whose guid is known only after drawing. So the
    // block is read back, and its draft is sent again in full, with its wires and the added
    // `function`.
    const block = (await page.request('GET', `blueprintactions/${caller}`)).result as Stored<Block>
    const body = [{ ...block.unsaved, _meta: block._meta, function: { _meta: { guid: start } } }]
    await page.request('PUT', 'blueprintactions/bulkunsaved', { body })
    page.send({ method: 'subscribe', channel: `blueprint:${block.blueprint_guid}:console` })
    const reason = 'Functions call each other more than 200 times deep.'
    // The failure is part of a normal answer with code 200: the run did start, and the note says
    // why it stopped.
    const result = expect.objectContaining({ side_effects_note: `Failed: ${reason}` })
    expect(await run(page, start)).toEqual({ code: 200, result })
    const message = { date: expect.any(Number), data: `run function: ${reason}` }
    expect(page.frames).toContainEqual({ broadcast: expect.objectContaining({ event: 'log', message }) })
    page.close()
  })

  // The block "gone" does not exist, and the last two rows still name it as their start. They
  // therefore also show that the user and the drafts are checked before the start block is looked
  // up.
  it.each([
    ['START_BLOCK_NOT_FOUND', { action_guids: ['gone'] }],
    ['INVALID_BODY', { action_guids: [] }],
    ['DOCUMENT_NOT_FOUND', { simulation_user: 'nobody' }],
    ['DRAFT_CHANGED', { expected_update_hashes: { gone: 'old' } }],
  ])('is refused with %s for %j', async (error, body) => {
    const page = await open()
    expect((await run(page, 'gone', 'simulating', body)).result).toMatchObject({ error })
    page.close()
  })
})

it('shows no secret setting and no document of a protected storage', async () => {
  const page = await open('ines')
  const types = [
    { type: 'trigger_custom_function', event: 'peep' },
    { type: 'value_system_setting', system_setting_key: 'postmark_token' },
    { type: 'function_log' },
  ]
  // The setting is not on the flow. It is read because its value is wired into the log block, and
  // even then the answer shows dots.
  const [start = '', setting = ''] = await draw(page, types, ['0.flow 2.flow', '1.value 2.value'])
  const { values } = (await run(page, start)).result.paths[0]!
  expect(values[`${setting}_pin_out_value`]).toBe('••••••')
  const path = '_system/storages/customers/documents/search'
  expect((await page.request('POST', path)).result).toMatchObject({ error: 'INSUFFICIENT_PERMISSIONS' })
  page.close()
})

it('catches what runs, tells the traffic panels, and runs it again without storing anything', async () => {
  const page = await open()
  const blocks = await blocksOf(page, 'Order intake')
  const { blueprint_guid } = blocks[0]!
  const start = blocks.find(({ type }) => type === 'on_startup_register_uri_post')!._meta.guid
  const path = `blueprintactions/replay-events/${blueprint_guid}`
  // Has to come before the run, since the event is published as soon as the run has been captured.
  page.send({ method: 'subscribe', channel: `blueprintreplays:updates:${blueprint_guid}` })
  const simulating_body = { [`${start}_pin_out_connection`]: { body: { number: 'A-2', total: 90 } } }
  await run(page, start, 'simulating', { simulating_body })
  const { broadcast } = await page.next((frame) => 'broadcast' in frame)
  const { event, data } = broadcast as { event: string; data: { id: string } }
  expect(event).toBe('replay-event')
  expect(data).toMatchObject({ origin: 'http', method: 'POST', path: '/orders', username: 'demo' })

  const list = await page.request('GET', path, { query: { hours: 24, limit: 100 } })
  const { events } = list.result as { events: object[] }
  // The pushed event and the listed one are built by the same function, so a panel can put either
  // in its table. The newest comes first.
  expect(events[0]).toEqual(data)
  expect(events).toContainEqual(expect.objectContaining({ error: expect.any(String) }))
  const detail = (await page.request('GET', `${path}/${data.id}`)).result
  expect(detail).toMatchObject({ truncated: false, request: { body: { number: 'A-2' } }, user: { username: 'demo' } })

  // The answer has the shape of a normal run. The total of 90 is above the limit of 30 in the
  // draft, hence status 201, and the documents are counted but not stored.
  const again = (await page.request('POST', `${path}/${data.id}/replay`)).result as Result
  expect(named(again.paths[0]!.values, blocks)).toMatchObject({ 'object_field_getter_multiple.number': 'A-2' })
  expect(again.side_effects_note).toBe('Answered with status 201. Not stored: 2 documents.')
  // The pattern matches addresses that end in "replay", so the requests for the list and the
  // detail do not match. One entry is expected, marked "ws" because the replay was asked for
  // through a window.
  const log = await ask(cluster.url, 'POST', 'apihistory/search', {
    token: await tokenFor(cluster.url),
    body: { bool: { must: [{ wildcard: { uri: '*replay' } }] } },
  })
  expect(log.body).toMatchObject([{ method: 'post', status_code: 200, type: 'ws' }])
  page.close()
})
