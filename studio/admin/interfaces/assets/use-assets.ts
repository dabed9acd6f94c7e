import { address } from '#components/format/address'
import { counted } from '#components/format/texts'
import { useReading } from '#components/reading/use-reading'
import { createRows } from '#components/table/state/rows'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { useEvent } from '#core/events/eventhub'
import { setWindowTitle } from '#core/window/window-title'
import { computed, onBeforeUnmount, ref, watch } from 'vue'
import { useRoute } from 'vue-router'
import { readAsset } from './asset'
import { assetSearch, MOST_SHOWN, toggleFilter, type Filter } from './asset-search'
import {
  directoryFromAddress,
  directoryInAddress,
  directoryTitle,
  entriesOf,
  loadDirectories,
  type Directories,
} from './directories'

const SEARCH_AFTER_MS = 300

const search = (body: object) => ClusterSocket.request('POST', '_system/assets/search', { body })

/** The files and directories that the page shows: those at its address, or those that were searched for. */
export function useAssets() {
  const route = useRoute()
  const host = ClusterRest.customHost
  const directory = computed(() => directoryFromAddress(route.params.dir))
  const text = ref('')
  const filters = ref<readonly Filter[]>([])
  let timer: ReturnType<typeof setTimeout> | undefined

  const tree = useReading<Directories | null>(() => loadDirectories(search), null)
  const rows = createRows({
    ask: ({ limit, offset }) =>
      search(
        assetSearch({ directory: directory.value, text: text.value.trim(), filters: filters.value, limit, offset }),
      ),
    transform: (found) => found,
  })
  rows.limit = MOST_SHOWN
  const files = computed(() => rows.results.map(readAsset))

  /** Were the files on screen searched for everywhere? The list changes its looks together with its rows. */
  const isSearching = ref(false)
  /** True once it is known whether the cluster has directories. */
  const isTreeKnown = computed(() => tree.value !== null || Boolean(tree.error))
  const entries = computed(() => (tree.value ? entriesOf(tree.value, directory.value) : []))

  /** Loads the files. `again`: the rows on screen stay until the answer is there. */
  async function find(again: boolean): Promise<void> {
    clearTimeout(timer)
    const typed = text.value.trim()
    const isEverywhere = typed !== '' || filters.value.length > 0
    setWindowTitle(typed ? `Assets · Search: ${typed}` : 'Assets', host)
    if (await rows.load(again, false, again, again)) isSearching.value = isEverywhere
  }
  const searchNow = () => find(false)

  function refresh(): void {
    void tree.load()
    void searchNow()
  }

  watch(
    directory,
    () => {
      if (!route.path.startsWith(address`/${host}/assets`)) return // the page is being left
      text.value = ''
      filters.value = []
      isSearching.value = false
      // Files of one directory never stand under the name of another.
      Object.assign(rows, { results: [], rawResults: [], hits: 0, answered: false, failure: '' })
      void searchNow()
    },
    { immediate: true },
  )
  void tree.load()
  const renew = () => void ((rows.answered || rows.failure) && !rows.busy && find(!rows.failure))
  useEvent('site:online', renew)
  useEvent('window:back', renew)
  onBeforeUnmount(() => {
    clearTimeout(timer)
    rows.stop()
  })

  return {
    host,
    directory,
    text,
    filters,
    tree,
    rows,
    files,
    isSearching,
    entries,
    isTreeKnown,
    /** True while directories are shown, and the way to them. */
    isBrowsing: computed(() => !isSearching.value && tree.value !== null),
    description: computed(() => {
      const place = directoryTitle(directory.value)
      // The line is there from the beginning: the list below it stays where it is.
      if (!isTreeKnown.value || !(rows.answered || rows.failure)) return place
      const count = isSearching.value ? 0 : entries.value.length
      const directories = count > 0 && counted(count, 'directory', 'directories')
      const assets = rows.hits > 0 && `${rows.hits} assets`
      const found = [assets, directories].filter(Boolean).join(' and ')
      if (found) return `${found} in ${place}`
      return rows.answered ? 'No assets found' : place
    }),

    pageOf: (path: string) => address`/${host}/assets/${directoryInAddress(path)}`,
    searchNow,
    showMore: () => void rows.load(false, true),
    refresh,
    type(typed: string): void {
      text.value = typed
      clearTimeout(timer)
      timer = setTimeout(searchNow, SEARCH_AFTER_MS)
    },
    toggle(filter: Filter): void {
      filters.value = toggleFilter(filters.value, filter)
      void searchNow()
    },
  }
}
