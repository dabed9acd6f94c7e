import { expect, it } from 'vitest'
import type { ActionRecord } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { stoppingEvents } from './stopping-events'

const get = 'on_startup_register_uri_get'

it.each<[blocks: object[], told: string[]]>([
  [[], []],
  [[{ type: 'web_page', event: 'contact' }, { type: 'web_page' }], ['Web Pages 2: /contact, Page with no url defined']],
  [
    [
      { type: 'storage_event', event: 'document_saved', storages: ['orders'] },
      { type: 'storage_event', event: 'document_removed' },
      { type: 'storage_event', event: 'document_saved', storages: ['lines'] },
    ],
    ['storage event 3: saved orders, lines; removed no storage'],
  ],
  [
    [
      { type: get, in_pins: [{ in_id: 'uri', action_guid: 'b1' }] },
      { type: 'value_text', value: 'orders' },
      { type: get },
    ],
    ['API GET 2: /orders, no uri'],
  ],
  [[{ type: 'schedule_repeating_event' }], ['schedule repeating event 1: ']],
])('%j stops as %j', (records, told) => {
  const blocks = records.map((fields, at) => ({ ...block(`b${at}`), ...fields }) as ActionRecord)
  const types = ['web_page', 'storage_event', get, 'schedule_repeating_event']
  const events = stoppingEvents(new Map(blocks.map((entry) => [entry._meta.guid, entry])), types)
  const partText = ({ title, entries }: { title?: string; entries: readonly string[] }) =>
    `${title ? `${title} ` : ''}${entries.join(', ')}`
  expect(events.map(({ label, count, parts }) => `${label} ${count}: ${parts.map(partText).join('; ')}`)).toEqual(told)
})
