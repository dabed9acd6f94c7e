import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { Block, Blueprint } from '../blueprints/records'
import { createCluster } from '../server'
import type { Stored } from '../store'
import { openWindow, play, tokenFor, type Frame } from '../test-client'

vi.setConfig({ testTimeout: 30_000 })
const cluster = createCluster({ address: '127.0.19.2', port: 0, quiet: true })

let robin: Awaited<ReturnType<typeof openWindow>>
let all: Stored<Blueprint>[]
beforeAll(() => cluster.start())
afterAll(() => cluster.stop())
beforeEach(async () => {
  await play(cluster.url, 'reset')
  robin = await openWindow(cluster.url, await tokenFor(cluster.url))
  all = (await robin.request('POST', 'blueprints/search', { body: { limit: -1 } })).result
})

const called = (title: string) => all.find((one) => one.title === title)!._meta.guid
const blocksOf = async (guid: string) => {
  const body = { term: { blueprint_guid: guid }, limit: -1 }
  return (await robin.request('POST', 'blueprintactions/search', { body })).result as Stored<Block>[]
}
const lay = async (guid: string, body: object) =>
  (await robin.request('POST', `blueprintactions/layout/${guid}`, { body })).result as {
    positions: Record<string, [number, number]>
    frames: Record<string, { position: [number, number]; width: number; height: number }>
    new_frames: { staged: boolean; document?: Stored<Block> }[]
    [more: string]: unknown
  }
const write = (block: Stored<Block>, fields: object, user?: string) => {
  const { unsaved, ...saved } = block
  const body = [{ ...(unsaved ?? saved), ...fields, _meta: block._meta }]
  if (user) return play(cluster.url, 'as', { user, method: 'PUT', path: 'blueprintactions/bulkunsaved', body })
  return robin.request('PUT', 'blueprintactions/bulkunsaved', { body })
}

it('shows first, then stages the same as drafts of who asked, told to all windows in one go', async () => {
  const guid = called('Customer portal')
  const before = await blocksOf(guid)
  const preview = await lay(guid, { mode: 'arrange', dry_run: true, render: 'compare', render_width: 1200 })
  expect(await blocksOf(guid)).toEqual(before)
  const { type, data } = preview.render as Record<string, string>
  expect(type).toBe('image/svg+xml')
  expect(Buffer.from(data!, 'base64').toString()).toMatch(/^<svg [^>]*width="1200"/)

  robin.send({ method: 'subscribe', channel: `blueprintactions:updates:${guid}` })
  const staged = await lay(guid, { mode: 'arrange' })
  expect([staged.positions, staged.frames]).toEqual([preview.positions, preview.frames])
  const { broadcast } = (await robin.next((frame: Frame) => 'broadcast' in frame)) as { broadcast: { event: string } }
  expect(broadcast).toMatchObject({ event: 'bulk-unsaved', websocket_id: robin.id })

  const after = new Map((await blocksOf(guid)).map((block) => [block._meta.guid, block]))
  for (const [block, position] of Object.entries(staged.positions)) {
    expect(after.get(block)!.unsaved).toMatchObject({ position, modified_user: 'demo' })
  }
  // Of the two blocks that are wired to nothing, the one outside all frames stands in a new one.
  expect(staged.unwired).toHaveLength(2)
  const image = [...after.values()].find(({ type }) => type === 'component_img_asset')!._meta.guid
  expect(staged.unwired).toContain(image)
  const frame = after.get(staged.new_frames[0]!.document!._meta.guid)!.unsaved!
  const [top, left] = staged.positions[image]!
  expect(top > frame.position![0] && top < frame.position![0] + Number(frame.height)).toBe(true)
  expect(left > frame.position![1] && left < frame.position![1] + Number(frame.width)).toBe(true)
  expect(await lay(guid, { mode: 'arrange' })).toMatchObject({ positions: {}, frames: {}, new_frames: [] })
})

