import { expect, it } from 'vitest'
import type { Storage } from '../resources/storages'
import { createStore } from '../store'
import { createDocuments } from './documents'

it('keeps what blueprints do to a document, and how many there are', () => {
  const store = createStore({ seed: 'documents' })
  const storages = store.collection<Storage>('storages')
  storages.seed({ name: 'suppliers', options: { revisions: true }, doc_count: 96 })
  const documents = createDocuments(store)
  const { _meta } = documents.draft('suppliers', { name: 'Ann' })
  for (const name of ['Ann', 'Anna']) documents.store(documents.draft('suppliers', { name, _meta }), 'bp')
  const guid = documents.all('suppliers').at(-1)!._meta.guid
  documents.store({ ...documents.find('suppliers', guid)!, name: 'Bea' }, 'bp')
  expect(storages.all()[0]!.doc_count).toBe(98)
  documents.remove(documents.find('suppliers', guid)!, 'bp')

  expect(documents.revisions('suppliers', guid)).toMatchObject([
    { action: 'removed', changes_count: 0 },
    { action: 'updated', changes_json: '{"name":{"old":"Anna","new":"Bea"}}' },
    { action: 'created', user: { firstname: 'BLUEPRINT', lastname: 'bp' } },
  ])
  const count = (more: object) => documents.search('suppliers', { count: true, ...more })
  expect([storages.all()[0]!.doc_count, count({}), count({ include_removed: true })]).toEqual([97, 97, 98])
})
