import { clusterNameForHost } from '#libs/cluster-branding'
import { computed, reactive } from 'vue'
import { useChoiceList } from '#core/keys-and-pointer/choice-list'
import { ClusterRest } from '#core/cluster/cluster-rest'
import {
  cacheList,
  desktopCapabilities,
  holdKeyboard,
  lastRoute,
  listClusters,
  listOpenClusters,
  openCluster,
} from '#core/window/desktop'
import { eventhub } from '#core/events/eventhub'
import { Logger } from '#core/events/logger'
import { SessionStore } from '#core/session/session-store'
import {
  blueprintRowsFrom,
  buildSwitcherRows,
  clusterEntryRoute,
  initialSelection,
  looksLikeHost,
  rankBlueprintRows,
  rankClusterRows,
  switchTargets,
  type BlueprintRow,
  type SwitcherRow,
} from './switcher-rows'

const log = new Logger('ClusterSwitcher')

/** The last row, which leads to the sign-in page. */
export const SIGN_IN = { host: '' } as const

export interface SwitcherOptions {
  /** Moves within this page. */
  goTo(path: string): void
  /** Loads the page afresh: another cluster needs another sign-in. */
  load(address: string): void
}

export function createSwitcher({ goTo, load }: SwitcherOptions) {
  const state = reactive({
    open: false,
    query: '',
    isLoaded: false,
    rows: [] as SwitcherRow[],
    blueprintRows: [] as BlueprintRow[],
    openHosts: [] as string[],
  })
  let switching = false
  let releaseKeyboard = () => {}

  const visibleRows = computed(() => rankClusterRows(state.rows, state.query))
  const visibleBlueprints = computed(() => {
    const named = state.blueprintRows.map((row) => ({ ...row, clusterName: clusterNameForHost(row.host, state.rows) }))
    return rankBlueprintRows(named, state.query)
  })
  const targets = computed(() => switchTargets(visibleRows.value))
  const list = useChoiceList<SwitcherRow | BlueprintRow | typeof SIGN_IN>({
    rows: () => [...visibleRows.value, ...visibleBlueprints.value, SIGN_IN],
    keyOf: (row) => ('guid' in row ? row.guid : row.host),
    first() {
      if (!state.isLoaded) return -1
      const row = initialSelection(visibleRows.value, state.query)
      return row < 0 ? visibleRows.value.length : row
    },
    id: 'cluster-switcher',
  })

  async function loadRows(): Promise<SwitcherRow[]> {
    const host = ClusterRest.customHost
    const [clusters, sessions, open] = await Promise.all([listClusters(), SessionStore.list(), listOpenClusters()])
    setOpenHosts(open)
    return (state.rows = buildSwitcherRows(clusters, sessions, host))
  }

  /** The desktop's cache answers a page for the page's own cluster only. */
  async function loadBlueprintRows(): Promise<void> {
    if (!desktopCapabilities().backgroundSync) return
    const host = ClusterRest.customHost.toLowerCase()
    const signedIn = (await SessionStore.list()).some((session) => session.host.toLowerCase() === host)
    if (signedIn) state.blueprintRows = blueprintRowsFrom(host, await cacheList(host))
  }

  function setOpenHosts(open: readonly { host: string }[]): void {
    state.openHosts = open.map(({ host }) => host.toLowerCase())
  }

  async function show(): Promise<void> {
    if (state.open) return
    list.mark()
    Object.assign(state, { open: true, query: '', isLoaded: false })
    releaseKeyboard = holdKeyboard('cluster-switcher')
    loadBlueprintRows().catch(() => log.warn('could not load cached blueprints for the switcher'))
    await loadRows()
    state.isLoaded = true
  }

  function close(): void {
    Object.assign(state, { open: false, query: '' })
    releaseKeyboard()
  }

  function activateRow(row: typeof list.marked, newContext = false): void {
    if (row === SIGN_IN) addCluster()
    else if (row && 'guid' in row) jumpToBlueprint(row)
    else if (row) void switchTo(row.host, newContext)
  }

  async function switchTo(host: string, newContext = false): Promise<void> {
    if (!host || switching) return
    if (!newContext && host.toLowerCase() === ClusterRest.customHost.toLowerCase()) return close()
    switching = true
    try {
      if (newContext) {
        await openCluster(host, location.origin + (clusterEntryRoute(host, await lastRoute(host)) ?? '/'))
        return close()
      }
      if (desktopCapabilities().multiWindow) {
        if (await openCluster(host)) return close()
        log.info(`shell declined to open a window for ${host}, switching in place`)
      }
      const route = clusterEntryRoute(host, await lastRoute(host))
      if (route) load(route)
    } catch {
      log.warn(`Could not switch to ${host}`)
    } finally {
      switching = false
    }
  }

  function jumpToBlueprint({ host, guid }: BlueprintRow): void {
    if (switching) return
    close()
    goTo(`/${host}/blueprints/view/${encodeURIComponent(guid)}`)
  }

  /** Switches to the n-th other cluster: of the list as it is shown, or of all while it is closed. */
  async function jumpTo(index: number): Promise<void> {
    const row = (state.open ? targets.value : switchTargets(await loadRows()))[index]
    if (row) await switchTo(row.host)
  }

  function addCluster(): void {
    const host = looksLikeHost(state.query) ? state.query.trim() : ''
    close()
    eventhub.emit('show-login-keep', host)
  }

  return {
    state,
    visibleRows,
    visibleBlueprints,
    targets,
    list,
    show,
    close,
    toggle: () => (state.open ? close() : void show()),
    activateRow,
    jumpTo,
    setOpenHosts,
    dispose: () => releaseKeyboard(),
  }
}
