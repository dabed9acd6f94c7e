// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDrafts } from '../../edits/drafts/drafts'
import { createJournal } from '../../edits/journal/journal'
import type { ActionRecord } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { describeSave, readSaves } from './saves'
import { createTimeline } from './timeline'

const change = (actionGuid: string, key: string, previousValue?: unknown) => ({
  actionGuid,
  changes: [{ key, previousValue }],
})
const save = (created: number, operations: object[], counts = {}) => ({
  _meta: { guid: `save ${created}`, created },
  created_by: { user: { firstname: 'Ines', lastname: 'Duarte' } },
  revisions: [{ timestamp: created * 1000, operations: JSON.stringify(operations), ...counts }],
})

/** The saves, newest first, as the cluster sends them. */
const SAVES = [
  save(30, [change('a', 'value', 'two'), change('a', 'value', 'two and a half'), change('gone', 'value', 1)]),
  save(20, [change('a', 'value', 'one'), change('b', 'label')]),
  { _meta: { guid: 'deploy', created: 15 }, revisions: [] },
  save(10, [change('b', 'value', 'never shown')]),
]

let dispose: () => void
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  dispose()
  vi.useRealTimers()
})

function setUp(records: unknown = SAVES) {
  const hub = createEventhub()
  const heard: [path: string, body: unknown][] = []
  const refused = new Set<string>()
  async function request(_method: string, path: string, { body }: { body?: unknown } = {}) {
    heard.push([path, body])
    if (path === 'blueprintchanges/search') return records
    const items = (body as ActionRecord[]).flatMap(({ _meta }, index) =>
      refused.has(_meta.guid) ? { guid: _meta.guid, index, errors: [{ path: 'value', code: 'required' }] } : [],
    )
    if (items.length) throw Object.assign(new Error('VALIDATION_FAILED'), { error: 'VALIDATION_FAILED', items })
    return { updated: 1 }
  }
  const ground = testGround({ cluster: { request }, hub, coreVersion: 200100 })
  const { blocks, state } = ground
  const journal = createJournal()
  blocks.onChange(journal.savePoint.follow)
  const drafts = createDrafts({ ...ground, journal })
  const refresh = vi.fn(async () => {})
  const timeline = createTimeline({ ...ground, drafts, journal, layout: { closeLayoutBar() {} }, loading: { refresh } })
  dispose = () => (timeline.dispose(), drafts.dispose())
  state.blueprint = { _meta: { guid: 'bp' }, tags: [] }
  blocks.put([block('a', { value: 'three' }), block('b', { value: 0, label: 'B' })])

  const edit = (guid: string, value: unknown) => drafts.updateActionWithData({ ...blocks.records.get(guid)!, value })
  const textOf = ({ value, label, is_removed }: ActionRecord) => (is_removed ? [] : [value, label].join(''))
  const shown = () => [...blocks.records.values()].flatMap(textOf).join(' ')
  /** A colleague, or the cluster, changes a block. */
  const hear = (data: object, websocket_id = 'ines', method = 'updated') =>
    drafts.broadcastUnsaved({ websocket_id, message: { method, data: { blueprint_guid: 'bp', ...data } } })
  const notices: string[] = []
  hub.on('notifications:open', ({ body }) => notices.push(String(body)))
  return { ...ground, ...timeline, drafts, edit, hear, heard, journal, notices, refresh, refused, shown }
}

test('takes back save after save, and returns to the canvas of today', async () => {
  const { blocks, hear, shown, journal, heard, refresh, state, ...timeline } = setUp()
  const { timelineRevisions, timelineCurrentIndex } = timeline
  await timeline.openTimeline()
  expect(heard[0]![1]).toMatchObject({ limit: 500, sort: { '_meta.created': 'desc' } })
  expect([timelineRevisions.value.length, timelineCurrentIndex.value, shown()]).toEqual([3, 2, 'three 0B'])

  const steps = [1, 0, 2, 0].map((index) => (timeline.timelineSeek(index), shown()))
  expect(steps).toEqual(['two 0B', 'one 0B', 'three 0B', 'one 0B'])
  timeline.timelinePrevious()
  expect(timelineCurrentIndex.value).toBe(0)

  // A colleague edits blocks while the past is shown.
  await hear(block('b', { value: 5, label: 'B', modified_user: 'ines' }))
  await hear(block('c', { value: 'new', modified_user: 'ines' }), 'ines', 'created')
  timeline.timelineNext()
  expect(shown()).toBe('two 0B')
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  await vi.advanceTimersByTimeAsync(0)
  expect([shown(), state.timelineMode, refresh.mock.calls.length]).toEqual(['three 5B new', false, 1])
  expect(heard.map(([path]) => path)).not.toContain('blueprintactions/bulkunsaved')
  // The saved state remains that of today, not of the past that is shown.
  expect(journal.isAsSaved(blocks.records.get('a')!)).toBe(true)
  expect(journal.isAsSaved(block('a', { value: 'one' }))).toBe(false)
})

