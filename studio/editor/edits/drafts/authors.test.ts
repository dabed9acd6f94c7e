import { expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createState } from '../../ground/state'
import { block, wire } from '../../ground/test-blocks'
import type { ActionRecord } from '../../model/records'
import { createJournal } from '../journal/journal'
import { createAuthors } from './authors'

const NO_STORAGE: Pick<Storage, 'getItem' | 'setItem'> = { getItem: () => null, setItem: () => {} }

/** An open blueprint, as `username` sees it. */
function openPage(username: string, storage = NO_STORAGE) {
  const blocks = createBlocks()
  const journal = createJournal()
  blocks.onChange(journal.savePoint.follow)
  const { state } = createState(false)
  state.blueprint = { _meta: { guid: 'bp' }, tags: [] }
  return {
    blocks,
    journal,
    state,
    authors: createAuthors({ blocks, journal, state, username: () => username }, storage),
  }
}

test('whoever worked on a draft is known until it is saved, also by the next page of this device', () => {
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  }
  const draft = (guid: string, modified_user: string) => block(guid, { note: 'new', modified_user })

  const first = openPage('tomas', storage)
  first.blocks.put([draft('a', 'ines'), draft('b', 'ines')])
  first.blocks.put([draft('a', 'me'), draft('b', 'me')])
  first.blocks.put([draft('a', 'tomas'), draft('b', 'tomas'), draft('c', 'tomas')])
  first.blocks.put([block('b')])
  first.blocks.put([draft('b', 'tomas')])

  const { blocks, state, authors } = openPage('tomas', storage)
  // Shown first: a copy from before the drafts.
  state.servingFromCache = true
  blocks.put([block('a'), block('b'), block('c')])
  blocks.put([draft('a', 'tomas'), draft('b', 'tomas'), draft('c', 'tomas')])
  expect([...authors.othersIn(['a', 'b', 'c'])]).toEqual([
    ['ines', 1],
    ['me', 1],
  ])
  state.servingFromCache = false
  expect([authors.hasOwnWork('a'), openPage('me', storage).authors.hasOwnWork('a')]).toEqual([true, false])

  const afterSave = openPage('tomas', storage)
  afterSave.blocks.put([block('a'), block('b'), block('c')])
  afterSave.blocks.put([draft('a', 'tomas')])
  expect(afterSave.authors.othersIn(['a']).size).toBe(0)
})

test.each<[what: string, then: Partial<ActionRecord>, hasWork: boolean]>([
  ['a colleague goes on with it', { note: 'mine', label: 'theirs' }, true],
  ['a wire of theirs joins one of the operator', { out_pins: [wire('b', 'o', 'i'), wire('c', 'o', 'i')] }, true],
  ['only what a colleague did is left', { label: 'theirs' }, false],
])('a draft holds work of the operator as long as something of their edits stands: %s', (_, then, hasWork) => {
  const { blocks, authors } = openPage('me')
  const before = block('a')
  const after = block('a', { note: 'mine', out_pins: [wire('b', 'o', 'i')], modified_user: 'me' })
  blocks.put([before])
  blocks.put([after])
  authors.noteEdit({ before, after })
  blocks.put([block('a', { ...then, modified_user: 'ines' })])
  expect(authors.hasOwnWork('a')).toBe(hasWork)
})

const by = (modified_user: string) => (fields: Partial<ActionRecord>) => ({ ...fields, modified_user })
const [me, ines, tomas] = [by('me'), by('ines'), by('tomas')]
const pin = (value: string) => ({ in_pins: [{ in_id: 'x', value }] })
const calls = (guid: string, ...pins: string[]) => ({
  function: { _meta: { guid }, custom_out_pins: pins.map((id) => ({ id, type: 'text' })) },
  custom_pins: pins.map((id) => ({ id, type: 'text' })),
})
const wired = (...guids: string[]) => ({ out_pins: guids.map((guid) => wire(guid, 'o', 'i')) })

test.each<[what: string, deeds: readonly Partial<ActionRecord>[], named: readonly string[]]>([
  ['a value that the operator replaces', [ines({ value: 7 }), me({ value: 8 })], []],
  ['a value beside', [ines({ value: 7 }), me({ label: 'mine' })], ['ines']],
  ['a value that they take back', [ines({ value: 7 }), me({ label: 'mine' }), ines({ value: 1 })], []],
  ['a value that the operator brings back', [ines({ value: 7 }), me({ value: 8 }), me({ value: 7 })], ['ines']],
  ['the value of one of two', [tomas({ value: 6 }), ines({ value: 7 }), me({ label: 'mine' })], ['ines']],
  [
    'a text in which the operator corrects a word',
    [ines({ note: 'Sent on Fridy' }), me({ note: 'Sent on Friday' })],
    ['ines'],
  ],
  ['the value of a pin, replaced', [ines(pin('theirs')), me(pin('mine'))], []],
  ['the value of a pin', [ines(pin('theirs')), me({ value: 8 })], ['ines']],
  ['one of two wires', [ines(wired('b', 'c')), me(wired('c', 'd'))], ['ines']],
  ['a wire that the operator takes off', [ines(wired('b')), me(wired('d'))], []],
  ['a wire that they took off', [ines({ in_pins: [] }), me(wired('d'))], ['ines']],
  ['one of two added pins', [ines({ extended_pins: 2 }), me({ extended_pins: 3 })], ['ines']],
  ['a function of which the operator reads new pins', [ines(calls('f')), me(calls('f', 'p'))], ['ines']],
  ['a function, for which the operator chooses another', [ines(calls('f', 'p')), me(calls('g', 'p'))], []],
  ['a move', [ines({ position: [16, 32] }), me({ value: 8 })], ['ines']],
  ['a move, moved again', [ines({ position: [16, 32] }), me({ position: [16, 64] })], []],
  ['a removal that the operator undoes', [ines({ is_removed: true }), me({ is_removed: undefined, value: 8 })], []],
])('a colleague has work in a block as long as something of it would be saved: %s', (_, deeds, named) => {
  const saved = block('a', { value: 1, position: [0, 0], in_pins: [{ in_id: 'x', value: 'saved' }] })
  const { blocks, authors } = openPage('me')
  blocks.put([saved])
  for (const fields of deeds) blocks.put([{ ...blocks.records.get('a')!, ...fields }])
  expect([...authors.othersIn(['a']).keys()]).toEqual(named)
})

test('of a draft that was there before this page all that is not saved counts as its author’s', () => {
  const { blocks, journal, authors } = openPage('me')
  const [saved, draft] = [block('a', { value: 1 }), block('a', { value: 7, modified_user: 'ines' })]
  journal.savePoint.noteRead([{ ...saved, unsaved: draft }])
  blocks.put([draft, block('new', { modified_user: 'ines', is_created: true })])
  for (const guid of ['a', 'new']) blocks.put([{ ...blocks.records.get(guid)!, value: 8, modified_user: 'me' }])
  expect([authors.othersIn(['a']).size, authors.othersIn(['new']).size]).toEqual([0, 1])
})

test('what was read again may hold more of whoever had worked in the draft', () => {
  const { blocks, authors } = openPage('me')
  blocks.put([block('a')])
  blocks.put([block('a', { value: 7, modified_user: 'ines' })])
  const unheard = block('a', { value: 8, note: 'of ines', modified_user: 'tomas' })
  authors.noteRead([unheard])
  blocks.put([unheard])
  expect([...authors.othersIn(['a']).keys()]).toEqual(['ines', 'tomas'])
})
