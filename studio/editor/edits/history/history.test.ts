// @vitest-environment happy-dom
import type { Notice } from '#core/notices/notify'
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ask, play, tokenFor } from '../../../../packages/dev-cluster/test-client'
import { serveEditors } from '../../../../tests/support/editor-connections'
import { createBlocks } from '../../ground/blocks'
import { createDrafts } from '../drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { readBlock } from '../../model/read-block'
import { createPeople } from '../../ground/people'
import type { ActionRecord } from '../../model/records'
import { createState } from '../../ground/state'
import { createHistory } from './history'
import { createJournal } from '../journal/journal'

const server = serveEditors()
let blueprint: string
let open: (() => Promise<void>)[] = []

beforeEach(async () => {
  const token = await tokenFor(server.url)
  const { body } = await ask(server.url, 'POST', 'blueprints/search', { token, body: { limit: 1 } })
  blueprint = body[0]._meta.guid
})
afterEach(() => Promise.all(open.splice(0).map((close) => close())))

/** One window on the blueprint, with everything between the canvas and the cluster. */
async function openEditor(username: string) {
  const { hub, cluster, hearDrafts } = await server.connect(username)
  const notices: string[] = []
  const blocks = createBlocks()
  const { state, isReadOnly } = createState(false)
  const ground = {
    blocks,
    cluster,
    hub,
    state,
    isReadOnly,
    panels: [],
    username: () => username,
    userId: () => username,
    canEdit: () => true,
    canSave: () => true,
    mayEdit: () => true,
    notify: ({ text }: Notice) => notices.push(text!),
    types: {
      types: {},
      getAllTypeValues: () => new Map(),
      loadTypesFromCache: async () => {},
      getType: async () => null,
      onChange: () => () => {},
    },
    components: { rebuilt: (block: ActionRecord) => block, selectComponent: async (settings: object) => settings },
    shapes: { refresh() {}, drawnSize: () => ({}) },
    people: createPeople(),
  } as unknown as Foundation
  const journal = createJournal()
  const drafts = createDrafts({ ...ground, journal })
  const history = createHistory({ ...ground, journal, drafts })

  await hearDrafts(blueprint, drafts)

  const rows = await cluster.request<unknown[]>('POST', 'blueprintactions/search', {
    body: { term: { blueprint_guid: blueprint }, limit: 5000 },
  })
  state.blueprint = { _meta: { guid: blueprint }, tags: [] }
  state.isLoading = false
  blocks.put(rows.flatMap((row) => readBlock(row) ?? []))

  function leave(): void {
    history.dispose()
    drafts.dispose()
  }
  const close = () => (leave(), cluster.closeConnection())
  // A write that is still on its way would reach the next test's cluster.
  open.push(async () => {
    await drafts.drain()
    close()
  })
  const block = (guid: string) => blocks.records.get(guid)!
  return {
    journal,
    drafts,
    history,
    hub,
    notices,
    block,
    leave,
    close,
    guids: [...blocks.records.keys()],
    edit: (guid: string, fields: Partial<ActionRecord>) =>
      drafts.updateActionWithData({ ...block(guid), ...fields } as ActionRecord),
    own: () => [...history.selfChangedActions],
  }
}

/** On a busy machine what one window does takes a while to reach the cluster and the others. */
const soon = (look: () => unknown) => vi.waitFor(look, 10_000)

const stored = async (guid: string) =>
  (await ask(server.url, 'GET', `blueprintactions/${guid}`, { token: await tokenFor(server.url) })).body

const calls = async () => (await ask(server.url, 'GET', '/dev/calls')).body.calls
const saves = async (): Promise<number> =>
  (await calls()).filter(({ path }: { path: string }) => path.startsWith('blueprintactions/unsaved/')).length

test('a save takes what was changed here until then, and nothing of a colleague', async () => {
  const [mine, theirs] = [await openEditor('demo'), await openEditor('tomas')]
  const [a, b] = mine.guids as [string, string]
  theirs.edit(b, { label: 'by tomas' })
  await soon(() => expect(mine.block(b).label).toBe('by tomas'))
  mine.edit(a, { label: 'by demo' })
  expect([mine.own(), [...mine.history.changedActions]]).toEqual([[a], [b, a]])

  await mine.history.save()
  expect(mine.notices.at(-1)).toBe('Successfully saved')
  expect([mine.own(), theirs.own()]).toEqual([[], [b]])
  expect(await stored(a)).toMatchObject({ label: 'by demo' })
  expect(await stored(b)).toMatchObject({ unsaved: { label: 'by tomas', modified_user: 'tomas' } })
  await soon(() => expect(theirs.block(a)).toMatchObject({ label: 'by demo' }))
})

