// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ask, play, tokenFor } from '../../../../packages/dev-cluster/test-client'
import { serveEditors } from '../../../../tests/support/editor-connections'
import { createJournal } from '../journal/journal'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { testGround } from '../../ground/test-ground'
import { createDrafts } from './drafts'

const WRITE = { method: 'PUT', path: 'blueprintactions/bulkunsaved', times: 1 }
const server = serveEditors()
const opened: { close(): void }[] = []
let blueprint = ''

// One that stays would go on with its blocks in the next test.
afterEach(() => opened.splice(0).forEach(({ close }) => close()))
beforeEach(async () => {
  const token = await tokenFor(server.url)
  const { body } = await ask(server.url, 'POST', 'blueprints/search', { token, body: { limit: 1 } })
  blueprint = body[0]._meta.guid
})

/** Everything between one window's canvas and the cluster, on a connection of its own. */
async function openWindow(username: string) {
  const { hub, cluster, hearDrafts, untilHeard } = await server.connect(username)
  const notices: string[] = []
  hub.on('notifications:open', ({ body }) => notices.push(String(body)))
  const ground = testGround({ cluster, hub, user: { username } })
  const { blocks, state } = ground
  const drafts = createDrafts({ ...ground, journal: createJournal() })

  /** As loading does after each connection. */
  async function read(): Promise<void> {
    const body = { term: { blueprint_guid: blueprint }, limit: 5000 }
    async function search(): Promise<unknown[]> {
      await untilHeard(`blueprintactions:updates:${blueprint}`)
      return cluster.request<unknown[]>('POST', 'blueprintactions/search', { body })
    }
    const rows = await drafts.readBetweenWrites(search)
    blocks.put(rows.flatMap((row) => readBlock(row) ?? []).filter(({ _meta }) => !drafts.isPending(_meta.guid)))
  }
  hub.on('connection:state', async (connection) => {
    if (connection === 'open') await read().catch(() => {})
  })
  await hearDrafts(blueprint, drafts)
  state.blueprint = { _meta: { guid: blueprint }, tags: [] }
  await read()
  state.isLoading = false

  const close = () => (drafts.dispose(), cluster.closeConnection())
  opened.push({ close })
  return {
    blocks,
    drafts,
    close,
    notices,
    /** The connection of this window alone is lost. */
    cutOff: () => play(server.url, 'drop', { connection: cluster.websocket_id }),
    guids: [...blocks.records.keys()],
    edit: (guid: string, value: unknown, field: Field = 'note') =>
      drafts.updateActionWithData({ ...blocks.records.get(guid)!, [field]: value } as ActionRecord),
    notes: () => notesOf([...blocks.records.values()]),
  }
}

const FIELDS = ['note', 'other', 'third'] as const
type Field = (typeof FIELDS)[number]
const notesOf = (blocks: readonly ActionRecord[]) =>
  Object.fromEntries(blocks.map(({ _meta, note, other, third }) => [_meta.guid, { note, other, third }]))

async function storedNotes(): Promise<object> {
  const body = { term: { blueprint_guid: blueprint }, limit: 5000 }
  const rows = await ask(server.url, 'POST', 'blueprintactions/search', { token: await tokenFor(server.url), body })
  return notesOf(rows.body.map(readBlock))
}

/** The same row of numbers at every run. */
function createDice(seed: number) {
  return (sides: number) => {
    seed = (seed * 1103515245 + 12345) % 2147483648
    return Math.floor((seed / 2147483648) * sides)
  }
}

const rest = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

