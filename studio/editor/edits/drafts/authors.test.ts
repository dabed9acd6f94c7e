import { expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createState } from '../../ground/state'
import { block, wire } from '../../ground/test-blocks'
import type { ActionRecord } from '../../model/records'
import { createAuthors } from './authors'

test('whoever worked on a draft is known until it is saved, also by the next page of this device', () => {
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  }
  function openPage(username: string) {
    const blocks = createBlocks()
    const { state } = createState(false)
    state.blueprint = { _meta: { guid: 'bp' }, tags: [] }
    return { blocks, state, authors: createAuthors({ blocks, state, username: () => username }, storage) }
  }
  const draft = (guid: string, modified_user: string) => block(guid, { modified_user })

  const first = openPage('tomas')
  first.blocks.put([draft('a', 'ines'), draft('b', 'ines')])
  first.blocks.put([draft('a', 'me'), draft('b', 'me')])
  first.blocks.put([draft('a', 'tomas'), draft('b', 'tomas'), draft('c', 'tomas')])
  first.blocks.put([block('b')])
  first.blocks.put([draft('b', 'tomas')])

  const { blocks, state, authors } = openPage('tomas')
  // Shown first: a copy from before the drafts.
  state.servingFromCache = true
  blocks.put([block('a'), block('b'), block('c')])
  blocks.put([draft('a', 'tomas'), draft('b', 'tomas'), draft('c', 'tomas')])
  expect([...authors.othersIn(['a', 'b', 'c'])]).toEqual([
    ['ines', 1],
    ['me', 1],
  ])
  state.servingFromCache = false
  expect([authors.hasOwnWork('a'), openPage('me').authors.hasOwnWork('a')]).toEqual([true, false])

  const afterSave = openPage('tomas')
  afterSave.blocks.put([block('a'), block('b'), block('c')])
  afterSave.blocks.put([draft('a', 'tomas')])
  expect(afterSave.authors.othersIn(['a']).size).toBe(0)
})

test.each<[what: string, then: Partial<ActionRecord>, hasWork: boolean]>([
  ['a colleague goes on with it', { note: 'mine', label: 'theirs' }, true],
  ['a wire of theirs joins one of the operator', { out_pins: [wire('b', 'o', 'i'), wire('c', 'o', 'i')] }, true],
  ['only what a colleague did is left', { label: 'theirs' }, false],
])('a draft holds work of the operator as long as something of their edits stands: %s', (_, then, hasWork) => {
  const blocks = createBlocks()
  const { state } = createState(false)
  state.blueprint = { _meta: { guid: 'bp' }, tags: [] }
  const authors = createAuthors({ blocks, state, username: () => 'me' }, { getItem: () => null, setItem: () => {} })
  const before = block('a')
  const after = block('a', { note: 'mine', out_pins: [wire('b', 'o', 'i')], modified_user: 'me' })
  blocks.put([before])
  blocks.put([after])
  authors.noteEdit({ before, after })
  blocks.put([block('a', { ...then, modified_user: 'ines' })])
  expect(authors.hasOwnWork('a')).toBe(hasWork)
})
