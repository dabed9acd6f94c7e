import { guidOf } from '#components/format/row'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { onScopeDispose, ref, shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { isTakenBack } from '../../model/wire-rules'
import { searchBlocks, type FoundBlock } from './local-search'
import { searchBody } from './search-query'

export interface SearchOptions extends Pick<Foundation, 'blocks' | 'cluster' | 'state'> {
  types: Pick<Foundation['types'], 'types'>
}

const PAUSE_MS = 200

const log = new Logger('SearchActions')

/** Searches the blocks of the canvas at once, and adds those that only the cluster finds. */
export function useSearch({ blocks, cluster, state, types }: SearchOptions, remembered: string) {
  const searchString = ref(remembered)
  const searchResults = shallowRef<readonly FoundBlock[]>([])
  const loading = ref(false)
  let lastSearchValue = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  const typeOf = (type: string) => types.types[type]
  const drawn = () => [...blocks.records.values()].filter((block) => !isTakenBack(block))

  async function searchCluster(text: string): Promise<void> {
    const body = searchBody(text, state.blueprint!._meta.guid)
    try {
      const answer = await cluster.request('POST', 'blueprintactions/search', { body })
      if (text !== lastSearchValue) return
      const known = new Set(searchResults.value.map(({ block }) => block._meta.guid))
      const fresh = (Array.isArray(answer) ? answer : []).flatMap((row): FoundBlock[] => {
        const guid = guidOf(row)
        // Found blocks are taken from the canvas, which is newer. Those that aren't on it can't be shown.
        const block = known.has(guid) ? undefined : blocks.records.get(guid)
        return block && !isTakenBack(block) ? [{ block, definition: typeOf(block.type), locations: [] }] : []
      })
      if (fresh.length) searchResults.value = [...searchResults.value, ...fresh]
    } catch (error) {
      log.error('Search failed:', messageOf(error))
    }
    if (text === lastSearchValue) loading.value = false
  }

  function search(): void {
    clearTimeout(timer)
    const text = searchString.value.trim()
    if (text === lastSearchValue) return
    lastSearchValue = text
    searchResults.value = text ? searchBlocks(drawn(), typeOf, text) : []
    loading.value = text !== ''
    if (text) void searchCluster(text)
  }

  onScopeDispose(() => {
    clearTimeout(timer)
    lastSearchValue = ''
  })

  return {
    searchString,
    searchResults,
    loading,
    search,

    typed(): void {
      clearTimeout(timer)
      timer = setTimeout(search, PAUSE_MS)
    },
  }
}
