import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { Block } from '../blueprints/records'
import { createCluster } from '../server'
import type { Stored } from '../store'
import { ask, play, tokenFor } from '../test-client'

const cluster = createCluster({ address: '127.0.24.1', port: 0, quiet: true })
const OLDER = '127.0.0.1'
let token: string
let blueprint: string

beforeAll(() => cluster.start())
afterAll(() => cluster.stop())
beforeEach(async () => {
  await play(cluster.url, 'reset')
  token = await tokenFor(cluster.url)
  blueprint = (await send('POST', 'blueprints/search', { term: { title: 'Invoice mail' } })).body[0]._meta.guid
})

const send = (method: string, path: string, body: unknown = {}) => ask(cluster.url, method, path, { token, body })
const blocks = async (): Promise<Stored<Block>[]> =>
  (await send('POST', 'blueprintactions/search', { term: { blueprint_guid: blueprint }, limit: -1 })).body
const draftsOf = async () =>
  (await blocks()).flatMap(({ unsaved, _meta }) => (unsaved ? [[_meta.guid, unsaved.modified_user]] : []))

it("signs an agent's drafts, and ends them without the work of its user", async () => {
  const [first, second] = (await blocks()) as [Stored<Block>, Stored<Block>]
  const path = 'blueprintactions/bulkunsaved'
  await send('PUT', path, [{ ...first, label: 'by hand' }])
  const { update_hashes } = (await send('PUT', `${path}?agent=1`, [{ ...second, label: 'by the agent' }])).body
  const made = await send('POST', 'blueprintactions?agent=1', { type: 'value_default', blueprint_guid: blueprint })
  expect(made.body.unsaved.modified_user).toBe('demo - AI')
  const now = (await blocks()).find(({ _meta }) => _meta.guid === second._meta.guid)!
  expect(update_hashes).toEqual({ [second._meta.guid]: now._meta.update_hash })

  const unsaved = `blueprintactions/unsaved/${blueprint}?agent=1`
  await send('DELETE', unsaved, { user: 'me', guids: [made.body._meta.guid] })
  const drafts = [
    [first._meta.guid, 'demo'],
    [second._meta.guid, 'demo - AI'],
  ]
  expect((await draftsOf()).toSorted()).toEqual(drafts.toSorted())
  // The layout moves neither the user's draft, nor signs it as the agent's.
  await send('POST', `blueprintactions/layout/${blueprint}?agent=1`, { mode: 'arrange' })
  expect(await draftsOf()).toContainEqual(drafts[0])
  await send('DELETE', unsaved, { user: 'me' })
  expect(await draftsOf()).toEqual([drafts[0]])
})

it('writes nothing over what has changed since it was read, where it is asked to look', async () => {
  const [read] = (await blocks()) as [Stored<Block>]
  const { guid } = read._meta
  await send('PUT', 'blueprintactions/bulkunsaved', [{ ...read, label: 'newer' }])
  const old = { [guid]: read._meta.update_hash }
  const changed = { status: 409, body: { error: 'DRAFT_CHANGED', guids: [guid] } }
  expect(await send('PUT', 'blueprintactions/bulkunsaved?guarded=1', [read])).toMatchObject(changed)
  const run = { action_guids: [guid], expected_update_hashes: old }
  expect(await send('POST', 'blueprints/simulating', run)).toMatchObject(changed)
  const save = { guids: [guid], expected_update_hashes: old }
  expect(await send('POST', `blueprintactions/unsaved/${blueprint}`, save)).toMatchObject(changed)

  const fresh = { [guid]: (await blocks()).find(({ _meta }) => _meta.guid === guid)!._meta.update_hash }
  const answers = [
    await send('POST', 'blueprints/simulating', { ...run, expected_update_hashes: fresh }),
    await send('POST', `blueprintactions/unsaved/${blueprint}`, { ...save, expected_update_hashes: fresh }),
  ]
  expect(answers).toMatchObject([{ body: { draft_checked: true } }, { body: { draft_checked: true } }])
})

it('an older core neither looks at hashes nor says so', async () => {
  const own = await tokenFor(cluster.url, 'demo', OLDER)
  const there = async (method: string, path: string, body: unknown) =>
    (await ask(cluster.url, method, path, { token: own, host: OLDER, body })).body
  const [block] = await there('POST', 'blueprintactions/search', { limit: 1 })
  const order = { guids: [block._meta.guid], expected_update_hashes: { [block._meta.guid]: 'old' } }
  const saved = await there('POST', `blueprintactions/unsaved/${block.blueprint_guid}`, order)
  expect(saved).toHaveProperty('change_doc')
  expect(saved).not.toHaveProperty('draft_checked')
})
