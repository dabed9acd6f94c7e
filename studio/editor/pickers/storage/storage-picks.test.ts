import { expect, it } from 'vitest'
import { rowForEnter } from '../choice/pick'
import { storagePicks, type StorageRecord } from './storage-picks'

const orders: StorageRecord = { name: 'orders', doc_count: 1234 }
const lines: StorageRecord = { name: 'order_lines', doc_count: 1 }
const steps = { pick() {}, offer() {}, showSystem() {} }

function rows(text: string, found: readonly StorageRecord[], { mayCreate = true, current = '' } = {}) {
  const context = {
    color: '',
    current,
    mayCreate,
    showsSystem: false,
    isBlockType: (name: string) => name === 'storage_event',
  }
  const picks = storagePicks(found, text, context, steps)
  const taken = rowForEnter(picks, 'result')
  return picks
    .slice(0, -1)
    .map(({ name, text: words, verb = '' }, at) => `${at === taken ? '> ' : ''}${name}: ${words} ${verb}`.trim())
}

it.each([
  ['', [orders, lines], {}, ['> orders: Contains 1.234 documents', 'order_lines: Contains 1 document']],
  ['', [orders, {}], { current: 'orders' }, ['> orders: Contains 1.234 documents clear', ': -']],
  ['Order Lines', [], {}, ['> Order Lines: create a storage with this name, just hit enter!']],
  ['order', [orders], {}, ['order: create a storage with this name', '> orders: Contains 1.234 documents']],
  ['Orders', [orders], {}, ['> orders: Contains 1.234 documents']],
  ['Parcels', [], { mayCreate: false }, []],
  ['Storage event', [], {}, ['> Storage event: that is an action type, not a storage — check before creating it']],
])('typing "%s" offers what Enter then does', (text, found, context, expected) => {
  expect(rows(text, found, context)).toEqual(expected)
})
