import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Item } from '../channels'
import { createCluster } from '../server'
import type { Stored } from '../store'
import { ask, openWindow, play, tokenFor, type Frame } from '../test-client'
import type { Change } from './changes'
import type { Block, Blueprint, Draft } from './records'

vi.setConfig({ testTimeout: 20_000 })
const cluster = createCluster({ address: '127.0.11.2', port: 0, quiet: true })
type Window = Awaited<ReturnType<typeof openWindow>>
type Found = Stored<Block>

let url: string
let robin: Window
let tomas: Window
let blueprint: string

beforeAll(async () => {
  await cluster.start()
  url = cluster.url
})
beforeEach(async () => {
  await play(url, 'reset')
  robin = await openWindow(url, await tokenFor(url))
  tomas = await openWindow(url, await tokenFor(url, 'tomas'))
  const all = (await robin.request('POST', 'blueprints/search', { body: { limit: -1 } })).result as Stored<Blueprint>[]
  blueprint = all.find(({ title }) => title === 'Order intake')!._meta.guid
  for (const window of [robin, tomas]) {
    window.send({ method: 'subscribe', channel: `blueprintactions:updates:${blueprint}` })
    await window.request('GET', 'info')
  }
})
afterAll(() => cluster.stop())

const answerOf = async <T>(request: Promise<{ code?: number; result: never }>) => (await request).result as T
const read = (production = false, window = robin) =>
  answerOf<Found[]>(
    window.request('POST', 'blueprintactions/search', {
      query: { production },
      body: { include_removed: true, term: { blueprint_guid: blueprint }, limit: 5000 },
    }),
  )
const one = (guid: string) => robin.request('GET', `blueprintactions/unsaved/${guid}`)
/** A block as a page holds and writes it. */
const copyOf = ({ unsaved, ...block }: Found): Draft & { _meta: { guid: string } } => ({
  ...(unsaved ?? block),
  _meta: block._meta,
})
const write = (window: Window, ...body: object[]) => window.request('PUT', 'blueprintactions/bulkunsaved', { body })
const save = (window: Window, guids: string[], more: object = {}) =>
  answerOf<{ change_doc: Stored<Change> | null; failed: Record<string, string> }>(
    window.request('POST', `blueprintactions/unsaved/${blueprint}`, { body: { guids, revisions: [], ...more } }),
  )
const create = (window: Window, body: object = {}) =>
  answerOf<Found>(
    window.request('POST', 'blueprintactions', { body: { type: 'value_default', blueprint_guid: blueprint, ...body } }),
  )
const saved = async () => (await read()).find((block) => block.type === 'value_default' && !block.unsaved)!

/** What a window hears next: the event, who caused it, and the blocks with what became of them. */
async function heard(window: Window) {
  const { broadcast } = (await window.next((frame: Frame) => 'broadcast' in frame)) as { broadcast: Item }
  const changes = [broadcast.message].flat() as { method: string; data: Found }[]
  return {
    event: broadcast.event,
    by: broadcast.websocket_id,
    changes: changes.map(({ method, data }) => [method, data._meta.guid]),
    data: changes.map(({ data }) => data),
  }
}

describe('a new block', () => {
  it('comes back as the draft of who made it, with a guid of its own', async () => {
    const old = await saved()
    const made = await create(tomas, {
      ...copyOf(old),
      value: 'pasted',
      modified_user: 'ines',
      unsaved: { is_created: true },
    })
    expect(made._meta.guid).not.toBe(old._meta.guid)
    expect(made).toMatchObject({ type: 'value_default', blueprint_title: 'Order intake' })
    expect(made.unsaved).toMatchObject({ value: 'pasted', modified_user: 'tomas', is_created: true })
    expect(made).not.toHaveProperty('value')
    expect(made.unsaved).not.toHaveProperty('_meta')
    expect(await heard(robin)).toMatchObject({
      event: 'guid-unsaved',
      by: tomas.id,
      changes: [['created', made._meta.guid]],
    })
    expect(await heard(tomas)).toMatchObject({ by: tomas.id, data: [made] })
  })

  it('may still carry the wires of the block it is a copy of', async () => {
    const gone = { action_guid: `${'0'.repeat(64)}a00`, type: 'value', out_id: 'value', in_id: 'value' }
    expect(await create(robin, { out_pins: [gone] })).toHaveProperty('_meta')
  })

  it.each([
    [
      'without a type',
      { type: undefined },
      'VALIDATION_FAILED',
      { index: 0, validation_errors: [{ code: 'missing_type' }] },
    ],
    ['without a blueprint', { blueprint_guid: undefined }, 'INVALID_BODY', { fields: ['blueprint_guid'] }],
  ])('is refused %s', async (_, body, error, fields) => {
    expect(await create(robin, body)).toMatchObject({ error, ...fields })
  })
})

