import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createCluster } from '../dev-cluster/server'
import { ask, play, tokenFor } from '../dev-cluster/test-client'
import type { Row } from './cluster/blocks'
import { openAgent, type Agent } from './test-agent'

vi.setConfig({ testTimeout: 30_000 })
const cluster = createCluster({ address: '127.0.23.2', port: 0, quiet: true })
const YES = { confirm: true, confirm_prod: true }

let token: string
let agent: Agent
let invoice: string

beforeAll(() => cluster.start())
afterAll(() => cluster.stop())
beforeEach(async () => {
  await play(cluster.url, 'reset')
  token = await tokenFor(cluster.url)
  agent = openAgent(cluster.url, token)
  invoice = await called('invoice mail')
})

const called = async (query: string): Promise<string> =>
  (await agent.call('search_blueprints', { query })).blueprints[0].guid
const as = (user: string, method: string, path: string, body: object) =>
  play(cluster.url, 'as', { user, method, path, body })
const rows = async (blueprint: string) => (await agent.call('get_blueprint_actions', { guid: blueprint })).actions
const blocksOf = async (blueprint: string) => (await agent.call('get_flow', { guid: blueprint, limit: 500 })).blocks
const edited = async (blueprint: string, edits: object[]) =>
  (await agent.call('build_edit', { blueprintGuid: blueprint, edits })).actions

/** Has something happen on the cluster right after it has answered. */
function afterEachCall(happens: (url: string, method?: string) => Promise<unknown>): void {
  const { fetch } = globalThis
  const watched = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const answer = await fetch(url, init)
    await happens(String(url), init?.method)
    return answer
  })
  onTestFinished(() => watched.mockRestore())
}

it('a blueprint is made, written, run and shortened again', async () => {
  const { guid } = await agent.call('create_blueprint', { title: 'Reminders', ...YES })
  const source = `start = trigger_custom_function(event: "remind", custom_out_pins: [{"id": "who", "type": "value"}])
    log = function_log(label: "reminded")
    start.flow -> log.flow
    start.who -> log.value
    invoices = storage(storages: ["invoices"])
  `
  expect(await agent.edit(guid, () => source)).toMatchObject({ ok: true, staged: 3 })
  const { runs } = await agent.call('simulate_flow', { blueprintGuid: guid, cases: [{ body: { who: 'Ann' } }, {}] })
  expect(runs).toHaveLength(2)
  expect(Object.values(runs[0].values)).toContainEqual({ who: 'Ann' })
  // A run in production doesn't find a blueprint that was never published.
  expect(await agent.call('run_production', { blueprintGuid: guid, ...YES })).toMatchObject({ ok: false })
  expect(await agent.call('publish_staged', { ...YES })).toMatchObject({ committed: true })
  // The summary, by which lists of blueprints are searched, is new too.
  expect((await agent.call('get_blueprint', { guid })).info).toMatchObject({ storages: ['invoices'] })
  const ran = await agent.call('run_production', { blueprintGuid: guid, body: { who: 'Bo' }, ...YES })
  expect(ran.runs[0]).toMatchObject({ error: null, executed: [expect.any(String), expect.any(String)] })

  const log = (await blocksOf(guid)).find(({ type }: { type: string }) => type === 'function_log')
  const removal = { blueprintGuid: guid, guids: [log.guid] }
  expect(await agent.call('delete_actions', removal)).toMatchObject({ dry_run: true, would_remove: [log.name] })
  expect(await agent.call('delete_actions', { ...removal, ...YES })).toMatchObject({ removed: [log.guid] })
  const left = await rows(guid)
  expect(left).toMatchObject([{ type: 'trigger_custom_function', out_pins: [] }, { type: 'storage' }])
  expect(left[0].unsaved).toBeUndefined()
})

