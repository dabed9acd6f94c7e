/*
 * Tests the conversation records against a disk made of a map, so that a second `open()` acts as
 * the next run of the studio and knows only what was saved. The tests cover who sees a
 * conversation, how damaged files are passed over, which conversations and details give way when a
 * limit is reached, and what a recap contains. Each test makes its own disk, and nothing is shared
 * between them.
 */
import type { NewEvent } from '#libs/assistant/events'
import { expect, test } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createRecords } from './records'

/**
 * Eight digits, as in `conv-00000001`. Stored files whose names aren't valid conversation ids are
 * passed over on reading.
 */
const id = (number: number): string => `conv-${String(number).padStart(8, '0')}`
/**
 * `more` comes last, so it can replace the id and the queued flag.
 */
const said = (text: string, more = {}): NewEvent => ({ type: 'user-message', id: null, text, queued: false, ...more })
const answered = (text: string): NewEvent => ({ type: 'text', text })

/** Records on a disk that outlives them; `open` is the next run of the studio. */
function disk() {
  const stored = new Map<string, string>()
  const dropped: string[] = []
  const log = recordingLog()
  const who = { user: 'ann', username: '' }
  let time = 0
  const open = () =>
    createRecords({
      files: {
        mkdir() {},
        writeFile: (path, text) => void stored.set(path, text),
        readFile: (path) => stored.get(path)!,
        // It cuts the folder's length off every stored path without comparing folders, so a test
        // has to keep to one cluster.
        readdir: (folder) => [...stored.keys()].map((path) => path.slice(folder.length + 1)),
        remove: (path) => void stored.delete(path),
      },
      dirFor: (cluster) => `/${cluster}`,
      namesOf: () => [who.user, who.username].filter(Boolean),
      onDrop: (_, gone) => void dropped.push(gone),
      // Each call is one later than the last, also across runs, so no two conversations tie when
      // they are sorted by time.
      now: () => ++time,
      log,
    })
  return { open, stored, dropped, log, who }
}

test('a conversation is there in the next run, ended, and for its own user alone', () => {
  const { open, who, stored, log } = disk()
  const first = open()
  first.create('a', id(1))
  first.append('a', id(1), said('Find \n the orders'), true)
  // Text that follows text is joined to it, so the two parts make one event.
  for (const part of ['Hel', 'lo']) first.append('a', id(1), answered(part))
  expect(first.events('a', id(1)).map(({ type }) => type)).toEqual(['user-message', 'text'])
  first.append('a', id(1), { type: 'turn-done', ok: true, stopped: false }, true)

  // Three files that are no conversation: one that can't be parsed, a write that was cut off, and
  // one whose content names another id. Only the first is logged; the second is passed over by its
  // name and the third is refused quietly.
  stored.set(`/a/${id(2)}.json`, '{')
  stored.set(`/a/${id(5)}.json.tmp`, '{')
  stored.set(`/a/${id(3)}.json`, JSON.stringify({ id: id(4), events: [] }))
  const next = open()
  expect(next.list('a')).toMatchObject([{ id: id(1), title: 'Find the orders' }])
  // Reading a file adds this event, since no engine of an earlier run is still there.
  expect(next.events('a', id(1)).at(-1)).toEqual({ type: 'conversation-ended' })
  expect(log.lines).toHaveLength(1)
  who.user = 'bob'
  expect(next.list('a')).toEqual([])
  next.forgetCluster('a')
  // Bob's sign-out clears away the three broken files, but Ann's can be read and therefore stays.
  expect([...stored.keys()]).toEqual([`/a/${id(1)}.json`])
  who.user = 'ann'
  expect(next.has('a', id(1))).toBe(true)
  // A session that tells the user's guid, after one that only had their name.
  Object.assign(who, { user: 'u1', username: 'ann' })
  // The first name has changed, so the store is read anew; the record's `ann` still matches the
  // second name.
  expect(next.has('a', id(1))).toBe(true)
})

test('the conversation in which something was said last comes first, whichever engine has ended since', () => {
  const { open } = disk()
  const records = open()
  for (const number of [1, 2]) {
    records.create('a', id(number))
    records.append('a', id(number), said('Find the orders'), true)
  }
  const before = records.list('a')
  expect(before.map((one) => one.id)).toEqual([id(2), id(1)])
  // An engine's end is saved but doesn't move the time, so the order holds both in memory and
  // after reading.
  records.append('a', id(1), { type: 'conversation-ended' }, true)
  expect([records.list('a'), open().list('a')]).toEqual([before, before])
})

