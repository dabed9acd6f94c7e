import { expect, it } from 'vitest'
import { block, wire } from '../../ground/test-blocks'
import { triggeredBy, triggersOf } from './questions'

it.each<[type: string, events: string[]]>([
  ['function_create_documents', ['document_created', 'document_saved', 'document_validate']],
  ['function_restore_document', ['document_saved', 'document_updated', 'document_validate']],
  ['function_remove_documents', ['document_removed']],
])('%s sets off %j, and is found among what triggers them', (type, events) => {
  const storage = block('place', { type: 'storage', storages: ['orders'] })
  const writer = block('writer', { type, in_pins: [wire('place', 'storage', 'storage', 'storage')] })
  const asked = JSON.stringify(triggeredBy(writer, new Map([['place', storage]]))!.bool)
  expect([...new Set(asked.match(/document_\w+/g))].toSorted()).toEqual(events)
  expect(triggeredBy(writer, new Map()), 'without a storage').toBeNull()
  for (const event of events) {
    const question = triggersOf(block('event', { type: 'storage_event', event, storages: ['orders'] }))
    expect(JSON.stringify(question!.bool)).toContain(`"${type}"`)
  }
})