test('a block that was removed and has come back stands in all saves before', async () => {
  const removal = [save(30, [change('a', 'is_removed', true)]), save(20, [change('a', 'is_removed')])]
  const { blocks, openTimeline, timelineSeek } = setUp([...removal, save(10, [change('b', 'value', 1)])])
  await openTimeline()
  const isRemoved = [0, 1, 2].map((index) => (timelineSeek(index), Boolean(blocks.records.get('a')!.is_removed)))
  expect(isRemoved).toEqual([false, true, false])
})

test('first sends what was changed, and comes back with what the cluster refused', async () => {
  const { drafts, edit, heard, refused, shown, openTimeline, timelineSeek, closeTimeline } = setUp()
  refused.add('b')
  edit('a', 'mine')
  edit('b', 'refused')
  await openTimeline()
  expect(heard.at(-1)).toEqual(['blueprintactions/bulkunsaved', [expect.objectContaining({ value: 'mine' })]])
  expect([drafts.hasUnsent(), drafts.isPending('b')]).toEqual([false, true])

  const { length } = heard
  timelineSeek(0)
  expect(edit('a', 'too late')).toBe(false)
  await vi.advanceTimersByTimeAsync(5000)
  expect([shown(), heard.length]).toEqual(['one 0B', length])
  await closeTimeline()
  expect([shown(), drafts.isPending('b')]).toEqual(['mine refusedB', true])
})

test('no past save has what was never saved, and today has all of it again', async () => {
  const { blocks, drafts, edit, hear, journal, refused, shown, openTimeline, timelineSeek, closeTimeline } = setUp()
  const { savedCopy } = journal.savePoint
  const theirs = { modified_user: 'ines' }
  blocks.put([block('c', { value: 'gone' }), block('d', { value: 'saved' })])
  blocks.put([block('c', { value: 'gone', is_removed: true, ...theirs }), block('d', { value: 'draft', ...theirs })])
  blocks.put([block('e', { value: 'new', is_created: true, ...theirs })])
  refused.add('b')
  edit('b', 'refused')
  await openTimeline()
  expect(shown()).toBe('three refusedB draft new')
  const steps = [1, 0, 2].map((index) => (timelineSeek(index), shown()))
  expect(steps).toEqual(['two 0B gone saved', 'one 0B gone saved', 'three refusedB draft new'])

  // Colleagues go on while the past is shown, also on the block whose edit was refused.
  timelineSeek(0)
  await hear(block('a', { value: 'three', label: '!', ...theirs }))
  await hear(block('b', { value: 0, label: 'C', ...theirs }))
  await hear(block('d', { value: 'newer', ...theirs }))
  expect(shown()).toBe('one 0B gone saved')
  expect(['a', 'b', 'd', 'e'].map((guid) => savedCopy(guid)?.value)).toEqual(['three', 0, 'saved', undefined])
  await closeTimeline()
  expect([shown(), drafts.isPending('b')]).toEqual(['three! refusedC newer new', true])
})