test('a conversation with damaged and endless events goes on with the newest', () => {
  const { open, stored } = disk()
  // Reading keeps the newest 1500 and adds an end event, which makes 1501. The `queue-cleared`
  // event lacks its ids and none has a number, yet the recap still works.
  const events = [...Array.from({ length: 200_000 }, () => answered('a')), { type: 'queue-cleared' }, said('Go on')]
  stored.set(`/a/${id(1)}.json`, JSON.stringify({ id: id(1), user: 'ann', events }))
  const records = open()
  expect(records.recap('a', id(1))).toMatch(/Operator: Go on$/)
  expect(records.events('a', id(1)).length).toBeLessThan(2000)
})

test('the thirty-first conversation takes the oldest one’s place, with its helpers', () => {
  const { open, dropped } = disk()
  const records = open()
  for (let number = 1; number <= 30; number++) records.create('a', id(number))
  records.create('a', id(90), { lead: id(1), title: 'Job' })
  // A lane that names itself as lead must not send the removal round in a circle.
  records.create('a', id(91), { lead: id(91), title: 'Its own' })
  // This makes the second conversation newer than the first, which is left as the oldest.
  records.append('a', id(2), said('x'))
  expect(dropped).toEqual([])
  records.create('a', id(31))
  // Helpers with a lead in the store don't count towards the thirty. The first conversation goes
  // as the thirty-first arrives, and its helper is dropped before it.
  expect(dropped).toEqual([id(90), id(1)])
  expect(records.remove('a', id(91))).toBe(true)
})

test('long conversations keep their steps and let the oldest detail go', () => {
  const records = disk().open()
  records.create('a', id(1))
  const step = (size: number): NewEvent => ({
    type: 'tool-finished',
    id: '1',
    tool: 'x',
    ok: true,
    output: 'x'.repeat(size),
  })
  for (let count = 0; count < 3; count++) records.append('a', id(1), step(700_000))
  // Three times 700,000 characters are 2,100,000, over the budget of 1,500,000. Letting the oldest
  // output go leaves 1,400,000, so the other two stay whole.
  expect(records.events('a', id(1)).map((event) => 'trimmed' in event)).toEqual([true, false, false])
  // An empty output has no detail to count, so here only the limit on events applies: of 1503, the
  // oldest three go.
  for (let count = 0; count < 1500; count++) records.append('a', id(1), step(0))
  expect(records.events('a', id(1))).toHaveLength(1500)
})

test('a lane is kept only as a whole', () => {
  const records = disk().open()
  const guid = `${'a'.repeat(64)}a00`
  records.create('a', id(2), { lead: id(1), title: ' Mail\n job ', badge: 'two', index: 2.5, share: [guid, guid] })
  expect(records.lane('a', id(2))).toMatchObject({ title: 'Mail job', badge: '', index: 0, share: [guid], state: null })
  // A draft that is no valid guid refuses the whole patch, and the lane stays as it was. An
  // unknown state, below, only falls back to null while the drafts are taken.
  expect(records.setLane('a', id(2), { drafts: ['x'] })).toBe(false)
  expect(records.setLane('a', id(2), { state: 'running' as never, drafts: [guid] })).toBe(true)
  expect(records.lane('a', id(2))).toMatchObject({ drafts: [guid], state: null })
})

test('a recap says what was said, and nothing that never reached the assistant', () => {
  const records = disk().open()
  records.create('a', id(1))
  // The name serves as both text and id, so a later event can refer to the message by it.
  const waiting = (name: string) => said(name, { id: name, queued: true })
  const events: NewEvent[] = [
    said('A'),
    answered('B'),
    waiting('C'),
    waiting('D'),
    waiting('E'),
    { type: 'message-started', id: 'C' },
    { type: 'queue-cleared', ids: ['D'] },
    { type: 'chart', form: 'bars', title: 'Orders' },
    { type: 'conversation-ended' },
    { type: 'message-started', id: 'E' },
  ]
  for (const event of events) records.append('a', id(1), event)
  // D and E leave no line: D was cleared while it waited, and E's start comes after the
  // conversation has ended.
  expect(records.recap('a', id(1))).toBe(
    'Operator: A\nAssistant: B\nOperator: C\nAssistant showed a chart: "Orders" (bars).',
  )
  // Each text is shortened to at most about 600 characters and the newest 14 lines are kept, which
  // is still over 6000 together, so the last cut sets the exact length.
  for (let count = 0; count < 20; count++) records.append('a', id(1), said('x'.repeat(700)))
  expect(records.recap('a', id(1))).toHaveLength(6000)
})
