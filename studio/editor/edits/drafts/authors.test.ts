import { expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createState } from '../../ground/state'
import { block } from '../../ground/test-blocks'
import { createAuthors } from './authors'

/** An open blueprint, as `username` sees it. */
function openPage(username: string, storage: Pick<Storage, 'getItem' | 'setItem'>) {
  const blocks = createBlocks()
  const { state } = createState(false)
  state.blueprint = { _meta: { guid: 'bp' }, tags: [] }
  return { blocks, state, authors: createAuthors({ blocks, state, username: () => username }, storage) }
}

function createStorage(): Pick<Storage, 'getItem' | 'setItem'> {
  const stored = new Map<string, string>()
  return { getItem: (key) => stored.get(key) ?? null, setItem: (key, text) => void stored.set(key, text) }
}

test('whoever worked on a draft is known until it is saved, also by the next page of this device', () => {
  const storage = createStorage()
  const draft = (guid: string, modified_user: string) => block(guid, { note: `by ${modified_user}`, modified_user })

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

test('who only looked at a text, and so measured it, has not worked on it; whoever has is known, also after a reload', () => {
  const storage = createStorage()
  const measured = { width: 200, height: 54 }
  const first = openPage('me', storage)
  first.blocks.put([block('a'), block('frame', { type: 'group' })])
  first.blocks.put([block('a', { value: 'mine', modified_user: 'me' })])
  const theirs = block('a', { value: 'mine', ...measured, modified_user: 'ines' })
  first.blocks.put([theirs, block('frame', { type: 'group', ...measured, modified_user: 'ines' })])
  expect([...first.authors.othersIn(['a'])]).toEqual([])
  expect([...first.authors.othersIn(['frame'])]).toEqual([['ines', 1]])

  const next = openPage('me', storage)
  next.blocks.put([theirs])
  expect(next.authors.hasOwnWork('a')).toBe(true)
})
