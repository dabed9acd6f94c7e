/*
 * Takes snapshots of one blueprint, changes the blueprint in several ways, restores it, and
 * compares the blocks with what the snapshot holds. Two users have a window each: robin takes and
 * restores snapshots, while ines writes drafts, listens for updates and is refused the restore.
 * The cluster is reset before each test, and the windows and the blueprint's guid are set anew
 * after it.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { Change } from '../blueprints/changes'
import type { Block, Blueprint, Draft } from '../blueprints/records'
import { createCluster } from '../server'
import type { Stored } from '../store'
import { openWindow, play, tokenFor, type Frame } from '../test-client'

vi.setConfig({ testTimeout: 30_000 })
const cluster = createCluster({ address: '127.0.19.3', port: 0, quiet: true })
type Window = Awaited<ReturnType<typeof openWindow>>
type Found = Stored<Block>

let robin: Window
let ines: Window
let guid: string
beforeAll(() => cluster.start())
afterAll(() => cluster.stop())
beforeEach(async () => {
  await play(cluster.url, 'reset')
  robin = await openWindow(cluster.url, await tokenFor(cluster.url))
  ines = await openWindow(cluster.url, await tokenFor(cluster.url, 'ines'))
  // `answer` is declared further down, which works because hooks run after the whole module has
  // been evaluated.
  const all = await answer<Stored<Blueprint>[]>(robin, 'POST', 'blueprints/search', { limit: -1 })
  guid = all.find(({ title }) => title === 'Order intake')!._meta.guid
})

const answer = async <T>(window: Window, method: string, path: string, body?: unknown) =>
  (await window.request(method, path, { body })).result as T
/**
 * Asks for the canvas with its drafts by default, and with `true` for what is saved.
 */
const blocks = (production = false) =>
  robin
    .request('POST', 'blueprintactions/search', {
      query: { production },
      body: { term: { blueprint_guid: guid }, limit: -1 },
    })
    .then(({ result }) => result as Found[])
/**
 * Builds on the block's draft if it has one, and else on its saved state, so fields that are not
 * named keep their values. The result is a draft until it is saved.
 */
const write = (window: Window, { unsaved, ...block }: Found, fields: object) =>
  answer(window, 'PUT', 'blueprintactions/bulkunsaved', [{ ...(unsaved ?? block), ...fields, _meta: block._meta }])
/** What blocks hold, without the marks of when and how often they were written. */
const contents = (list: readonly Found[]) => new Map(list.map(({ _meta, ...block }) => [_meta.guid, block]))

interface Snapshot {
  _meta: { guid: string; created: number }
  label: string
  action_count: number
  compressed_bytes: number
  raw_bytes: number
  /**
   * Read from the answer for a single snapshot; the tests on the list use just the count.
   */
  actions?: (Draft & { _meta: object })[]
}