test.each([
  ['two', 'refuses, delays and drops, each on their own blocks: no edit is missing', 'blocks'],
  ['two', 'delays and drops, each on their own fields of the same blocks: no edit is missing', 'fields'],
  ['three', 'delays and drops, each on their own fields of the same blocks: no edit is missing', 'fields'],
  ['two', 'refuses, delays and drops, both on the same blocks: everybody has the same in the end', ''],
])('%s windows on a cluster that %s', { timeout: 60_000 }, async (many, _, apart) => {
  const people = ['demo', 'tomas', ...(many === 'three' ? ['ines'] : [])]
  const windows = await Promise.all(people.map(openWindow))
  const guids = windows[0]!.guids.slice(0, 8)
  const dice = createDice(7)
  const latest: Record<string, Partial<Record<Field, unknown>>> = {}
  const refusals = [
    { ...WRITE, code: 'INTERNAL_ERROR' },
    { ...WRITE, code: 'VALIDATION_FAILED', fields: { items: [{ index: 0, errors: [{ code: 'invalid_pin' }] }] } },
  ]
  // A refused change gives way to a colleague's.
  const faults = [...(apart === 'fields' ? [] : refusals), { ...WRITE, delay: 700 }]
  for (let turn = 0; turn < 50; turn++) {
    const who = dice(windows.length)
    const guid = guids[dice(guids.length / 2) * 2 + (apart === 'blocks' ? who : dice(2))]!
    const field = apart === 'fields' ? FIELDS[who]! : 'note'
    const text = `${who} in turn ${turn}`
    latest[guid] = { ...latest[guid], [field]: text }
    windows[who]!.edit(guid, text, field)
    if (turn % 5 === 0) await play(server.url, 'fail', faults[dice(faults.length)])
    if (turn === 25) await play(server.url, 'drop')
    if (turn % 10 === 9) await windows[dice(windows.length)]!.cutOff()
    await rest(dice(150))
  }

  await rest(800)
  // What was refused is tried again.
  await vi.waitFor(
    async () => {
      for (const { drafts } of windows) await drafts.retryHeldWrites()
      expect(windows.some(({ drafts }) => drafts.validation.held.size || drafts.hasUnsent())).toBe(false)
      const stored = await storedNotes()
      expect(windows.map(({ notes }) => notes())).toEqual(windows.map(() => stored))
    },
    { timeout: 30_000, interval: 300 },
  )
  if (!apart) return
  expect(await storedNotes()).toMatchObject(latest)
  // Nobody has replaced anything, and so nobody may say it.
  expect(windows.flatMap(({ notices }) => notices).filter((text) => /replaced|are gone/.test(text))).toEqual([])
})

/** The cluster has this write, and takes its time. */
const hasArrived = (guid: string, note: string) =>
  vi.waitFor(async () => {
    const { calls } = (await ask(server.url, 'GET', '/dev/calls')).body
    expect(calls).toContainEqual(
      expect.objectContaining({ body: [expect.objectContaining({ _meta: expect.objectContaining({ guid }), note })] }),
    )
  }, 10_000)
const isStored = (guid: string, note: string) =>
  vi.waitFor(async () => expect(await storedNotes()).toMatchObject({ [guid]: { note } }), 10_000)

test('a write that is carried out after a newer one does not stand', { timeout: 40_000 }, async () => {
  const [mine, theirs] = [await openWindow('demo'), await openWindow('tomas')]
  const guid = mine.guids[0]!
  const seen: unknown[] = []
  theirs.blocks.onChange((changes) => void seen.push(...changes.flatMap(({ after }) => after?.note ?? [])))
  await play(server.url, 'fail', { ...WRITE, delay: 60_000 })
  mine.edit(guid, 'older')
  await hasArrived(guid, 'older')
  mine.edit(guid, 'newest')
  await play(server.url, 'drop')
  await isStored(guid, 'newest')
  await play(server.url, 'release')
  await vi.waitFor(() => expect(seen).toEqual(['newest', 'older', 'newest']), 15_000)
  await isStored(guid, 'newest')
  expect(mine.notes()).toMatchObject({ [guid]: { note: 'newest' } })
})

test('nor does one that is carried out while the window has no connection', { timeout: 40_000 }, async () => {
  const mine = await openWindow('demo')
  const guid = mine.guids[1]!
  await play(server.url, 'fail', { ...WRITE, delay: 3000 })
  mine.edit(guid, 'older')
  await hasArrived(guid, 'older')
  await play(server.url, 'drop')
  mine.edit(guid, 'newest')
  await isStored(guid, 'newest')
  const offline = 3000
  await play(server.url, 'drop', { ms: offline })
  await rest(offline + 100)
  await isStored(guid, 'newest')
  expect(mine.notes()).toMatchObject({ [guid]: { note: 'newest' } })
})

test('nor does one that is carried out while its undoing waits', { timeout: 40_000 }, async () => {
  const mine = await openWindow('demo')
  const guid = mine.guids[2]!
  mine.edit(guid, 'as before')
  await isStored(guid, 'as before')
  await play(server.url, 'fail', { ...WRITE, delay: 2500 })
  mine.edit(guid, 'undone')
  await hasArrived(guid, 'undone')
  await play(server.url, 'drop')
  await play(server.url, 'fail', { ...WRITE, delay: 9000 })
  mine.edit(guid, 'as before')
  await isStored(guid, 'undone')
  await play(server.url, 'drop')
  await isStored(guid, 'as before')
  expect(mine.notes()).toMatchObject({ [guid]: { note: 'as before' } })
})
