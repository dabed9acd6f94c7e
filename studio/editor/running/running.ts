import { Auth } from '#core/session/auth'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { askToLeave } from '#core/dialogs/question'
import { LEAVING, type LeavingReason } from '#libs/leaving'
import { computed, defineAsyncComponent, shallowRef, watch } from 'vue'
import type { Canvas } from '../canvas/canvas'
import type { Drafts } from '../edits/drafts/drafts'
import type { Foundation } from '../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import type { SettingLine } from '../model/setting-lines'
import type { Pickers } from '../pickers/pickers'
import type { Wiring } from '../canvas/wiring/wiring'
import { formattedTime } from './iterations/iteration-texts'
import { createIterations } from './iterations/iterations'
import { createOpenValue } from './open-value'
import { createPaintRun } from './paint-run'
import { createPerformance } from './performance/performance'
import { createRun } from './run'
import { checkReturns, type Checked } from './self-check'
import { EXECUTION_MODES } from './settings/execution-modes'
import { createRunSettings } from './settings/run-settings'
import type { RunPath } from './values/run-records'
import { createShownValues } from './values/shown-values'
import { ranThrough } from './values/value-sets'

export type RunningOptions = Foundation & {
  canvas: Pick<Canvas, 'overlays' | 'scene' | 'stage' | 'thinning' | 'wires' | 'focusAction'>
  drafts: Pick<Drafts, 'drain'>
  popups: Pick<Pickers, 'table' | 'togglePopup'>
  wiring: Pick<Wiring, 'clearHighlight'>
}

/** Clusters for tests, on which the results of return blocks are compared with the expected ones. */
const CHECKING = ['localhost', import.meta.env.VITE_TEST_CLUSTER]

const POPUPS = {
  simulationsettings: defineAsyncComponent(() => import('./settings/SimulationSettings.vue')),
  usersimulation: defineAsyncComponent(() => import('./settings/UserSimulationSelector.vue')),
}