it('keeps the canvas with its unsaved work and gives exactly that back, to every window', async () => {
  // Starts from blocks without drafts, so that each draft in this test is one that the test wrote.
  const [changed, removed, , ...others] = (await blocks()).filter(({ unsaved, type }) => !unsaved && type !== 'group')
  // Written before the snapshot, so the restore has to bring this label back as saved content.
  await write(ines, changed!, { label: 'Unsaved when it was taken' })
  const made = await answer<Snapshot>(robin, 'POST', `blueprints/snapshots/${guid}`, { label: 'Friday' })
  const there = await blocks()
  expect(made).toMatchObject({ label: 'Friday', action_count: there.length })
  expect(made.compressed_bytes).toBeLessThan(made.raw_bytes)

  const save = (guids: string[]) => answer(robin, 'POST', `blueprintactions/unsaved/${guid}`, { guids, revisions: [] })
  // From here on the blueprint drifts from the snapshot in four ways: a block is added, one is
  // removed, one is changed and saved, and one has only a draft.
  const added = await answer<Found>(robin, 'POST', 'blueprintactions', { type: 'value_default', blueprint_guid: guid })
  await write(robin, removed!, { is_removed: true })
  await write(robin, others[0]!, { label: 'Changed since', position: [0, 0] })
  await save([removed!, others[0]!].map(({ _meta }) => _meta.guid))
  await write(ines, others[1]!, { label: 'A draft since' })

  ines.send({ method: 'subscribe', channel: `blueprintactions:updates:${guid}` })
  // A round trip on the same window, so that the subscription has been handled before the restore
  // publishes anything.
  await ines.request('GET', 'info')
  const path = `blueprints/snapshot/${made._meta.guid}/restore`
  // Neither a request without confirmation nor one from a user without the right may restore. The
  // full result expected below shows that both left the changes in place.
  expect(await answer(robin, 'POST', path, {})).toMatchObject({ error: 'INVALID_BODY' })
  expect((await ines.request('POST', path, { body: { confirm: true } })).code).toBe(403)
  const result = await answer<Record<string, string[]>>(robin, 'POST', path, { confirm: true })
  expect(result).toMatchObject({ recreated: [removed!._meta.guid], removed: [added._meta.guid], failed: {} })
  // The block that held a draft when the snapshot was taken counts as restored too, since its
  // draft is now what is saved.
  expect(result.restored).toEqual(expect.arrayContaining([changed, others[0], others[1]].map((one) => one!._meta.guid)))

  const after = await blocks()
  // The restore writes saved blocks and leaves no drafts behind, not even those made after the
  // snapshot.
  expect(after.filter(({ unsaved }) => unsaved)).toEqual([])
  const full = await answer<Snapshot>(robin, 'GET', `blueprints/snapshot/${made._meta.guid}`)
  expect(contents(after)).toEqual(contents(full.actions as Found[]))
  expect(contents(after).get(changed!._meta.guid)).toMatchObject({ label: 'Unsaved when it was taken' })

  const { broadcast } = await ines.next((frame: Frame) => 'broadcast' in frame)
  expect(broadcast).toMatchObject({ event: 'bulk-unsaved', websocket_id: 'system' })
  const methods = (broadcast as { message: { method: string }[] }).message.map(({ method }) => method)
  // The message has one entry per change, so methods repeat; the set checks that all three kinds
  // came in a single broadcast.
  expect(new Set(methods)).toEqual(new Set(['updated', 'created', 'removed']))
  // The timeline can go back through it: what it says was there before is what was saved.
  const body = { term: { blueprint_guid: guid, message: 'Back to the snapshot "Friday"' } }
  const [change] = await answer<Change[]>(robin, 'POST', 'blueprintchanges/search', body)
  const operations = JSON.parse(change!.revisions[0]!.operations!) as { actionGuid: string; changes: object[] }[]
  // The position went from [0, 0], which was saved after the snapshot, back to the one it had
  // before, and the change records both.
  expect(operations.find(({ actionGuid }) => actionGuid === others[0]!._meta.guid)!.changes).toContainEqual(
    expect.objectContaining({ key: 'position', previousValue: [0, 0], newValue: others[0]!.position }),
  )
})

it('lists the first three newest first; the oldest knows fewer blocks, and each can be restored', async () => {
  const list = await answer<Snapshot[]>(robin, 'GET', `blueprints/snapshots/${guid}`)
  expect(list.map(({ label }) => label)).toEqual(['Spring sale', '', 'Before the warehouse was told'])
  expect(list[2]!.action_count).toBeLessThan(list[0]!.action_count)
  // Restores from the newest to the oldest without a reset in between, so each snapshot has to
  // work from the state that the previous restore left.
  for (const { _meta, action_count } of list) {
    await answer(robin, 'POST', `blueprints/snapshot/${_meta.guid}/restore`, { confirm: true })
    // Looks at the saved blocks, so drafts cannot make up the number.
    expect(await blocks(true)).toHaveLength(action_count)
  }
})