test('two who edit one block and save at the same moment have both edits saved, and hear so', async () => {
  const editors = [await openEditor('demo'), await openEditor('tomas')] as const
  const guid = editors[0].guids[0]!
  editors[0].edit(guid, { label: 'by demo' })
  editors[1].edit(guid, { value: 'by tomas' })
  await Promise.all(editors.map(({ history }) => history.save()))
  await soon(async () => {
    const { label, value, unsaved } = await stored(guid)
    expect({ label, value, unsaved }).toEqual({ label: 'by demo', value: 'by tomas', unsaved: undefined })
  })
  const saved = expect.arrayContaining([expect.stringMatching(/^Successfully saved/)])
  for (const { notices } of editors) expect(notices).toEqual(saved)
  expect(editors.flatMap(({ notices }) => notices).filter((text) => text.startsWith('Saved'))).toEqual([])
})

test('undo leaves what a colleague has changed since, and takes back the rest', async () => {
  const [mine, theirs] = [await openEditor('demo'), await openEditor('tomas')]
  const guid = mine.guids[0]!
  const { label: before, position } = mine.block(guid)
  mine.edit(guid, { label: 'mine', position: [0, 0] })
  await soon(() => expect(theirs.block(guid).label).toBe('mine'))
  theirs.edit(guid, { label: 'theirs' })
  await soon(() => expect(mine.block(guid).label).toBe('theirs'))

  mine.history.undoRecent()
  expect(mine.block(guid)).toMatchObject({ label: 'theirs', position })
  expect(mine.notices.at(-1)).toContain('changed since')
  await mine.drafts.drain()
  expect(await stored(guid)).toMatchObject({ unsaved: { label: 'theirs', position } })
  expect(before).not.toBe('theirs')
})

test('undo leaves the draft to a colleague who has replaced the text, though its field has not changed its size', async () => {
  const [mine, theirs] = [await openEditor('demo'), await openEditor('tomas')]
  const guid = mine.guids[0]!
  mine.edit(guid, { value: 'mine', width: 320, height: 81 })
  await soon(() => expect(theirs.block(guid).value).toBe('mine'))
  theirs.edit(guid, { value: 'theirs' })
  await soon(() => expect(mine.block(guid).value).toBe('theirs'))

  mine.history.undoRecent()
  expect(mine.notices.at(-1)).toContain('changed since')
  expect([mine.block(guid), mine.own()]).toMatchObject([{ width: 320, modified_user: 'tomas' }, []])
})

test('a block stands for both who have removed it in the same moment once one of them takes that back', async () => {
  const [mine, theirs] = [await openEditor('demo'), await openEditor('tomas')]
  const guid = mine.guids.find((one) => mine.block(one).out_pins.length)!
  const look = ({ block }: typeof mine) => [block(guid).is_removed, block(guid).out_pins]
  const before = look(mine)
  for (const { edit } of [mine, theirs]) edit(guid, { is_removed: true, in_pins: [], out_pins: [] })
  await mine.drafts.drain()
  theirs.history.undoRecent()
  await theirs.drafts.drain()
  await soon(() => expect([look(mine), look(theirs)]).toEqual([before, before]))
})

test('an edit made while a save is on its way stays unsaved, also where the save had to be sent twice', async () => {
  const mine = await openEditor('demo')
  // One that nobody else has worked on.
  const guid = mine.guids.at(-1)!
  await play(server.url, 'fail', { method: 'POST', path: 'blueprintactions/unsaved', delay: 60_000, times: 1 })
  mine.edit(guid, { label: 'saved' })
  const before = await saves()
  const saving = mine.history.save()
  await soon(async () => expect(await saves()).toBe(before + 1))
  mine.edit(guid, { label: 'newer' })
  await play(server.url, 'drop')
  await play(server.url, 'release')
  await saving
  expect([mine.notices, await saves()]).toEqual([['Successfully saved'], before + 2])

  // Either edit may have been saved. In both cases the newest one is on the canvas, and another save stores it.
  await mine.history.save()
  expect(await stored(guid)).toMatchObject({ label: 'newer' })
  expect((await stored(guid)).unsaved).toBeUndefined()
  expect([mine.own(), mine.block(guid).label]).toEqual([[], 'newer'])
})

