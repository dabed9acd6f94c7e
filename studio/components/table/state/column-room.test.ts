import { expect, test } from 'vitest'
import type { TableColumn } from '../types'
import { roomFor } from './column-room'

const COLUMNS: readonly TableColumn[] = [
  { name: 'checkbox', convert: 'select' },
  { name: 'ip_country', as: 'Country', convert: 'country-flag' },
  { name: 'uri', as: 'URL', width: '32%' },
  { name: 'note' },
  { name: 'ip', as: 'IP' },
  { name: '_meta.updated', as: 'Changed', convert: 'date' },
  { name: 'edit', as: 'Edit', convert: 'setting-edit' },
  { name: 'delete', as: 'Delete', convert: 'remove-item' },
]
const names = (columns: readonly TableColumn[]) => columns.map(({ name }) => name).join(' ')

// The main column and the buttons stay. Others go, the last first, and the sorted one after all others.
test.each([
  [undefined, ''],
  [900, ''],
  [720, 'ip'],
  [600, 'note ip'],
  [520, 'ip_country note ip'],
  [100, 'ip_country note ip _meta.updated'],
])('with %s pixels these columns go below: %s', (pixels, below) => {
  const room = roomFor(COLUMNS, { defaultSort: '_meta.updated:desc' }, pixels)
  expect(names(room.below)).toBe(below)
  expect(room.inRow).toEqual(COLUMNS.filter((column) => !room.below.includes(column)))
  expect(room.main?.name).toBe(pixels && 'uri')
})

test('a chart beside the main text has room of its own', () => {
  const columns: TableColumn[] = [{ name: 'title' }, { name: 'active', convert: 'boolean' }]
  const below = (activitySparklines: boolean) => names(roomFor(columns, { activitySparklines }, 320).below)
  expect([below(false), below(true)]).toEqual(['', 'active'])
})
