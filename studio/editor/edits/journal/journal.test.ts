import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import type { ActionRecord, PinEntry } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { changeList } from './change-list'
import { createJournal, type EditKind } from './journal'
import { reversed, takeBack } from './take-back'

function setUp() {
  const journal = createJournal()
  const edit = (before: ActionRecord, after: ActionRecord, kind: EditKind = 'update') =>
    journal.record({ kind, changes: [{ before, after }] })
  return { journal, edit, state: journal.revisionState }
}

test('a hundred steps are kept, and a new one ends what could be done again', () => {
  const { journal, edit, state } = setUp()
  for (let value = 0; value <= 100; value++) edit(block('a', { value }), block('a', { value: value + 1 }))
  expect(journal.content()).toMatchObject({ currentIndex: 99, transactions: { length: 100 } })
  journal.move('undo')
  journal.move('undo')
  expect(state.canRedo).toBe(true)
  edit(block('a'), block('a', { label: 'new' }))
  expect([state.canRedo, journal.content().transactions.length]).toEqual([false, 99])
})

test.each<[string, EditKind, Partial<ActionRecord>, string | null]>([
  ['one field', 'update', { value: 1 }, 'Changed value (0123abcd)'],
  ['several fields', 'update', { value: 1, label: 'x' }, 'Updated 2 fields (0123abcd)'],
  ['a place', 'move', { position: [1, 1] }, 'Moved action (0123abcd)'],
  ['what drawing measures', 'update', { min_width: 300, placeholder_width: 300, modified_user: 'me' }, null],
])('an edit of %s is called by it', (_name, kind, fields, description) => {
  const { edit, state } = setUp()
  const before = block('0123abcd-ef')
  edit(before, { ...before, ...fields }, kind)
  expect(state.undoDescription).toBe(description)
})

/** Wires a to b and b to c, lets somebody else change blocks, then undoes the wires. */
function undoWires(...since: ActionRecord[]) {
  const joined = [
    block('a', { out_pins: [wire('b', 'o', 'i')] }),
    block('b', { in_pins: [wire('a', 'o', 'i')], out_pins: [wire('c', 'o', 'i')], label: 'mine' }),
    block('c', { in_pins: [wire('b', 'o', 'i')] }),
  ]
  const { journal } = setUp()
  journal.record({ kind: 'connect', changes: joined.map((after) => ({ before: block(after._meta.guid), after })) })
  const records = new Map([...joined, ...since].map((record) => [record._meta.guid, record]))
  const { operations } = journal.next('undo')!
  const { blocks, stale } = takeBack(operations, records)
  for (const changed of blocks) records.set(changed._meta.guid, changed)
  const wires = [...records.values()].flatMap(({ _meta, in_pins, out_pins }) => [
    ...in_pins.filter(({ action_guid }) => action_guid).map(({ action_guid }) => `${action_guid}>${_meta.guid}`),
    ...out_pins.map(({ action_guid }) => `${_meta.guid}>${action_guid}`),
  ])
  return { operations, records, wires: wires.sort(), stale: [...stale] }
}

const label = { label: 'mine' }
const constant = { in_id: 'x', value: 1 }
const pin = (id: string) => ({ id, type: 'value', state: id })
test.each<[since: string, blocks: ActionRecord[], wires: string[], stale: string[]]>([
  ['did nothing', [], [], []],
  ['filled another pin', [block('c', { in_pins: [wire('b', 'o', 'i'), constant] })], [], []],
  [
    'drew another wire between the same blocks',
    [
      block('b', { ...label, in_pins: [wire('a', 'o', 'i')], out_pins: [wire('c', 'o', 'i'), wire('c', 'o', 'j')] }),
      block('c', { in_pins: [wire('b', 'o', 'i'), wire('b', 'o', 'j')] }),
    ],
    ['b>c', 'b>c'],
    [],
  ],
  [
    'took the same wire off, and drew another to its pin',
    [
      block('a', { out_pins: [wire('b', 'o', 'i'), wire('c', 'o', 'i')] }),
      block('b', { ...label, in_pins: [wire('a', 'o', 'i')] }),
      block('c', { in_pins: [wire('a', 'o', 'i')] }),
    ],
    ['a>c', 'a>c'],
    ['b', 'c'],
  ],
])('undo takes its wires from both blocks, and no other, when a colleague %s', (_, since, wires, stale) => {
  expect(undoWires(...since)).toMatchObject({ wires, stale })
})

