import { tellWindows } from '#core/blueprints/blueprint-channel'
import { isNoAnswer } from '#core/cluster/cluster-rest'
import { eventhub, useEvent } from '#core/events/eventhub'
import { Logger } from '#core/events/logger'
import { notify } from '#core/notices/notify'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { isObject, messageOf, textOf } from '#libs/values'
import { computed, shallowRef, watch } from 'vue'
import { insisting, reasonOf } from '../form/refusal'
import { address } from '../format/address'
import { guidOf, valueAt } from '../format/row'
import { maskEmail, userDisplayName } from '../format/users'
import type { CellTable } from './cells/cell'
import { createColumns } from './state/columns'
import { createCompletions } from './state/completions'
import { createLeftView, type LeftView, type Place } from './state/left-view'
import { readAddress, writeAddress } from './state/page-address'
import { createPolling } from './state/polling'
import { readPreference, writePreference } from '#core/window/preferences'
import { createRemoval } from './state/removal'
import { createRowActivity } from './state/row-activity'
import { createRowMenu } from './state/row-menu'
import { createRows } from './state/rows'
import { schemaOf, searchBody } from './state/search-body'
import { createSearchBox } from './state/search-box'
import { createSelection } from './state/selection'
import { createSorting } from './state/sorting'
import type { Row, TableProps } from './types'

export interface TableOptions {
  props: Readonly<TableProps>
  /** The cluster that the window works on. */
  host: string
  request(method: string, path: string, options?: { body?: unknown }): Promise<unknown>
  onHits(total: unknown): void
  /** A cell asks the page for its dialog. */
  onOpenResetModal(row: Row): void
}

const SEARCH_AFTER_MS = 250

const log = new Logger('Advanced Table')

