import { expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createState } from '../../ground/state'
import { block } from '../../ground/test-blocks'
import { createPeople } from '../../ground/people'
import { shortWork } from '../journal/fields'
import { createSavePoint } from '../journal/save-point'
import { createContributors } from './contributors'
import { createToldContributors } from './told-contributors'

/** An open blueprint, as `username` sees it. */
function openPage(username: string, storage: Pick<Storage, 'getItem' | 'setItem'>) {
  const blocks = createBlocks()
  const { state } = createState(false)
  state.blueprint = { _meta: { guid: 'bp' }, tags: [] }
  const savePoint = createSavePoint()
  const contributors = createContributors({ blocks, state, username: () => username, journal: { savePoint } }, storage)
  blocks.onChange(savePoint.follow)
  return { blocks, state, savePoint, contributors }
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

  const { blocks, state, contributors } = openPage('tomas', storage)
  // Shown first: a copy from before the drafts.
  state.servingFromCache = true
  blocks.put([block('a'), block('b'), block('c')])
  blocks.put([draft('a', 'tomas'), draft('b', 'tomas'), draft('c', 'tomas')])
  expect([...contributors.othersIn(['a', 'b', 'c'])]).toEqual([
    ['ines', 1],
    ['me', 1],
  ])
  state.servingFromCache = false
  expect([contributors.hasOwnWork('a'), openPage('me', storage).contributors.hasOwnWork('a')]).toEqual([true, false])

  const afterSave = openPage('tomas', storage)
  afterSave.blocks.put([block('a'), block('b'), block('c')])
  afterSave.blocks.put([draft('a', 'tomas')])
  expect(afterSave.contributors.othersIn(['a']).size).toBe(0)
})

test('who only looked at a text, and so measured it, has not worked on it; whoever has is known, also after a reload', () => {
  const storage = createStorage()
  const measured = { width: 200, height: 54 }
  const first = openPage('me', storage)
  first.blocks.put([block('a'), block('frame', { type: 'group' })])
  first.blocks.put([block('a', { value: 'mine', modified_user: 'me' })])
  const theirs = block('a', { value: 'mine', ...measured, modified_user: 'ines' })
  first.blocks.put([theirs, block('frame', { type: 'group', ...measured, modified_user: 'ines' })])
  expect([...first.contributors.othersIn(['a'])]).toEqual([])
  expect([...first.contributors.othersIn(['frame'])]).toEqual([['ines', 1]])

  const next = openPage('me', storage)
  next.blocks.put([theirs])
  expect(next.contributors.hasOwnWork('a')).toBe(true)
})

test('who worked on a draft that was saved unheard is no contributor to the next one', () => {
  const storage = createStorage()
  const rowOf = (saved: object, unsaved?: object) => ({ ...block('a', saved), unsaved: unsaved && block('a', unsaved) })
  const [theirs, shared] = [
    { note: 'hers', modified_user: 'ines' },
    { note: 'both', modified_user: 'robin' },
  ]
  const away = openPage('ines', storage)
  away.savePoint.noteRead([rowOf({}, theirs)])
  away.blocks.put([block('a', theirs)])
  away.blocks.put([block('a', shared)])
  expect(away.contributors.hasOwnWork('a')).toBe(true)

  // Saved meanwhile. Then Robin has gone on.
  const next = { note: 'both', value: 'his', modified_user: 'robin' }
  for (const page of [away, openPage('ines', storage)]) {
    page.savePoint.noteRead([rowOf({ note: 'both' }, next)])
    page.blocks.put([block('a', next)])
    expect(page.contributors.namesOf('a')).toEqual(['robin'])
    page.contributors.noteTold({ a: { names: ['ines'], saved: shortWork(block('a')) } })
    expect(page.contributors.namesOf('a')).toEqual(['robin'])
  }
  // A new block, too, is known as saved since.
  const maker = openPage('ines', createStorage())
  maker.blocks.put([block('b', { ...theirs, is_created: true })])
  maker.savePoint.noteRead([{ ...block('b', { note: 'hers' }), unsaved: block('b', next) }])
  maker.blocks.put([block('b', next)])
  expect(maker.contributors.namesOf('b')).toEqual(['robin'])
})

test('who comes later hears from those who are there who had worked on a draft before its last author', () => {
  const windows = new Map<string, ReturnType<typeof createToldContributors>>()
  const come = (username: string) => {
    const page = openPage(username, createStorage())
    async function request(_method: string, _path: string, { body }: { body: { event: string; message: object } }) {
      for (const { hearAsked, hearAnswer } of windows.values())
        (body.event === 'contributors-asked' ? hearAsked : hearAnswer)({
          websocket_id: username,
          message: body.message,
        })
    }
    const cluster = { websocket_id: username, request }
    const people = createPeople()
    const foundation = { ...page, cluster, people, isReadOnly: { value: false } }
    const told = createToldContributors(foundation as never, page.contributors)
    windows.set(username, told)
    page.state.isLoading = false
    return { ...page, told, people }
  }
  const drafts = (note: string, modified_user: string) => ['a', 'b'].map((guid) => block(guid, { note, modified_user }))
  const robin = come('robin')
  robin.people.meet({ username: 'ines', firstname: 'Ines', lastname: 'Ruiz' })
  robin.blocks.put([...drafts('hers', 'ines'), block('saved')])
  robin.blocks.put(drafts('his', 'robin'))

  const tomas = come('tomas')
  tomas.blocks.put([...drafts('his', 'robin'), block('saved')])
  tomas.told.ask()
  expect([...tomas.contributors.othersIn(['a', 'b'])]).toEqual([
    ['ines', 2],
    ['robin', 2],
  ])
  expect(tomas.people.nameOf('ines - AI')).toBe('Ines Ruiz - AI')

  // What is no name, belongs to no draft, or may have been given back is passed over.
  const [odd, ines] = [{ names: [{}, null, '', 'tomas - AI'], saved: '' }, { names: ['ines'] }]
  tomas.told.hearAnswer({
    message: { to: 'tomas', people: 1, drafts: { a: odd, b: 'ines', saved: ines, unknown: ines } },
  })
  tomas.told.hearAnswer({ message: { to: 'tomas', drafts: ['ines'] } })
  tomas.told.hearAnswer({ message: { to: 'somebody else', drafts: { a: { names: ['jo'] } } } })
  expect([...tomas.contributors.othersIn(['a', 'b', 'saved', 'unknown'])]).toEqual([
    ['ines', 2],
    ['robin', 2],
  ])
})