it('a test runs only the blocks that were judged, also on an older cluster, which compares none', async () => {
  const older = createCluster({ address: '127.0.0.1', port: 0, quiet: true })
  await older.start()
  onTestFinished(() => older.stop())
  const { call } = openAgent(older.url, await tokenFor(older.url))
  const [{ guid: blueprintGuid }] = (await call('search_blueprints', { query: 'invoice mail' })).blueprints
  const { actions } = await call('get_blueprint_actions', { guid: blueprintGuid })
  const expected_update_hashes = Object.fromEntries(
    (actions as Row[]).map(({ _meta }) => [_meta.guid, _meta.update_hash]),
  )
  const word = actions.find(({ type }: Row) => type === 'value_default')
  const swap = {
    user: 'ines',
    method: 'PUT',
    path: 'blueprintactions/bulkunsaved',
    body: [{ ...word, value: 'Other' }],
  }

  let runs = 0
  afterEachCall(async (url) => {
    if (url.endsWith('blueprints/simulating') && ++runs === 2) await play(older.url, 'as', swap)
  })
  const test = { blueprintGuid, expected_update_hashes, cases: [{}, {}, {}] }
  expect(await call('simulate_flow', test)).toMatchObject({
    ok: false,
    error: 'Only 2 of 3 cases ran: see `runs`. Then these blocks changed. Read them again, then decide.',
    changed: [word._meta.guid],
    runs: [{ executed: expect.any(Array) }, {}],
  })
  expect(runs).toBe(2)
})

it('a change in one go needs its plan to have been told', async () => {
  const word = (await blocksOf(invoice)).find(({ type }: { type: string }) => type === 'value_default')
  const actions = await edited(invoice, [{ block: word.name, set: { value: 'Later' } }])
  const order = { blueprintGuid: invoice, actions }
  expect(await agent.call('apply_flow', { ...order, ...YES })).toMatchObject({ gate_blocked: true, committed: false })
  expect(await agent.call('apply_flow', order)).toMatchObject({ dry_run: true, would_change: [{ guid: word.guid }] })
  expect(await agent.call('apply_flow', { ...order, ...YES })).toMatchObject({
    committed: true,
    published: [word.guid],
  })
  expect((await rows(invoice)).find(({ _meta }: { _meta: { guid: string } }) => _meta.guid === word.guid).value).toBe(
    'Later',
  )
})

it('a draft that a colleague has gone on with stays behind, and the answer says so', async () => {
  const [first, second] = await rows(invoice)
  const actions = [first, second].map(({ _meta }) => ({ label: 'by the agent', _meta }))
  await agent.call('stage_flow', { blueprintGuid: invoice, actions })
  const [, hers] = await rows(invoice)
  await as('ines', 'PUT', 'blueprintactions/bulkunsaved', [{ ...hers.unsaved, label: 'hers', _meta: hers._meta }])
  await agent.call('staged_status')
  expect(await agent.call('publish_staged', { blueprintGuid: invoice, confirm_prod: true })).toMatchObject({
    published: [first._meta.guid],
    note: expect.stringContaining('Not all'),
    left_alone: [{ guid: second._meta.guid, modified_user: 'ines' }],
  })
})

it('a draft that is discarded in part, since somebody changes the rest just then, is told as such', async () => {
  const [first, second] = await rows(invoice)
  const change = (label: string, { _meta, ...block }: Row) =>
    as('demo', 'PUT', 'blueprintactions/bulkunsaved', [{ ...block, label, _meta }])
  await change('by hand', second)
  const actions = [first, second].map(({ _meta }) => ({ label: 'by the agent', _meta: { guid: _meta.guid } }))
  await agent.call('stage_flow', { blueprintGuid: invoice, actions, replace_existing_wip: true })
  const [, built] = await rows(invoice)
  afterEachCall(async (_, method) => method === 'DELETE' && change('newer', built))
  expect(await agent.call('discard_staged')).toMatchObject({
    ok: false,
    error: expect.stringContaining('Only a part'),
    discarded: [first._meta.guid],
    changed: [second._meta.guid],
  })
  expect((await agent.call('staged_status')).taken).toEqual([second._meta.guid])
})