/** The table of a list page without its looks. It makes the managers, and hands each what it needs of the others. */
export function createTable({ props, host, request, onHits, onOpenResetModal }: TableOptions) {
  const storageKey = (props.tableKey || props.api || 'table').replaceAll('/', '')
  const textKey = scopedStorageKey(host, `search:${storageKey}:text`)
  const schema = computed(() => props.searchConfig ?? schemaOf(props.columns))
  const shownGuids = computed(() => rows.results.map(guidOf).filter(Boolean))
  const showSettingValue = shallowRef({ guid: '', value: '' })
  /** Do the rows on screen belong to the search in the box? The box may be ahead of them. */
  const isSearched = shallowRef(false)
  let searchTimer: ReturnType<typeof setTimeout> | undefined
  let stopped = false
  let leftView: ReturnType<typeof createLeftView> | undefined
  /** The view that is being brought back. */
  let returning: LeftView | undefined

  const columns = createColumns(props, storageKey)
  const sorting = createSorting(props.defaultSort)
  const box = createSearchBox({ schema: () => schema.value, search: searchNow })
  const completions = createCompletions({ schema: () => schema.value })
  const selection = createSelection({ shown: () => shownGuids.value })
  const activity = createRowActivity({ ask: (body) => request('POST', 'blueprintactions/activity/bulk', { body }) })
  const rows = createRows({
    mapData: props.mapData,
    transform: (loaded) => props.transformResults?.(loaded) ?? loaded,
    ask({ fresh, limit, offset }) {
      const tagNames = box.checkboxTags.map(({ name }) => textOf(name))
      const { sortKey, sortType } = sorting
      const asked = { text: box.text(), tagNames, fresh, limit, offset, sortKey, sortType }
      return request(props.apiMethod || 'POST', props.api, { body: searchBody(asked, schema.value, props) })
    },
  })
  /** The name by which the operator knows a record. */
  function nameOf(guid: string): string {
    const row = rows.results.find((one) => guidOf(one) === guid) ?? {}
    const inFirstColumn = () => textOf(valueAt(row, props.columns[0]!.name)) || userDisplayName(row)
    return (props.nameOf ? props.nameOf(row) : maskEmail(inFirstColumn())) || guid
  }
  const removal = createRemoval({
    remove(guid) {
      const row = props.remove && rows.results.find((one) => guidOf(one) === guid)
      return row ? props.remove!(row) : request('DELETE', props.removeApi + address`${guid}`)
    },
    nameOf,
    removed(guid) {
      rows.drop(guid)
      if (selection.isSelected(guid)) selection.selectResult(guid)
    },
    done() {
      selection.clear()
      void executeSearch(true)
    },
  })
  const menu = createRowMenu({
    props,
    addSearchToken: box.addSearchToken,
    deleteResultRow: removal.deleteResultRow,
  })
  const polling = createPolling({ poll: () => void executeSearch(true, false, true), isBusy: () => rows.busy })

  /**
   * Sends the search. `fresh`: the cluster may not answer from its cache. `silent`: nothing shows that a search is on
   * its way. `whole`: the pages that were loaded stay.
   */
  async function executeSearch(fresh = false, nextPage = false, silent = false, whole = false): Promise<void> {
    clearTimeout(searchTimer)
    searchTimer = undefined
    const text = box.text()
    if (!props.tableKey) writeAddress(text, rows.limit)
    const hasFilter = text !== '' || box.checkboxTags.length > 0
    const reply = await rows.load(fresh, nextPage, silent, whole)
    if (reply) {
      isSearched.value = hasFilter
      writePreference(textKey, text, () => sessionStorage)
      onHits(reply.hits)
    }
    if (props.activitySparklines === true) void activity.loadRowActivity(rows.results)
  }

  function searchNow(): void {
    box.commit()
    void executeSearch()
  }

  function searchSoon(): void {
    clearTimeout(searchTimer)
    searchTimer = setTimeout(executeSearch, SEARCH_AFTER_MS)
  }

  /** Loads the next page, unless the rows on screen belong to another search than the one in the box. */
  function loadMore(): void {
    if (rows.hasMore && !rows.busy && !rows.failure && !searchTimer) void executeSearch(false, true)
  }

  function sortBy(key: string, type: string): void {
    sorting.choose(key, type)
    rows.sort(sorting.sortKey, sorting.sortType)
  }

  const cells: CellTable = {
    host,
    typed: () => box.search_value.trim(),
    isSelected: selection.isSelected,
    hasSelection: () => selection.selected_guids.length > 0,
    secureValue: (guid) => (guid && showSettingValue.value.guid === guid ? showSettingValue.value.value : undefined),
    rowActivityValues: activity.rowActivityValues,
    rowActivityLabel: activity.rowActivityLabel,
    selectResult: selection.selectResult,
    deleteResultRow: removal.deleteResultRow,
    openModal: (value, title) => props.modal?.(value, title),
    openResetModal: onOpenResetModal,
    viewUsergroupUsers: (row) => eventhub.emit('usergroups:view-users', { guid: guidOf(row), name: row.name }),
    selectblueprintTag: box.selectblueprintTag,
    restoreRemovedBlueprint: (guid) =>
      void insisting(() => request('post', 'blueprints/restore', { body: { guid } })).then(
        () => {
          rows.drop(guid)
          // Other windows with the blueprint open still say that it was removed.
          tellWindows({ request }, guid, 'blueprint-restored')
        },
        (error) => {
          const title = `“${nameOf(guid)}” ${isNoAnswer(error) ? 'may not have been' : 'could not be'} restored`
          notify({ title, text: reasonOf(error, 'change'), tone: 'red' })
        },
      ),
    showSecureSettingValue: (guid) =>
      void request('GET', address`_system/system_key_value/${guid}/secure`).then(
        (setting) => (showSettingValue.value = { guid, value: isObject(setting) ? textOf(setting.value) : '' }),
        (error) => {
          log.error(`Can not get the value for this setting due to: (${messageOf(error)})`)
          notify({ title: `The value of “${nameOf(guid)}” could not be read`, text: reasonOf(error), tone: 'red' })
        },
      ),
  }

  const refresh = () => void executeSearch(true)
  useEvent('advanced-table:refresh', refresh)
  /** Reads the rows again, as they may have changed unseen. A search that the operator is making comes first. */
  function renew(): void {
    if (rows.failure) refresh()
    else if (rows.answered && !rows.busy && !searchTimer) void executeSearch(true, false, true, true)
  }
  useEvent('connection:state', (state) => void (state === 'open' && renew()))
  useEvent('window:back', renew)
  // Compared by content: a page that draws itself again often hands over a new list with the same clauses.
  const stopWatching = watch(() => JSON.stringify(props.must), searchSoon)

  return {
    columns,
    sorting,
    box,
    completions,
    selection,
    rows,
    isSearched,
    removal,
    nameOf,
    removeNote: props.removeNote,
    menu,
    cells,
    executeSearch,
    searchNow,
    searchSoon,
    loadMore,
    refresh,

    toggleSort(name: string): void {
      sorting.toggleSort(name)
      void executeSearch()
    },
    // The three answers of the options dialog.
    changeSortingType: (type: string): void => sortBy(sorting.sortKey, type),
    changeSortingKey: (key: string): void => sortBy(key, sorting.sortType),
    setLimit(limit: number): void {
      rows.limit = limit
      searchSoon()
    },

    /** Starts the list. Answers how the operator left it, when the browser's Back has brought it again. */
    async start(): Promise<LeftView | undefined> {
      document.title = `${host} - ${props.title || props.api}`
      leftView = createLeftView(storageKey)
      const left = (returning = leftView.recall())
      if (left?.sort) sorting.choose(left.sort.sortKey, left.sort.sortType)
      box.checkboxTags = left?.tags ?? []
      const { text, limit } = readAddress()
      rows.limit = limit
      box.search_value = (!props.tableKey && text) || readPreference(textKey, () => sessionStorage) || ''
      box.commit()
      await executeSearch()
      const wanted = left?.loaded ?? 0
      const mayGoOn = () => rows.hasMore && !rows.busy && !rows.failure && !rows.moreFailure
      while (rows.rawResults.length < wanted && mayGoOn()) {
        await executeSearch(false, true)
      }
      returning = undefined
      if (props.pollInterval && !stopped) polling.start(props.pollInterval)
      return left
    },

    stop(place?: Place, marked?: string): void {
      const { sortKey, sortType, userHasChangedSort } = sorting
      const sort = userHasChangedSort ? { sortKey, sortType } : null
      // An operator who leaves before the view is all back finds the rest the next time.
      const loaded = Math.max(rows.rawResults.length, returning?.loaded ?? 0)
      const where = { place: place ?? returning?.place, marked: marked ?? returning?.marked }
      leftView?.keep({ sort, tags: box.checkboxTags, loaded, ...where })
      stopped = true
      clearTimeout(searchTimer)
      polling.stop()
      completions.close()
      rows.stop()
      stopWatching()
    },
  }
}

export type DataTable = ReturnType<typeof createTable>
