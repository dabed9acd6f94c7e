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

/** The clusters on which return blocks are compared with what they should give. */
const CHECKING = ['localhost', import.meta.env.VITE_TEST_CLUSTER]

const POPUPS = {
  simulationsettings: defineAsyncComponent(() => import('./settings/SimulationSettings.vue')),
  usersimulation: defineAsyncComponent(() => import('./settings/UserSimulationSelector.vue')),
}

/** The room of running the blueprint and looking at what came out. */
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

  // Loads the component that draws the values before the run has any.
  lifetime.own(
    watch(
      () => run.issimulating,
      () => void import('./BlockRun.vue'),
    ),
  )

  /** The address of a window that follows a run into a function says which run that is. */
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

  /** Nothing shows the operator later what it did. Work that would be lost is the better reason. */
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
    /** What each block shows of the run, by guid. */
    shownValues: values.shown,
    /** The ways to run that this user may choose from. */
    modes: computed(() =>
      EXECUTION_MODES.filter(({ isLive }) => !isLive || Auth.hasAccessTo('blueprints_allow_run_prod_button')),
    ),

    /** The start block and its test values. */
    viewSimData(): void {
      const start = engine.startBlock()
      if (!start) return
      canvas.focusAction(start._meta.guid)
      popups.togglePopup(start._meta.guid, { type: 'simulationsettings', open: true })
    },

    /** A test found in every pin of this return block what should be there. */
    isAsExpected: (guid: string): boolean => checked.value.get(guid)?.isAll === true,
    /** The line that asks for the user to run as names the one that was chosen. */
    withUser(line: SettingLine): SettingLine {
      const user = runSettings.settings.simulatingUser
      if (!user || !line.tap || !('popup' in line.tap) || line.tap.popup !== 'usersimulation') return line
      const name = [user.firstname, user.lastname].filter(Boolean).join(' ')
      return { ...line, isLabel: undefined, text: name || user.username || '' }
    },
    timeOf: (guid: string): string => formattedTime(values.shown.get(guid)?.time),
    /** Classes of a block's element. */
    marksOf(guid: string) {
      const severity = severityOf(guid)
      return { [`perf-${severity}`]: severity, 'is-run': values.shown.has(guid) }
    },

    /** What a window needs to follow the run into a function that lies elsewhere. */
    handOver: (guid: string, target: string): Record<string, string> =>
      run.simulatingSessionId
        ? { simguid: target, simsession: run.simulatingSessionId, simpath: iterations.pathOf(guid) }
        : {},
    dispose: lifetime.dispose,
  }
}

export type Running = ReturnType<typeof createRunning>