test('a wire that was removed comes back on both blocks, unless its pin was filled since', () => {
  const [a, b] = [block('a', { out_pins: [wire('b', 'o', 'i')] }), block('b', { in_pins: [wire('a', 'o', 'i')] })]
  const { journal } = setUp()
  const changes = [a, b].map((before) => ({ before, after: block(before._meta.guid) }))
  journal.record({ kind: 'connect', changes })
  const undo = (in_pins: PinEntry[]) => {
    const records = new Map([block('a'), block('b', { in_pins })].map((record) => [record._meta.guid, record]))
    return takeBack(journal.next('undo')!.operations, records).blocks
  }
  expect(undo([constant])).toEqual([a, { ...b, in_pins: [...b.in_pins, constant] }])
  expect(undo([{ in_id: 'i', value: 1 }])).toEqual([])
})

test('a pin that came with its wire goes with it, unless others have wired it too', () => {
  const before = [block('a'), block('b')]
  const after = [
    block('a', { custom_out_pins: [pin('p')], out_pins: [wire('b', 'p', 'i')] }),
    block('b', { in_pins: [wire('a', 'p', 'i')] }),
  ] as const
  const { journal } = setUp()
  journal.record({ kind: 'connect', changes: before.map((one, at) => ({ before: one, after: after[at]! })) })
  const undo = (since: Partial<ActionRecord>) => {
    const records = new Map([{ ...after[0], ...since }, after[1]].map((record) => [record._meta.guid, record]))
    return takeBack(journal.next('undo')!.operations, records).blocks
  }
  expect(undo({})).toEqual(before)
  expect(undo({ custom_out_pins: [pin('p'), pin('q')] })).toEqual([
    block('a', { custom_out_pins: [pin('q')] }),
    before[1],
  ])
  const others = [wire('c', 'p', 'i')]
  expect(undo({ out_pins: [...after[0].out_pins, ...others] })).toEqual([
    block('a', { custom_out_pins: [pin('p')], out_pins: others }),
    before[1],
  ])
})

test('a removed block comes back without its wires to one that a colleague has removed since', () => {
  const [a, b] = [block('a', { out_pins: [wire('b', 'o', 'i')] }), block('b', { in_pins: [wire('a', 'o', 'i')] })]
  const removed = [block('a', { is_removed: true }), block('b')]
  const { journal } = setUp()
  journal.record({
    kind: 'delete',
    changes: [
      { before: a, after: removed[0]! },
      { before: b, after: removed[1]! },
    ],
  })
  const records = new Map([
    ['a', removed[0]!],
    ['b', block('b', { is_removed: true })],
  ])
  expect(takeBack(journal.next('undo')!.operations, records)).toEqual({
    blocks: [block('a')],
    stale: new Set(['a', 'b']),
  })
})

test('to redo a removal changes nothing around a block that stays, not even the order of wires', () => {
  const [toB, toC] = [wire('b', 'o', 'i'), wire('c', 'o', 'i')]
  const operations = [
    { actionGuid: 'a', changes: [{ key: 'out_pins', previousValue: [toB, toC], newValue: [toC] }] },
    { actionGuid: 'b', changes: [{ key: 'is_removed', newValue: true }] },
  ]
  const whole = new Map([block('a', { out_pins: [toB, toC] }), block('b')].map((one) => [one._meta.guid, one]))
  const { blocks, stale } = takeBack(operations.map(reversed), whole, () => true)
  expect([blocks, [...stale]]).toEqual([[], ['a', 'b']])
})

test('what was edited on a block that is removed already can be undone', () => {
  const { journal, edit } = setUp()
  const before = block('a', { is_removed: true, custom_out_pins: [{ id: 'x', type: 'value', state: 'old' }] })
  const after = { ...before, custom_out_pins: [{ id: 'x', type: 'value', state: 'new' }] }
  edit(before, after)
  const { operations } = journal.next('undo')!
  expect(takeBack(operations, new Map([['a', after]]))).toEqual({ blocks: [before], stale: new Set() })
})

