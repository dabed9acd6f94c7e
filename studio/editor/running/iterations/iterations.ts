import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { shallowReactive, shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import type { Performance } from '../performance/performance'
import { readFlow, type BlockRun, type RunPath, type ValueSet } from '../values/run-records'
import { isInside, type Layer, type ShownValues } from '../values/shown-values'
import { splitValueSet } from '../values/value-sets'

export interface IterationsOptions extends Pick<Foundation, 'cluster' | 'notify'> {
  values: ShownValues
  performance: Pick<Performance, 'addTimes'>
}

const log = new Logger('BlueprintAction')

/** The path of the flow in which an iteration began. */
const outerPath = (path: string): string => path.split('.').slice(0, -1).join('.')

const timesOf = (blocks: ReadonlyMap<string, BlockRun>) =>
  [...blocks].flatMap(([guid, { time }]) => (time ? [[guid, time] as const] : []))

/** Shows the values of a run on the blocks, and for each loop those of one iteration. */
export function createIterations({ cluster, notify, values, performance }: IterationsOptions) {
  /** The index of the iteration that each loop shows, by the loop's guid. */
  const places = shallowReactive(new Map<string, number>())
  const paths = new Map<string, string>()
  /** The guid of the loop for which the dialog offers iterations. */
  const choosing = shallowRef('')
  /** The last request for each loop, to recognize outdated answers. */
  const asked = new Map<string, object>()

  type More = Omit<Layer, 'blocks' | 'flow'>
  const layerOf = (set: ValueSet, flow: readonly string[], more: More, parent = ''): Layer => ({
    ...more,
    flow: new Set(flow),
    blocks: splitValueSet(set, parent),
  })

  /** Shows the first iteration of each loop in a new layer. */
  function openLoops(layer: Layer): void {
    for (const [guid, { iterations }] of layer.blocks) {
      if (iterations?.length && !isInside(layer, guid)) void getSimulationData(guid, 0)
    }
  }

  async function getSimulationData(loop: string, place: number, withSubFlows = false): Promise<void> {
    const { iterations, loopLayer: outer } = values.known.get(loop) ?? {}
    const iteration = iterations?.[place]
    if (!outer?.session || !iteration) return
    const question = {}
    asked.set(loop, question)
    const { session, precompiled } = outer
    try {
      const answer = await cluster.request('POST', 'blueprints/simulating/data', {
        query: { include_foreach: withSubFlows ? 'yes' : 'no' },
        body: { inject: true, session, key: iteration.path },
      })
      // The answer is outdated: another iteration was chosen since, or the loop shows another run.
      if (asked.get(loop) !== question || !values.has(outer)) return
      const { flow, values: found } = readFlow(answer)
      const set = { ...found, ...iteration.values }
      const layer = layerOf(set, flow, { session, precompiled, loop, outer }, outerPath(iteration.path))
      values.show({ ...layer, loop })
      places.set(loop, place)
      paths.set(loop, iteration.path)
      performance.addTimes(timesOf(layer.blocks))
      openLoops(layer)
    } catch (error) {
      log.error('Could not load an iteration:', messageOf(error))
      if (asked.get(loop) === question && values.has(outer))
        notify({
          text: 'The values of this iteration could not be loaded. The ones before are still shown.',
          tone: 'red',
        })
    }
  }

  function forget(): void {
    for (const map of [places, paths, asked]) map.clear()
    choosing.value = ''
  }

  return {
    choosing,
    places,
    getSimulationData,
    /** The path of the iteration that a loop shows. */
    pathOf: (loop: string): string => paths.get(loop) ?? '',

    draw(found: readonly RunPath[]): void {
      forget()
      const layers = found.map(({ values: set, flow, session, precompiled }) =>
        layerOf(set, flow, { session, precompiled: new Set(precompiled) }),
      )
      values.begin(layers)
      performance.addTimes(layers.flatMap(({ blocks }) => timesOf(blocks)))
      layers.forEach(openLoops)
    },

    /** Shows one iteration of another window's run. */
    join(session: string, guid: string, path: string): void {
      const blocks = new Map([[guid, { values: new Map(), iterations: [{ path }] }]])
      values.begin([{ blocks, flow: new Set(), session, precompiled: new Set() }])
      void getSimulationData(guid, 0, true)
    },

    clear(): void {
      forget()
      values.clear()
    },
  }
}
