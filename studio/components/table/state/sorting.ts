import { shallowReactive } from 'vue'
import type { Sort } from './search-body'

const NEWEST_FIRST: Sort = { sortKey: '_meta.created', sortType: 'desc' }

const directionOf = (type: string | undefined): Sort['sortType'] => (type?.toLowerCase() === 'asc' ? 'asc' : 'desc')

/** The order of the list: the page's own, until the operator chooses another. */
export function createSorting(defaultSort = '') {
  const [key, type] = defaultSort.split(':')
  const own: Sort = { sortKey: key || NEWEST_FIRST.sortKey, sortType: directionOf(type) }

  const sorting = shallowReactive({
    ...own,
    userHasChangedSort: false,

    choose(sortKey: string, sortType: string): void {
      Object.assign(sorting, { sortKey, sortType: directionOf(sortType), userHasChangedSort: true })
    },

    /** Changes the order by a column: descending, then ascending, then the page's own order again. */
    toggleSort(name: string): void {
      const isChosen = sorting.directionOn(name)
      if (isChosen === 'asc') Object.assign(sorting, { ...own, userHasChangedSort: false })
      else sorting.choose(name, isChosen ? 'asc' : 'desc')
    },

    /** The direction of a column; undefined if the operator did not sort by it. */
    directionOn: (name: string): Sort['sortType'] | undefined =>
      sorting.userHasChangedSort && sorting.sortKey === name ? sorting.sortType : undefined,
  })
  return sorting
}

export type Sorting = ReturnType<typeof createSorting>