it('functions that others call are changed with their callers, and not removed', async () => {
  const shared = await called('shared functions')
  const start = (await rows(shared)).find(({ event }: { event?: string }) => event?.endsWith('format_amount'))
  const removal = { blueprintGuid: shared, guids: [start._meta.guid] }
  const refused = await agent.call('delete_actions', { ...removal, ...YES })
  expect(refused).toMatchObject({
    gate_blocked: true,
    called_by: expect.arrayContaining([expect.objectContaining({ blueprint: invoice })]),
  })

  const rename = (source: string) => source.replaceAll(`event: "${start.event}"`, 'event: "show_amount"')
  const first = await agent.edit(shared, rename)
  expect(first.warnings.join()).toContain('cascade')
  const second = await agent.edit(shared, (source) => source, { cascade: true })
  expect(second.warnings.join()).toContain('callers in the blueprint')
  const caller = (await rows(invoice)).find(({ unsaved }: { unsaved?: object }) => unsaved)
  expect(caller.unsaved).toMatchObject({ function: { event: 'show_amount' }, modified_user: 'demo - AI' })
  expect(await agent.call('staged_status')).toMatchObject({ blueprint: shared })
})

it('nothing that nobody would find on the canvas is staged or published unasked', async () => {
  const far = (source: string) => `${source}\nlost = value_default(value: "x") // @xy 900000 50000\n`
  expect(await agent.edit(invoice, far)).toMatchObject({ ok: false, strays: ['lost'] })
  const [first, second] = await rows(invoice)
  const actions = [{ position: second.position, placeholder_width: 99, _meta: first._meta }]
  await agent.call('stage_flow', { blueprintGuid: invoice, actions })
  await agent.call('staged_status')
  const publish = { blueprintGuid: invoice, confirm_prod: true }
  expect(await agent.call('publish_staged', publish)).toMatchObject({
    gate_blocked: true,
    blocks: [expect.any(String)],
  })
  expect(await agent.call('publish_staged', { ...publish, exclude_position_only: true })).toMatchObject({
    error: expect.stringContaining('Nothing of yours'),
  })
  expect(await agent.call('publish_staged', { ...publish, accept_canvas_regression: true })).toMatchObject({
    committed: true,
  })
})

it("a copy of a blueprint is not returned to while that would drop others' work", async () => {
  const order = { blueprintGuid: invoice, confirm_prod: true }
  const { snapshot } = await agent.call('blueprint_snapshot', { ...order, action: 'create', label: 'before' })
  await agent.edit(invoice, (source) => source.replace('"Your invoice"', '"Other"'))
  const [block] = await rows(invoice)
  await as('ines', 'PUT', 'blueprintactions/bulkunsaved', [{ ...block, label: 'hers' }] as object)
  const back = { ...order, action: 'restore', snapshot: snapshot.guid }
  expect(await agent.call('blueprint_snapshot', back)).toMatchObject({
    ok: false,
    left_alone: [{ modified_user: 'ines' }],
  })
  await as('ines', 'DELETE', `blueprintactions/unsaved/${invoice}`, { user: 'me' })
  const { _meta, unsaved } = await as('ines', 'POST', 'blueprintactions', { ...block, label: 'removed again' })
  await as('ines', 'PUT', 'blueprintactions/bulkunsaved', [{ ...unsaved, is_removed: true, _meta }])
  expect(await agent.call('blueprint_snapshot', back)).toMatchObject({ ok: true })
  expect((await rows(invoice)).filter(({ unsaved }: { unsaved?: object }) => unsaved)).toEqual([])
  const { body } = await ask(cluster.url, 'GET', `blueprints/snapshots/${invoice}`, { token })
  expect(body).toHaveLength(1)
})