describe('a draft write', () => {
  it('keeps the whole copy beside the saved fields, and moves hash and time', async () => {
    const block = await saved()
    const copy = {
      ...copyOf(block),
      value: 'changed',
      unknown: { field: 1 },
      searchresults: [1],
      unsaved: { old: true },
    }
    expect((await write(robin, copy)).result).toEqual({ updated: 1, warnings: [], failed: {}, conflicts: [] })
    const after = (await one(block._meta.guid)).result as Found
    expect(after).toMatchObject({
      value: block.value,
      unsaved: { value: 'changed', unknown: { field: 1 }, modified_user: 'demo' },
    })
    expect(after._meta.update_hash).not.toBe(block._meta.update_hash)
    expect(after._meta.updated).toBeGreaterThan(block._meta.updated)
    for (const key of ['searchresults', 'unsaved', '_meta', 'is_created']) expect(after.unsaved).not.toHaveProperty(key)
    expect(await heard(tomas)).toMatchObject({ event: 'guid-unsaved', by: robin.id, data: [after] })
  })

  it('stores all blocks or, where one is refused, none', async () => {
    const [first, second] = (await read()).filter((block) => !block.unsaved) as [Found, Found]
    const good = { ...copyOf(first), label: 'kept?' }
    const unknown = { ...copyOf(second), type: 'no_such_type' }
    const dangling = {
      ...copyOf(second),
      out_pins: [{ action_guid: 'gone', type: 'flow', out_id: 'flow', in_id: 'flow' }],
    }
    expect(await write(robin, good, unknown)).toMatchObject({
      code: 422,
      result: {
        error: 'VALIDATION_FAILED',
        items: [{ guid: second._meta.guid, index: 1, errors: [{ code: 'unknown_type' }] }],
      },
    })
    const { items } = (await write(robin, good, dangling)).result as { items: object[] }
    expect(items).toMatchObject([
      { index: 1, reason: 'dangling_action_guid', pin: 'out_pins', target: 'gone', severity: 'error' },
    ])
    expect((await one(first._meta.guid)).result).toEqual(first)
  })

  it('goes on without blocks that no longer exist, and takes any old copy', async () => {
    const block = await saved()
    const copy = copyOf(block)
    await write(tomas, { ...copy, value: 'first' })
    const lost = { ...copy, _meta: { guid: 'lost' } }
    expect((await write(robin, { ...copy, value: 'second' }, lost)).result).toMatchObject({
      updated: 1,
      failed: { lost: expect.stringContaining('message=') },
    })
    expect((await one(block._meta.guid)).result).toMatchObject({ unsaved: { value: 'second', modified_user: 'demo' } })
  })

  it('that brings a block back to its saved state ends the draft', async () => {
    const block = await saved()
    const copy = copyOf(block)
    await write(robin, { ...copy, value: 'changed' })
    // Drawing has measured the block meanwhile, and put labels on its pins.
    const out_pins = copy.out_pins!.map((pin) => ({ ...pin, out_state: 'text' }))
    await write(robin, { ...copy, out_pins, placeholder_width: 301, min_width: 200 })
    expect((await one(block._meta.guid)).result).not.toHaveProperty('unsaved')
    await write(robin, { ...copy, modified_user: 'demo' })
    expect((await one(block._meta.guid)).result).toHaveProperty('unsaved')
  })

  it('keeps the mark of the agent that works for the writer, and of no other', async () => {
    const copy = copyOf(await saved())
    for (const [modified_user, kept] of [
      ['demo - AI', 'demo - AI'],
      ['tomas - AI', 'demo'],
      ['ines', 'demo'],
    ]) {
      await write(robin, { ...copy, value: modified_user, modified_user })
      expect((await one(copy._meta.guid)).result).toMatchObject({ unsaved: { modified_user: kept } })
    }
  })

  it('warns of wires that only one of their blocks knows', async () => {
    const [from, to] = [await create(robin), await create(robin, { type: 'function_log' })]
    const wire = { type: 'value', out_id: 'value', in_id: 'value' }
    const half = { ...copyOf(from), out_pins: [{ ...wire, action_guid: to._meta.guid }] }
    const other = { ...copyOf(to), in_pins: [{ ...wire, action_guid: from._meta.guid }] }
    const warnings = [{ guid: from._meta.guid, reason: 'orphan_out_pin', target: to._meta.guid }]
    const { result } = await write(robin, half)
    expect(result).toMatchObject({ updated: 1, warnings })
    expect((result as { warnings: object[] }).warnings[0]).not.toHaveProperty('severity')
    expect((await write(robin, half, other)).result).toMatchObject({ updated: 2, warnings: [] })
  })
})

