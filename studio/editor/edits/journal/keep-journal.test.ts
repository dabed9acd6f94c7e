// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { openDB } from 'idb'
import { beforeEach, expect, test, vi } from 'vitest'
import { block } from '../../ground/test-blocks'
import { createJournal } from './journal'
import { keepJournal } from './keep-journal'

const HOST = 'Cluster.example'
const NAME = 'blueprint-revisions-cluster.example'

beforeEach(() => {
  localStorage.clear()
  vi.stubGlobal('indexedDB', new IDBFactory())
})

/** Opens a page, and leaves it once everything is written. */
async function visit(use: (journal: ReturnType<typeof createJournal>) => void = () => {}, blueprintGuid = 'bp') {
  const journal = createJournal()
  const leave = keepJournal(journal, { host: HOST, blueprintGuid })
  use(journal)
  await leave()
  return journal.content()
}

const edit = (value: number) => (journal: ReturnType<typeof createJournal>) => {
  const changes = [{ before: block('a'), after: block('a', { value }) }]
  journal.record({ kind: 'update', description: `Step ${value}`, changes })
}

test('the steps of a blueprint come back after a reload, before those made in the meantime', async () => {
  await visit(edit(1))
  await visit(edit(2))
  await visit(edit(9), 'other')
  const { transactions, currentIndex } = await visit()
  expect([transactions.map(({ description }) => description), currentIndex]).toEqual([['Step 1', 'Step 2'], 1])
})

test('steps also come back from pages that were gone before the database was open', async () => {
  await visit(edit(1))
  const { indexedDB } = globalThis
  vi.stubGlobal('indexedDB', { open: () => new EventTarget(), deleteDatabase: () => new EventTarget() })
  for (const value of [2, 3]) void visit(edit(value))
  vi.stubGlobal('indexedDB', indexedDB)
  const left = Object.entries(localStorage)
  for (const visits of [1, 2]) {
    // The second visit finds the steps again, as if the first page had ended while it took them over.
    for (const [key, steps] of left) localStorage.setItem(key, steps)
    const { transactions, currentIndex } = await visit()
    const steps = transactions.map(({ description }) => description)
    expect([steps, currentIndex], `visit ${visits}`).toEqual([['Step 1', 'Step 2', 'Step 3'], 2])
  }
})

test('a hundred steps survive, and what was undone stays undone', async () => {
  await visit((journal) => {
    for (let value = 0; value < 120; value++) edit(value)(journal)
    journal.move('undo')
  })
  const { transactions, currentIndex } = await visit()
  expect([transactions.length, currentIndex, transactions[0]?.description]).toEqual([100, 98, 'Step 20'])
})

test('a step is on its way before the page can go, and two windows keep the steps of both', async () => {
  await visit(edit(1))
  const journals = [createJournal(), createJournal()] as const
  const leave = journals.map((journal) => keepJournal(journal, { host: HOST, blueprintGuid: 'bp' }))
  const db = await openDB(NAME)
  await vi.waitFor(() => expect(journals.every(({ revisionState }) => revisionState.canUndo)).toBe(true))
  edit(2)(journals[0])
  edit(3)(journals[1])
  journals[0].move('undo')
  expect(await db.count('transactions')).toBe(3)
  for (const close of [...leave, () => db.close()]) await close()
  const { transactions, currentIndex } = await visit()
  expect([transactions.length, currentIndex]).toEqual([3, 2])
})

test.each([
  ['no step', { description: 7 }],
  [
    'a step whose pins are no list',
    {
      description: '',
      timestamp: 1,
      operations: [
        { type: 'update', actionGuid: 'a', changes: [{ key: 'in_pins', previousValue: null, newValue: [] }] },
      ],
    },
  ],
])('a journal with %s in it is given up, and a new one begins', async (_, damaged) => {
  await visit(edit(1))
  const db = await openDB(NAME)
  await db.put('transactions', { ...damaged, id: 'x', blueprintGuid: 'bp' })
  db.close()
  expect((await visit()).transactions).toEqual([])
  await visit(edit(2))
  expect((await visit()).transactions).toMatchObject([{ description: 'Step 2' }])
})

test('without a database the journal works for as long as the page stands', async () => {
  vi.stubGlobal('indexedDB', undefined)
  expect((await visit(edit(1))).transactions).toHaveLength(1)
})