test('reset puts the saved blocks back in every window, and undo has nothing left', async () => {
  const [mine, theirs] = [await openEditor('demo'), await openEditor('tomas')]
  const [a, b] = mine.guids as [string, string]
  const { label } = mine.block(a)
  theirs.edit(b, { label: 'by tomas' })
  mine.edit(a, { label: 'by demo' })
  await soon(() => expect([theirs.block(a).label, mine.block(b).label]).toEqual(['by demo', 'by tomas']))
  await mine.history.reset()
  expect([mine.own(), mine.block(a).label, mine.block(b).label]).toEqual([[], label, 'by tomas'])
  expect(mine.journal.revisionState.canUndo).toBe(false)
  await soon(() => expect(theirs.block(a).label).toBe(label))
})

test('reset ends what the cluster refused, and changes nothing while the last edits could not be sent', async () => {
  const mine = await openEditor('demo')
  const guid = mine.guids[0]!
  const { label } = mine.block(guid)
  const write = { method: 'PUT', path: 'blueprintactions/bulkunsaved', times: 1 }
  mine.edit(guid, { label: 'accepted' })
  await mine.drafts.drain()
  const items = [{ index: 0, errors: [{ code: 'invalid_pin' }] }]
  await play(server.url, 'fail', { ...write, code: 'VALIDATION_FAILED', fields: { items } })
  mine.edit(guid, { label: 'refused' })
  await mine.drafts.drain()
  expect(mine.drafts.validation.held.size).toBe(1)
  await mine.history.reset()
  expect([mine.drafts.validation.held.size, mine.block(guid).label, mine.own()]).toEqual([0, label, []])

  mine.edit(guid, { label: 'on its way' })
  await play(server.url, 'fail', { ...write, delay: 60_000 })
  // What is being thrown away isn't saved by a key that was pressed meanwhile.
  const resetting = Promise.all([mine.history.reset(), mine.history.save()])
  await soon(async () => expect((await calls()).at(-1)).toMatchObject({ body: [{ label: 'on its way' }] }))
  await play(server.url, 'drop')
  await resetting
  expect([mine.notices.at(-1), mine.own()]).toEqual([expect.stringContaining('did not answer'), [guid]])
  await play(server.url, 'release')
  await soon(async () => expect(await stored(guid)).toMatchObject({ unsaved: { label: 'on its way' } }))
})

test.each([
  ['while a reset is on its way', false],
  ['after a reset that got no answer, and comes late,', true],
])('what is typed %s stays', { timeout: 20_000 }, async (_, isCut) => {
  const mine = await openEditor('demo')
  const [a, b] = mine.guids as [string, string]
  mine.edit(a, { label: 'thrown away' })
  mine.edit(b, { label: 'thrown away' })
  await mine.drafts.drain()
  await play(server.url, 'fail', { method: 'DELETE', path: 'blueprintactions/unsaved', delay: 60_000, times: 1 })
  const before = await saves()
  const resetting = mine.history.reset()
  await soon(async () => expect(await saves()).toBe(before + 1))
  if (isCut) {
    await play(server.url, 'drop')
    await resetting
    expect(mine.notices.at(-1)).toContain('did not answer')
  }
  mine.edit(a, { label: 'typed since' })
  if (isCut) await soon(async () => expect(await stored(a)).toMatchObject({ unsaved: { label: 'typed since' } }))
  await play(server.url, 'release')
  // The reset was carried out.
  await soon(async () => expect((await stored(b)).unsaved).toBeUndefined())
  await soon(async () => expect(await stored(a)).toMatchObject({ unsaved: { label: 'typed since' } }))
  await resetting
  expect(mine.block(a).label).toBe('typed since')
})