test('tells what colleagues did to own work while the past was shown', async () => {
  const { blocks, drafts, edit, hear, notices, refused, openTimeline, timelineSeek, closeTimeline } = setUp()
  blocks.put([block('c', { value: 0 })])
  refused.add('b')
  for (const guid of ['a', 'b', 'c']) edit(guid, 'mine')
  await openTimeline()
  timelineSeek(0)
  const theirs = { modified_user: 'ines' }
  await hear(block('a', { value: 'mine', ...theirs, is_removed: true }))
  await hear(block('b', { value: 0, ...theirs, is_removed: true }))
  for (const guid of ['a', 'b']) await hear({ _meta: { guid } }, 'system', 'removed')
  // She removes this one, too, and takes that back.
  await hear(block('c', { value: 'mine', ...theirs, is_removed: true }))
  await hear(block('c', { value: 'mine', ...theirs }))
  expect(notices).toEqual([])
  await closeTimeline()
  expect(notices).toEqual([
    'ines removed “value_default”, which you had worked on.',
    'Somebody removed “value_default”, which you had worked on.',
  ])
  expect([blocks.records.size, drafts.validation.held.size]).toEqual([1, 0])
})

test('a text of mine that a colleague has replaced and given back while the past was shown is no loss', async () => {
  const { blocks, drafts, edit, notices, openTimeline, closeTimeline } = setUp()
  blocks.put([block('c', { value: 0 })])
  for (const guid of ['b', 'c']) edit(guid, 'mine')
  await openTimeline()
  const replaced = ['b', 'c'].map((guid) => ({ guid, was: guid === 'b' ? 'mine' : 'older' }))
  drafts.broadcastReplaced({ message: { to: 'me', username: 'ines', kind: 'overridden', blocks: replaced } })
  await closeTimeline()
  const notice = 'ines replaced what you had changed in “value_default” meanwhile. It was: “older”'
  expect([notices.at(-1), drafts.validation.dropped]).toMatchObject([notice, [{ guid: 'c', was: 'older' }]])
})

test('tells of a block that a colleague has removed with a wire of mine', async () => {
  const { blocks, drafts, hear, notices, openTimeline, closeTimeline } = setUp()
  drafts.updateActions([block('a', { value: 'three', out_pins: [wire('b', 'o', 'i')] })])
  await openTimeline()
  await hear(block('a', { value: 'three', modified_user: 'ines', is_removed: true }))
  await hear({ _meta: { guid: 'a' } }, 'system', 'removed')
  await closeTimeline()
  expect([blocks.records.has('a'), notices]).toEqual([false, [expect.stringMatching(/^ines removed .* worked on\.$/)]])
})

test('stays closed while somebody types in a block: the text would be lost', async () => {
  const { notices, openTimeline, state } = setUp()
  document.body.innerHTML = '<div bp-action-guid="a"><input /></div>'
  const field = document.querySelector('input')!
  field.focus()
  const opening = openTimeline()
  field.dispatchEvent(new Event('input', { bubbles: true }))
  await opening
  expect([state.timelineMode, notices]).toEqual([false, [expect.stringContaining('Leave the text')]])
  document.body.innerHTML = ''
})

test('stays closed after Escape, also when the saves come', async () => {
  const { openTimeline, state } = setUp()
  const opening = openTimeline()
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  await opening
  expect(state.timelineMode).toBe(false)
  await openTimeline()
  expect(state.timelineMode).toBe(true)
})

test('plays one save a second and stops at the last', async () => {
  const { openTimeline, timelineSeek, timelineTogglePlay, timelineCurrentIndex, timelineIsPlaying } = setUp()
  await openTimeline()
  timelineSeek(0)
  timelineTogglePlay()
  await vi.advanceTimersByTimeAsync(2000)
  expect([timelineCurrentIndex.value, timelineIsPlaying.value]).toEqual([2, true])
  await vi.advanceTimersByTimeAsync(1000)
  expect([timelineCurrentIndex.value, timelineIsPlaying.value]).toEqual([2, false])
})

test.each([
  [[], 'No revision history found for this blueprint'],
  [[{ revisions: [] }], 'No revision data found in history'],
])('leaves the canvas alone when there is nothing to show: %j', async (records, notice) => {
  const { notices, openTimeline, state } = setUp(records)
  await openTimeline()
  expect([notices, state.timelineMode]).toEqual([[notice], false])
})

test('describes a save by what it did, or by how often', () => {
  const revision = { operations: 'no JSON', actions_created: 2, actions_deleted: 1 }
  const saves = [[revision], [{}], [{}, {}, {}]].flatMap((revisions) => readSaves([{ revisions }], () => {}))
  const texts = saves.map(describeSave)
  expect(texts).toEqual(['2 created, 1 deleted', '1 change', '3 changes'])
})