describe('a save', () => {
  it('takes the drafts of its user and of the agent, and leaves those of others', async () => {
    const [mine, made, theirs] = [await saved(), await create(robin, { value: 'new' }), await create(tomas)]
    await write(robin, { ...copyOf(mine), value: 'kept' })
    const agents = (await read()).find(({ unsaved }) => unsaved?.modified_user === 'demo - AI')!
    const guids = [mine, made, theirs, agents].map(({ _meta }) => _meta.guid)
    const sent = { id: 'r1', timestamp: 7, operations: '[]', created_actions_count: 1, modified_actions_count: 2 }
    tomas.frames.length = 0
    const { change_doc, failed } = await save(robin, guids, { revisions: [sent] })

    expect(Object.keys(failed)).toEqual([theirs._meta.guid])
    const { _meta } = await answerOf<Stored<Blueprint>>(robin.request('GET', `blueprints/${blueprint}`))
    expect(_meta.updated).toBeGreaterThanOrEqual(change_doc!._meta.created - 1)
    expect(change_doc).toMatchObject({
      type: 'updated',
      blueprint_title: 'Order intake',
      actions_created: 1,
      actions_modified: 2,
      actions_deleted: 0,
      created_by: { user: { username: 'demo' } },
      action_guids: [guids[0], guids[1], guids[3]],
      revisions: [
        { id: 'r1', timestamp: 7, operations: '[]', actions_created: 1, actions_modified: 2, actions_deleted: 0 },
      ],
    })
    const values = change_doc!.noticeable_changes.filter(({ action_guid }) => action_guid === guids[0])
    expect(values).toMatchObject([
      { type: 'changed_value', previous_value: JSON.stringify(mine.value), current_value: '"kept"' },
    ])
    const told = await heard(tomas)
    expect(told).toMatchObject({
      event: 'bulk-unsaved',
      by: 'system',
      changes: [
        ['updated', guids[0]],
        ['updated', guids[1]],
        ['updated', guids[3]],
      ],
    })
    for (const data of told.data) expect(data).not.toHaveProperty('unsaved')
    const block = told.data[1]!
    for (const key of ['modified_user', 'is_created', 'is_removed']) expect(block).not.toHaveProperty(key)
    expect((await read(true)).find(({ _meta }) => _meta.guid === guids[1])).toEqual(block)
  })

  it('leaves out the mark of a wire that is being dragged, which the draft had kept', async () => {
    const made = await create(robin)
    const { guid } = made._meta
    await write(robin, { ...copyOf(made), out_pins: [{ out_id: 'value', dragging: true }] })
    expect((await one(guid)).result).toMatchObject({ unsaved: { out_pins: [{ dragging: true }] } })
    await save(robin, [guid])
    expect((await one(guid)).result).toMatchObject({ out_pins: [] })
  })

  it('that is sent again succeeds with the same change', async () => {
    const made = await create(robin)
    const first = await save(robin, [made._meta.guid])
    expect(await save(robin, [made._meta.guid])).toEqual(first)
  })

  it('counts no block that came and went unsaved', async () => {
    const [made, gone] = [await create(robin), await create(robin)]
    await write(robin, { ...copyOf(gone), is_removed: true })
    const { change_doc } = await save(
      robin,
      [made, gone].map(({ _meta }) => _meta.guid),
    )
    expect(change_doc).toMatchObject({ actions_created: 1, actions_modified: 0, actions_deleted: 0 })
  })

  it('is heard before its own answer', async () => {
    const made = await create(robin)
    robin.frames.length = 0
    robin.send({
      uri: `/api/v1/blueprintactions/unsaved/${blueprint}`,
      method: 'post',
      requestid: 'x',
      body: { guids: [made._meta.guid] },
    })
    await vi.waitFor(() => expect(robin.frames).toHaveLength(2))
    expect(robin.frames.map((frame) => 'broadcast' in frame)).toEqual([true, false])
  })

  it('makes a removed block a mark that a later write brings to life', async () => {
    const block = await saved()
    const { guid } = block._meta
    await write(robin, { ...copyOf(block), is_removed: true })
    expect((await read(true)).find(({ _meta }) => _meta.guid === guid)).toEqual({ ...block, _meta: expect.anything() })
    await heard(tomas)
    const { change_doc } = await save(robin, [guid])
    expect(change_doc).toMatchObject({
      actions_deleted: 1,
      noticeable_changes: [{ type: 'removed_action', action_guid: guid }],
    })
    expect(await heard(tomas)).toMatchObject({
      by: 'system',
      changes: [['removed', guid]],
      data: [{ type: 'value_default' }],
    })
    const mark = (await read()).find(({ _meta }) => _meta.guid === guid)!
    expect(Object.keys(mark).toSorted()).toEqual(['_meta', 'blueprint_guid'])
    expect(mark._meta.removed).toBeGreaterThan(0)
    expect(await one(guid)).toMatchObject({ code: 404, result: { error: 'DOCUMENT_NOT_FOUND' } })

    expect((await write(robin, { ...copyOf(block), is_removed: true })).result).toMatchObject({
      updated: 0,
      failed: {},
    })
    await write(robin, copyOf(block))
    expect((await one(guid)).result).toMatchObject({
      _meta: { removed: 0 },
      unsaved: { value: block.value, is_created: true },
    })
  })

  it('is refused as a whole when a draft is no longer the one that was looked at', async () => {
    const made = await create(robin)
    const { guid, update_hash } = made._meta
    await write(robin, { ...copyOf(made), value: 'newer' })
    const refused = await save(robin, [guid], { expected_update_hashes: { [guid]: update_hash } })
    expect(refused).toMatchObject({ error: 'DRAFT_CHANGED', guids: [guid] })
    expect((await one(guid)).result).toHaveProperty('unsaved')
  })
})

