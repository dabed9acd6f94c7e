// Runs blueprints. From its start a run follows the flow wires; a block that only gives values is worked out when the
// first pin asks for it. Every loop and every call runs a flow of its own, which a studio asks for by its path.

import { ApiError } from '../errors'
import { Fault, Way, type BlockView, type FunctionValue, type Outputs, type Step } from './block'
import type { Program, Unit } from './program'
import { played, samplesOf } from './samples'
import { STEPS } from './steps'
import type { Turns } from './turns'
import { VALUES } from './values'
import type { World } from './world'

interface Entry {
  outputs: Outputs
  /** Milliseconds, without what others took. */
  time: number
  /** The blocks that it read. */
  sources: readonly string[]
  /** Worked out once for the whole run. */
  constant?: boolean
  /** The round in which the outputs were worked out. In a later one they may be out of date. */
  round?: number
}

/** One way through blocks: the run itself, one iteration of a loop, or one call. */
export interface Flow {
  /** "0.3" is the fourth flow that began inside the first one. */
  path: string
  outer?: Flow
  blocks: Map<string, Entry>
  /** "<from>_<to>" of every wire that was followed or read. */
  wires: Set<string>
  /** The flows inside this one, by the block that ran them. */
  inner: Map<string, { path: string; start: string; shown: unknown }[]>
  /** The failure that stopped the flow before its end. */
  fault?: string
}

interface OpenFlow extends Flow {
  depth: number
  begun: number
  round: number
  ended: boolean
  returned: Outputs
}

const DEEPEST = 200
/** The most flows that are kept. Further ones run all the same, but cannot be looked into. */
const MOST_KEPT = 20_000