/** The room that runs the blueprint and shows the results. */
export function createRunning(options: RunningOptions) {
  const { blocks, canvas, panels, popups, state, isReadOnly, wiring } = options
  const lifetime = createLifetime()
  const values = createShownValues()
  const performance = createPerformance(options)
  const runSettings = createRunSettings({ ...options, storage: localStorage })
  const iterations = createIterations({ ...options, values, performance })
  const checked = shallowRef<ReadonlyMap<string, Checked>>(new Map())

  function draw(paths: readonly RunPath[]): void {
    wiring.clearHighlight()
    iterations.draw(paths)
    if (!paths.length || !CHECKING.includes(ClusterRest.customHost)) return
    const ran = ranThrough(paths.flatMap(({ flow }) => flow))
    checked.value = new Map([...checked.value, ...checkReturns(blocks.records.values(), ran, paths[0]!.values)])
  }

  const engine = createRun({
    ...options,
    runSettings,
    performance,
    draw,
    clear: iterations.clear,
    clock: () => globalThis.performance.now(),
  })
  const { run } = engine
  const openWindow = (address: string, name: string, features: string) => window.open(address, name, features)

  const severityOf = (guid: string) => (values.shown.has(guid) ? performance.severities.value.get(guid) : undefined)
  const painted = createPaintRun({ ...options, isShown: () => run.issimulating, lit: values.lit, severityOf })
  lifetime.own(painted.dispose)
  lifetime.own(watch(() => [run.issimulating, run.simulateRunning, performance.severities.value], painted.changed))

  // The component that draws values is loaded before the run has any.
  lifetime.own(
    watch(
      () => run.issimulating,
      () => void import('./BlockRun.vue'),
    ),
  )

  /** Follows a run into a function on this blueprint, if the window's address names one. */
  function follow(): void {
    const query = new URLSearchParams(location.search)
    const [session, path, guid] = ['simsession', 'simpath', 'simguid'].map((name) => query.get(name) ?? '')
    if (!session || !path) return
    engine.join(session)
    iterations.join(session, guid!, path)
  }
  const stopWaiting = watch(
    () => Boolean(state.blueprint) && !state.isLoading && !state.loadError,
    (isHere) => {
      if (!isHere) return
      stopWaiting()
      runSettings.getSimLocal()
      follow()
    },
  )
  lifetime.own(stopWaiting)

  /**
   * Asks before the page is left during a live run, whose effects nothing would show later. If work would be lost too,
   * that question comes instead.
   */
  function beforeUnload(event: BeforeUnloadEvent): void {
    if (!run.isBeyondRecall || event.defaultPrevented) return
    event.preventDefault()
    event.returnValue = 'live-run' satisfies LeavingReason
  }
  lifetime.listen(window, 'beforeunload', beforeUnload)
  async function mayLeave(): Promise<boolean> {
    const { text, title } = LEAVING['live-run']
    return !run.isBeyondRecall || askToLeave(text, title)
  }

  Object.assign(popups.table, POPUPS)

  const isOffered = () => Boolean(state.blueprint) && !isReadOnly.value
  panels.push(
    {
      component: defineAsyncComponent(() => import('./SimulationBar.vue')),
      shown: () => isOffered() && run.issimulating,
    },
    {
      component: defineAsyncComponent(() => import('./performance/PerformancePanel.vue')),
      shown: () => isOffered() && performance.showSimulationPerformance.value,
    },
    {
      component: defineAsyncComponent(() => import('./iterations/IterationChooser.vue')),
      shown: () => iterations.choosing.value,
    },
  )

  const { simulate, startSimulating, stopSimulating, restartSimulating, replayTrafficEvent } = engine
  const { choosing, places, getSimulationData } = iterations

  return {
    run,
    simulate,
    startSimulating,
    stopSimulating,
    restartSimulating,
    replayTrafficEvent,
    mayLeave,
    ...runSettings,
    ...performance,
    choosing,
    places,
    getSimulationData,
    checked,
    ...createOpenValue({ ...options, values, openWindow }),
    /** The values that each block shows, by its guid. */
    shownValues: values.shown,
    /** The modes of execution that this user may choose. */
    modes: computed(() =>
      EXECUTION_MODES.filter(({ isLive }) => !isLive || Auth.hasAccessTo('blueprints_allow_run_prod_button')),
    ),

    /** Shows the start block with its test values. */
    viewSimData(): void {
      const start = engine.startBlock()
      if (!start) return
      canvas.focusAction(start._meta.guid)
      popups.togglePopup(start._meta.guid, { type: 'simulationsettings', open: true })
    },

    /** Whether a test found the expected value in every pin of this return block. */
    isAsExpected: (guid: string): boolean => checked.value.get(guid)?.isAll === true,
    /** The line for choosing a user, with the name of the chosen one. */
    withUser(line: SettingLine): SettingLine {
      const user = runSettings.settings.simulatingUser
      if (!user || !line.tap || !('popup' in line.tap) || line.tap.popup !== 'usersimulation') return line
      const name = [user.firstname, user.lastname].filter(Boolean).join(' ')
      return { ...line, isLabel: undefined, text: name || user.username || '' }
    },
    timeOf: (guid: string): string => formattedTime(values.shown.get(guid)?.time),
    /** Classes for a block's element. */
    marksOf(guid: string) {
      const severity = severityOf(guid)
      return { [`perf-${severity}`]: severity, 'is-run': values.shown.has(guid) }
    },

    /** Parameters for the address of another window, so that it follows the run into a function there. */
    handOver: (guid: string, target: string): Record<string, string> =>
      run.simulatingSessionId
        ? { simguid: target, simsession: run.simulatingSessionId, simpath: iterations.pathOf(guid) }
        : {},
    dispose: lifetime.dispose,
  }
}

export type Running = ReturnType<typeof createRunning>