test('steps outlive the page, and undo works on the blocks as they come back', async () => {
  const first = await openEditor('demo')
  const guid = first.guids[0]!
  const { label } = first.block(guid)
  first.edit(guid, { label: 'before the reload' })
  await first.drafts.drain()
  first.close()

  const second = await openEditor('demo')
  await soon(() => expect(second.journal.revisionState.canUndo).toBe(true))
  second.history.undoRecent()
  expect(second.block(guid).label).toBe(label)
  await second.drafts.drain()
  await second.history.save()
  expect((await stored(guid)).label).toBe(label)
})

test('a block that was made and taken back is no change, comes back by redo, and goes with the next save', async () => {
  const first = await openEditor('demo')
  const wanted = [{ type: 'value_default', position: [0, 0] as const }]
  const [made] = await first.drafts.storeActions(wanted, { description: 'Added a block' })
  const { guid } = made!._meta
  first.history.undoRecent()
  expect(first.own()).toEqual([])
  await first.drafts.drain()
  first.close()

  const second = await openEditor('demo')
  await soon(() => expect(second.journal.revisionState.canRedo).toBe(true))
  expect([second.own(), second.block(guid).is_removed]).toEqual([[], true])
  second.history.redoRecent()
  expect([second.own(), second.block(guid).is_removed]).toEqual([[guid], undefined])
  second.history.undoRecent()
  const other = second.guids[0]!
  second.edit(other, { label: 'changed' })
  expect(second.own()).toEqual([other])
  await second.history.save()
  expect(await stored(guid)).not.toHaveProperty('unsaved')
  expect(second.block(guid)).toBeUndefined()
})

test('a new block that is undone while its save is on its way is gone with the next one', async () => {
  const mine = await openEditor('demo')
  const [made] = await mine.drafts.storeActions([{ type: 'value_default', position: [0, 0] }], { description: 'Added' })
  const { guid } = made!._meta
  await play(server.url, 'fail', { method: 'POST', path: 'blueprintactions/unsaved', delay: 60_000, times: 1 })
  const before = await saves()
  const saving = mine.history.save()
  await soon(async () => expect(await saves()).toBe(before + 1))
  mine.history.undoRecent()
  await play(server.url, 'release')
  await saving
  await mine.history.save()
  expect(await stored(guid)).not.toHaveProperty('type')
})

test('a paste that ends after the page was left can be undone at the next visit', async () => {
  const first = await openEditor('demo')
  await play(server.url, 'fail', { method: 'POST', path: 'blueprintactions', delay: 300, times: 2 })
  const wanted = [1, 2].map((left) => ({ type: 'value_default', position: [0, left] as const }))
  const pasting = first.drafts.storeActions(wanted, { description: 'Pasted 2 actions' })
  first.leave()
  const [made] = await pasting

  const second = await openEditor('demo')
  await soon(() => expect(second.journal.revisionState.undoDescription).toBe('Pasted 2 actions'))
  second.history.undoRecent()
  expect(second.block(made!._meta.guid).is_removed).toBe(true)
})

/** The reason that the page gives for staying. */
function reason(): string {
  const event = Object.defineProperty(new Event('beforeunload'), 'returnValue', { value: '', writable: true })
  window.dispatchEvent(event)
  return String(event.returnValue)
}

test('closing the window asks while a reset waits for an earlier edit, until it is done', async () => {
  const { edit, guids, history, own } = await openEditor('demo')
  edit(guids[0]!, { label: 'slow' })
  await play(server.url, 'fail', { method: 'PUT', path: 'blueprintactions/bulkunsaved', delay: 60_000, times: 1 })
  const resetting = history.reset()
  expect(reason()).toBe('resetting')
  await play(server.url, 'release')
  await resetting
  expect([reason(), own()]).toEqual(['', []])
})

test('closing the window asks while a save waits for the connection, until it is done', async () => {
  const { drafts, edit, guids, history, hub } = await openEditor('demo')
  edit(guids[0]!, { label: 'waits' })
  await drafts.drain()
  hub.emit('connection:state', 'closed')
  expect(reason()).toBe('')
  const refused = history.save()
  expect(reason()).toBe('saving')
  await play(server.url, 'fail', { method: 'POST', path: 'blueprintactions/unsaved', code: 'INTERNAL_ERROR', times: 1 })
  hub.emit('connection:state', 'open')
  expect(reason()).toBe('saving')
  await refused
  expect(reason()).toBe('unsaved')
  await history.save()
  expect(reason()).toBe('')
})