export function createInterpreter({ program, world, turns }: { program: Program; world: World; turns: Turns }) {
  const flows = new Map<string, Flow>()
  const constants = new Map<string, Entry>()
  const working = new Set<string>()

  function open(path: string, outer?: OpenFlow): OpenFlow {
    const empty = { blocks: new Map(), wires: new Set<string>(), inner: new Map() }
    const state = { depth: (outer?.depth ?? 0) + 1, begun: 0, round: 0, ended: false, returned: {} }
    return { path, outer, ...empty, ...state }
  }

  /** Lets a block look at its pins, and measures it without what it reads. */
  function watch(flow: OpenFlow, unit: Unit) {
    const began = performance.now()
    const waited = turns.waited
    const seen = { constant: true, sources: new Set<string>(), elsewhere: 0 }

    function read(pin: string): unknown {
      const { action_guid, out_id = '', value } = unit.inputs.get(pin) ?? {}
      const source = action_guid ? program(action_guid) : undefined
      if (!source) return action_guid ? undefined : value
      const asked = performance.now()
      const entry = entryOf(flow, source)
      seen.elsewhere += performance.now() - asked
      seen.constant &&= entry?.constant === true
      if (!entry) return undefined
      seen.sources.add(source.guid)
      flow.wires.add(`${source.guid}_${unit.guid}`)
      // Without an out-pin for its error a value can't be had at all.
      const isLost = !source.runs && 'error' in entry.outputs && !source.type.out_pins.some(({ id }) => id === 'error')
      if (isLost) throw new Fault(String(entry.outputs.error))
      return entry.outputs[out_id]
    }
    const pins = (isIt: (pin: string) => boolean) => [...unit.inputs.keys()].filter(isIt)
    const view: BlockView = {
      unit,
      read,
      more: (name) =>
        pins((pin) => pin.startsWith(`${name}_extended_`))
          .toSorted()
          .map(read),
      inputs: () => Object.fromEntries(pins((pin) => pin !== 'flow').map((pin) => [pin, read(pin)])),
      // A block that looks beyond its pins may give another value the next time, so it is no constant.
      get world() {
        seen.constant = false
        return world
      },
    }
    const entry = (outputs: Outputs): Entry => ({
      outputs,
      time: performance.now() - began - seen.elsewhere - (turns.waited - waited),
      sources: [...seen.sources],
    })
    return { view, entry, seen }
  }

  function entryOf(flow: OpenFlow, unit: Unit): Entry | undefined {
    if (unit.runs) {
      let at: Flow | undefined = flow
      while (at && !at.blocks.has(unit.guid)) at = at.outer
      return at?.blocks.get(unit.guid)
    }
    const known = flow.blocks.get(unit.guid)
    if (known && (known.constant || known.round === flow.round)) return known
    return constants.has(unit.guid) ? adopt(flow, unit.guid) : workOut(flow, unit)
  }

  /** A constant and all that it was made from belong to every flow that reads it. */
  function adopt(flow: OpenFlow, guid: string): Entry {
    const entry = constants.get(guid)!
    if (flow.blocks.has(guid)) return entry
    flow.blocks.set(guid, entry)
    for (const source of entry.sources) {
      flow.wires.add(`${source}_${guid}`)
      adopt(flow, source)
    }
    return entry
  }

  function workOut(flow: OpenFlow, unit: Unit): Entry {
    if (working.has(unit.guid)) throw new Fault('Its value depends on itself.')
    working.add(unit.guid)
    const { view, entry, seen } = watch(flow, unit)
    let made: Entry
    try {
      const values = VALUES[unit.type.alias_of ?? unit.type.type]
      made = entry(values ? values(view) : played(view))
    } catch (error) {
      made = entry({ error: messageOf(error) })
    } finally {
      working.delete(unit.guid)
    }
    if (seen.constant) constants.set(unit.guid, { ...made, constant: true })
    const own = constants.get(unit.guid) ?? { ...made, round: flow.round }
    flow.blocks.set(unit.guid, own)
    return own
  }

  /** Runs one block and answers the out-pins by which the flow goes on. */
  async function run(flow: OpenFlow, unit: Unit): Promise<readonly string[]> {
    const { view, entry } = watch(flow, unit)
    const step: Step = STEPS[unit.type.alias_of ?? unit.type.type] ?? played
    const able = {
      turns,
      call: (called: FunctionValue, pins: Outputs, shown?: unknown) => call(flow, unit, called, pins, shown),
      end(returned: Outputs) {
        flow.ended = true
        flow.returned = returned
      },
    }
    const again = flow.blocks.has(unit.guid)
    let way: readonly string[] = wayOut(unit)
    let outputs: Outputs = {}
    try {
      // A block that runs shows all that comes into it, whatever it does with it.
      view.inputs()
      const made = (await step(Object.assign(view, able))) ?? {}
      if (made instanceof Way) way = made.pins
      outputs = made instanceof Way ? made.outputs : made
    } catch (error) {
      if (error instanceof ApiError) throw error
      const pin = unit.type.out_pins.find(({ id }) => id === 'error' || id.endsWith('_error'))
      outputs = { [pin?.id ?? 'error']: messageOf(error) }
      // With an out-pin for errors the blueprint decides what to do; without one the flow ends here.
      if (!pin) {
        way = []
        flow.fault = messageOf(error)
        world.log(unit.blueprint, `${unit.type.text}: ${flow.fault}`)
      }
    }
    flow.blocks.set(unit.guid, entry(outputs))
    if (again || Object.keys(outputs).length > 0) flow.round++
    return way
  }

  async function follow(flow: OpenFlow, start: Unit, outputs: Outputs): Promise<void> {
    flow.blocks.set(start.guid, { outputs, time: 0, sources: [] })
    const waiting = behind(flow, start, wayOut(start))
    for (let unit = waiting.shift(); unit && !flow.ended; unit = waiting.shift()) {
      await turns.next()
      waiting.unshift(...behind(flow, unit, await run(flow, unit)))
    }
  }

  function behind(flow: OpenFlow, unit: Unit, way: readonly string[]): Unit[] {
    const wires = (unit.fields.out_pins ?? []).filter(({ out_id = '' }) => way.includes(out_id))
    return wires.flatMap(({ action_guid = '' }) => {
      const next = program(action_guid)
      if (!next) return []
      flow.wires.add(`${unit.guid}_${next.guid}`)
      return [next]
    })
  }

  async function call(flow: OpenFlow, unit: Unit, called: FunctionValue, pins: Outputs, shown?: unknown) {
    const start = program(called.guid)
    if (!start) throw new Fault('The function no longer exists.')
    if (flow.depth > DEEPEST) throw new Fault(`Functions call each other more than ${DEEPEST} times deep.`)
    const inner = open(`${flow.path}.${flow.begun++}`, flow)
    if (flows.size < MOST_KEPT) {
      flows.set(inner.path, inner)
      const others = flow.inner.get(unit.guid) ?? []
      others.push({ path: inner.path, start: start.guid, shown })
      flow.inner.set(unit.guid, others)
    }
    await follow(inner, start, { ...called.given, ...pins })
    return inner.returned
  }

  return {
    /** All flows by their path, those inside others included. */
    flows: flows as ReadonlyMap<string, Flow>,
    /** The keys of the values that were worked out once for the whole run. */
    constants: () =>
      [...constants].flatMap(([guid, { outputs }]) => Object.keys(outputs).map((pin) => `${guid}_pin_out_${pin}`)),
    /** Runs what follows a block, whose out-pins hold `given`; an event brings the rest itself. */
    async start(unit: Unit, given: Outputs): Promise<Flow> {
      const flow = open(String(flows.size))
      flows.set(flow.path, flow)
      await follow(flow, unit, { ...samplesOf(unit, world), ...given })
      return flow
    },
  }
}

const wayOut = ({ type }: Unit): string[] => {
  const flow = type.out_pins.find((pin) => pin.type === 'flow')
  return flow ? [flow.id] : []
}

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
