import { expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createState } from '../../ground/state'
import { block } from '../../ground/test-blocks'
import { createAuthors } from './authors'
import { createToldAuthors } from './told-authors'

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

test('who comes later hears from those who are there who had worked on a draft before its last author', () => {
  const windows = new Map<string, ReturnType<typeof createToldAuthors>>()
  const come = (username: string) => {
    const page = openPage(username, createStorage())
    async function request(_method: string, _path: string, { body }: { body: { event: string; message: object } }) {
      for (const { hearAsked, hearAnswer } of windows.values())
        (body.event === 'authors-asked' ? hearAsked : hearAnswer)({ websocket_id: username, message: body.message })
    }
    const cluster = { websocket_id: username, request }
    const told = createToldAuthors({ ...page, cluster, isReadOnly: { value: false } } as never, page.authors)
    windows.set(username, told)
    page.state.isLoading = false
    return { ...page, told }
  }
  const drafts = (note: string, modified_user: string) => ['a', 'b'].map((guid) => block(guid, { note, modified_user }))
  const robin = come('robin')
  robin.blocks.put([...drafts('hers', 'ines'), block('saved')])
  robin.blocks.put(drafts('his', 'robin'))

  const tomas = come('tomas')
  tomas.blocks.put([...drafts('his', 'robin'), block('saved')])
  tomas.told.ask()
  expect([...tomas.authors.othersIn(['a', 'b'])]).toEqual([
    ['ines', 2],
    ['robin', 2],
  ])

  // What is no name, belongs to no draft, or may have been given back is passed over.
  const authors = { a: [{}, null, '', 'tomas - AI'], b: 'ines', saved: ['ines'], unknown: ['ines'] }
  tomas.told.hearAnswer({ message: { to: 'tomas', authors } })
  tomas.told.hearAnswer({ message: { to: 'tomas', authors: ['ines'] } })
  tomas.told.hearAnswer({ message: { to: 'somebody else', authors: { a: ['jo'] } } })
  expect([...tomas.authors.othersIn(['a', 'b', 'saved', 'unknown'])]).toEqual([
    ['ines', 2],
    ['robin', 2],
  ])
})