test('whatever two people do, and however much of it one of them undoes, no wire is left on one block only', () => {
  const pair = fc.constantFrom<[string, string]>(['a', 'b'], ['b', 'c'], ['a', 'c'])
  const what = fc.constantFrom('wire', 'value', 'undo', 'redo')
  const deed = fc.record({ who: fc.constantFrom('me', 'colleague'), what, pair })
  const run = (deeds: readonly { who: string; what: string; pair: [string, string] }[]) => {
    const { journal } = setUp()
    const records = new Map(['a', 'b', 'c'].map((guid) => [guid, block(guid)]))
    const put = (blocks: readonly ActionRecord[]) => blocks.forEach((block) => records.set(block._meta.guid, block))
    const toggle = (pins: readonly PinEntry[], guid: string) =>
      pins.some(({ action_guid }) => action_guid === guid)
        ? pins.filter(({ action_guid }) => action_guid !== guid)
        : [...pins, wire(guid, 'o', 'i')]
    deeds.forEach(({ who, what, pair: [from, to] }, value) => {
      if (what === 'undo' || what === 'redo') {
        const step = journal.next(what)
        if (!step) return
        put(takeBack(what === 'undo' ? step.operations : step.operations.map(reversed), records).blocks)
        return journal.move(what)
      }
      const [source, sink] = [records.get(from)!, records.get(to)!]
      const constants = [...sink.in_pins.filter(({ action_guid }) => action_guid), { in_id: 'x', value }]
      const changed =
        what === 'value'
          ? [{ ...sink, in_pins: constants }]
          : [
              { ...source, out_pins: toggle(source.out_pins, to) },
              { ...sink, in_pins: toggle(sink.in_pins, from) },
            ]
      const changes = changed.map((after) => ({ before: records.get(after._meta.guid)!, after }))
      if (who === 'me') journal.record({ kind: 'update', changes })
      put(changed)
    })
    const ends = (side: 'in_pins' | 'out_pins') =>
      [...records].flatMap(([guid, record]) =>
        record[side].flatMap(({ action_guid }) => (action_guid ? [[guid, action_guid].sort().join()] : [])),
      )
    expect(ends('in_pins').sort()).toEqual(ends('out_pins').sort())
  }
  fc.assert(fc.property(fc.array(deed, { maxLength: 30 }), run), { numRuns: 500 })
})

test('a step that was undone can be done again', () => {
  const { operations, records } = undoWires()
  const { blocks } = takeBack(operations.map(reversed), records)
  expect(blocks[1]).toEqual(
    block('b', { in_pins: [wire('a', 'o', 'i')], out_pins: [wire('c', 'o', 'i')], label: 'mine' }),
  )
})

test('what the editor works out for functions is nobody’s change, where a step has brought other values', () => {
  const before = block('a', { function_return_guids: ['gone'] })
  const pre_function = { array_type: 'value' }
  const { journal, edit } = setUp()
  edit(before, block('a', { is_removed: true, function_return_guids: [], pre_function }), 'delete')
  const undone = { ...before, function_return_guids: ['b'], pre_function }
  const { blocks, stale } = takeBack(journal.next('undo')!.operations.map(reversed), new Map([['a', undone]]))
  expect([blocks[0]!.is_removed, stale]).toEqual([true, new Set()])
})

test('a block counts as saved only against a saved state that was seen', () => {
  const { savePoint, isAsSaved } = createJournal()
  const show = (after: ActionRecord) => savePoint.follow([{ guid: after._meta.guid, before: undefined, after }])
  const draft = block('a', { value: 2, modified_user: 'me' })
  show(draft)
  expect(isAsSaved(draft)).toBe(false)
  show(block('a', { value: 1 }))
  show(draft)
  expect([isAsSaved(draft), isAsSaved(block('a', { value: 1, modified_user: 'me' }))]).toEqual([false, true])
  expect(isAsSaved(block('a', { value: 1, is_removed: true }))).toBe(false)
})

test('the list of changes says what was done to each block', () => {
  const { savePoint } = createJournal()
  const before = block('a')
  savePoint.follow([
    { guid: 'a', before: undefined, after: { ...before, blueprint_title: 'Only saved blocks have it' } },
  ])
  const summaries = [
    { ...before, position: [5, 5] as const },
    { ...before, in_pins: [{ in_id: 'x', value: 1 }], label: 'l', position: [5, 5] as const, event: 'e', name: 'n' },
    { ...before, is_removed: true },
    { ...before, modified_user: 'me' },
    block('new', { is_created: true }),
  ].map((changed) => {
    const operations = savePoint.operationsOn([changed])
    return changeList([changed], { operations, typeOf: () => undefined, colors: {} })[0]!.summary
  })
  expect(summaries).toEqual(['Moved', 'Edited position, in pins, label, +2 more', 'Removed', 'Modified', 'Added'])
})