it('takes no function for unwired that is called, here or elsewhere, but one whose only caller is removed', async () => {
  const guid = called('Invoice mail')
  const add = async (type: string, fields: object, blueprint_guid = guid) => {
    const body = { type, blueprint_guid, position: [0, 0], in_pins: [], out_pins: [], ...fields }
    return (await robin.request('POST', 'blueprintactions', { body })).result as Stored<Block>
  }
  const functions = await Promise.all([1, 2, 3].map(() => add('trigger_custom_function', {})))
  const [here, elsewhere, never] = functions.map(({ _meta }) => _meta.guid)
  const call = (called?: string) => ({ function: { _meta: { guid: called } } })
  const caller = await add('function_custom_execute', call(here))
  await add('function_custom_execute', call(elsewhere), called('Checkout'))
  const unwired = async () => (await lay(guid, { mode: 'arrange', dry_run: true })).unwired
  expect(await unwired()).toEqual([never, caller._meta.guid])
  await write(caller, { is_removed: true })
  expect(await unwired()).toEqual([here, never])
})

it('leaves alone what somebody else changes, and moves blocks whose old faults a write would refuse', async () => {
  const guid = called('Price rules')
  const blocks = await blocksOf(guid)
  const theirs = blocks.find(({ type }) => type === 'condition_higher')!
  await write(theirs, { position: [theirs.position![0] + 9, theirs.position![1]] }, 'ines')
  const { positions, skipped_foreign, failed } = await lay(guid, { mode: 'arrange' })
  expect([skipped_foreign, failed]).toEqual([[theirs._meta.guid], []])
  expect(positions).not.toHaveProperty(theirs._meta.guid)
  const faulty = blocks.find(({ type }) => type === 'function_new_document')!
  expect(positions).toHaveProperty(faulty._meta.guid)
  expect((await blocksOf(guid)).find(({ _meta }) => _meta.guid === faulty._meta.guid)!.unsaved!.position).toEqual(
    positions[faulty._meta.guid],
  )
})

it('places only the blocks that have no place', async () => {
  const guid = called('Invoice mail')
  const [first, second, ...others] = await blocksOf(guid)
  for (const block of [first!, second!]) await write(block, { position: undefined })
  expect(await lay(guid, { unpositioned: true })).toEqual({ staged: 2, moved: 2, skipped_foreign: [] })
  const after = await blocksOf(guid)
  expect(after.filter(({ unsaved }) => unsaved).map(({ unsaved }) => unsaved!.position)).toEqual([
    [expect.any(Number), expect.any(Number)],
    [expect.any(Number), expect.any(Number)],
  ])
  expect(after.slice(2)).toEqual(others)
  expect(await lay(guid, { unpositioned: true })).toMatchObject({ staged: 0, moved: 0 })
})

it('lays out a blueprint in which one block was stored with odd fields', async () => {
  const guid = called('Customer portal')
  const block = (await blocksOf(guid)).find(({ type }) => type !== 'group')!
  const odd = ['options', 'custom_pins', 'custom_out_pins', 'pre_custom_out_pins', 'bp_fields', 'function']
  for (const field of odd)
    for (const value of [5, 'none', [null]]) {
      await write(block, { [field]: value })
      expect(await lay(guid, { dry_run: true }), `${field}: ${value}`).toHaveProperty('positions')
    }
})

it('refuses an empty blueprint, and those who may not edit', async () => {
  const { result } = await robin.request('POST', 'blueprints', { body: { title: '....' } })
  const { _meta } = result as Stored<Blueprint>
  expect(await lay(_meta.guid, { mode: 'tidy' })).toMatchObject({ error: 'BLUEPRINT_HAS_NO_ACTIONS' })
  const otto = await openWindow(cluster.url, await tokenFor(cluster.url, 'otto'))
  const { code } = await otto.request('POST', `blueprintactions/layout/${called('Checkout')}`, { body: {} })
  expect(code).toBe(403)
})