it('a reset drops the drafts of its user alone', async () => {
  const [mine, made, theirs] = [await saved(), await create(robin), await create(tomas)]
  await write(robin, { ...copyOf(mine), value: 'changed' })
  for (let i = 0; i < 3; i++) await heard(tomas)
  await robin.request('DELETE', `blueprintactions/unsaved/${blueprint}`, { body: { user: 'me' } })
  const told = await heard(tomas)
  expect(told).toMatchObject({ event: 'bulk-unsaved', by: robin.id })
  expect(Object.fromEntries(told.changes.map(([method, guid]) => [guid, method]))).toEqual({
    [mine._meta.guid]: 'undo',
    [made._meta.guid]: 'removed',
  })
  const after = await read()
  expect(after.find(({ _meta }) => _meta.guid === mine._meta.guid)).toEqual({ ...mine, _meta: expect.anything() })
  const authors = after.flatMap(({ unsaved }) => unsaved?.modified_user ?? [])
  expect(authors.toSorted()).toEqual(['demo - AI', 'ines', 'tomas'])
  expect(after.find(({ _meta }) => _meta.guid === theirs._meta.guid)).toHaveProperty('unsaved')
})

it('readers of production see no draft', async () => {
  const made = await create(robin)
  const block = await saved()
  await write(robin, { ...copyOf(block), value: 'draft' })
  const rows = await read(true)
  expect(rows.some((row) => 'unsaved' in row || row._meta.guid === made._meta.guid)).toBe(false)
  expect(rows.find(({ _meta }) => _meta.guid === block._meta.guid)!.value).toBe(block.value)
})

it('a colleague works through a test control, seen from a window of their own', async () => {
  const block = copyOf(await saved())
  const body = [{ ...block, value: 'from Ines' }]
  await play(url, 'as', { user: 'ines', method: 'PUT', path: 'blueprintactions/bulkunsaved', body })
  expect(await heard(robin)).toMatchObject({ by: 'dev-ines', data: [{ unsaved: { modified_user: 'ines' } }] })
  const order = {
    user: 'ines',
    method: 'POST',
    path: `blueprintactions/unsaved/${blueprint}`,
    body: { guids: [block._meta.guid] },
  }
  expect(await play(url, 'as', order)).toMatchObject({ error: 'INSUFFICIENT_PERMISSIONS' })
})

it('needs the right to edit for every write', async () => {
  const mira = await openWindow(url, await tokenFor(url, 'mira'))
  const refused = { code: 403, result: { error: 'INSUFFICIENT_PERMISSIONS', reason: 'setting_edit_blueprints' } }
  expect(await write(mira, copyOf(await saved()))).toMatchObject(refused)
  expect(await create(mira)).toMatchObject(refused.result)
  expect(await mira.request('DELETE', `blueprintactions/unsaved/${blueprint}`, { body: { user: 'me' } })).toMatchObject(
    refused,
  )
  expect(await read(false, mira)).toHaveLength(34)
})

it('reads over HTTP as over the socket, drafts included', async () => {
  const token = await tokenFor(url)
  const [block] = await read()
  const { body } = await ask(url, 'GET', `blueprintactions/${block!._meta.guid}`, { token })
  expect(body).toEqual(block)
})
