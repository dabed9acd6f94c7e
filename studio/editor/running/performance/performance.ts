import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import { computed, reactive, shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import type { PanelOrder } from './panel-rows'
import { averageTime, performanceSeverity, withTimes, type Baselines, type Severity, type TimedBlock } from './severity'

const log = new Logger('BlueprintView')

/** Knows how long each block took in a run, and whether that is long. */
export function createPerformance({ blocks, cluster }: Pick<Foundation, 'blocks' | 'cluster'>) {
  const simulationTimesByActionGuids = shallowRef<readonly TimedBlock[]>([])
  const actionTypeStats = shallowRef<Baselines | null>(null)
  const showSimulationPerformance = shallowRef(false)
  const panelOrder: PanelOrder = reactive({ filter: '', sort: 'time', isRising: false })
  let isLoading = false

  /** The rating of each block. It follows the times and baselines by itself. */
  const severities = computed((): ReadonlyMap<string, Severity> => {
    const list = simulationTimesByActionGuids.value
    const known = { stats: actionTypeStats.value, runAverage: averageTime(list) }
    const rate = ({ guid, time }: TimedBlock) =>
      performanceSeverity({ ...known, time, type: blocks.records.get(guid)?.type ?? '' })
    return new Map(list.map((timed) => [timed.guid, rate(timed)]))
  })

  async function loadPerformanceBaselines(): Promise<void> {
    if (isLoading) return
    isLoading = true
    try {
      const answer = await cluster.request('POST', 'blueprintactions/performance-baselines')
      const stats = isObject(answer) ? answer.action_type_stats : null
      actionTypeStats.value = isObject(stats) ? (stats as Baselines) : {}
    } catch (error) {
      log.warn('Failed to load performance baselines, falling back to relative coloring', messageOf(error))
      actionTypeStats.value = null
    }
    isLoading = false
  }

  return {
    simulationTimesByActionGuids,
    actionTypeStats,
    severities,
    loadPerformanceBaselines,
    showSimulationPerformance,
    panelOrder,

    addTimes(times: Iterable<readonly [guid: string, ms: number]>): void {
      simulationTimesByActionGuids.value = withTimes(simulationTimesByActionGuids.value, times)
    },
    forgetTimes: (): void => void (simulationTimesByActionGuids.value = []),

    toggleSimulationPerformance(): void {
      showSimulationPerformance.value = !showSimulationPerformance.value
      if (showSimulationPerformance.value) void loadPerformanceBaselines()
    },
  }
}

export type Performance = ReturnType<typeof createPerformance>
