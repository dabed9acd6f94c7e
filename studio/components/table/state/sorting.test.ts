import { expect, test } from 'vitest'
import { createSorting } from './sorting'

test.each([
  ['model:asc', ['model', 'asc']],
  ['name.keyword', ['name.keyword', 'desc']],
  [undefined, ['_meta.created', 'desc']],
])('a header sorts descending, ascending and then as the page does: %s', (defaultSort, own) => {
  const sorting = createSorting(defaultSort)
  const order = () => [sorting.sortKey, sorting.sortType]
  expect(order()).toEqual(own)
  sorting.toggleSort('size')
  expect([order(), sorting.directionOn('size')]).toEqual([['size', 'desc'], 'desc'])
  sorting.toggleSort('size')
  expect(order()).toEqual(['size', 'asc'])
  sorting.toggleSort('size')
  expect([order(), sorting.directionOn(sorting.sortKey)]).toEqual([own, undefined])
})
