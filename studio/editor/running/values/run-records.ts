import { isObject } from '#libs/values'

/** Values of blocks, by keys that name the block and pin. `splitValueSet` reads them. */
export type ValueSet = Readonly<Record<string, unknown>>

/** One iteration of a loop. Its values are asked for by its path. */
export interface Iteration {
  readonly index?: unknown
  readonly path: string
  /** Values that tell it from other iterations. */
  readonly values?: ValueSet
}

/** The results of a run for one block. They are kept beside the block's record, which no run changes. */
export interface BlockRun {
  /** Values by the id of the out-pin. */
  readonly values: ReadonlyMap<string, unknown>
  /** The block's duration, in milliseconds. */
  readonly time?: number
  readonly iterations?: readonly Iteration[]
}

/** One path that a run took from its start block. */
export interface RunPath {
  readonly session: string
  /** Keys of values that were worked out before the run. */
  readonly precompiled: readonly string[]
  /** The duration of the run, in milliseconds. */
  readonly time: number
  readonly flow: readonly string[]
  readonly values: ValueSet
}

const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.map(String) : [])
const setOf = (values: unknown): ValueSet => (isObject(values) ? values : {})

/** Reads the answer to a request for an iteration. */
export function readFlow(answer: unknown): Pick<RunPath, 'flow' | 'values'> {
  if (!isObject(answer)) throw new Error('The cluster sent no values')
  return { flow: textsOf(answer.flow), values: setOf(answer.values) }
}

/** Reads the answer to a run. */
export function readResult(answer: unknown): { paths: RunPath[]; note: string | null } {
  if (!isObject(answer) || !Array.isArray(answer.paths)) throw new Error('The cluster sent no result')
  const paths = answer.paths.filter(isObject).map((path) => ({
    session: path.simulation_id ? String(path.simulation_id) : '',
    precompiled: textsOf(path.precompiled),
    time: Number(path.execution_time) || 0,
    ...readFlow(path),
  }))
  return { paths, note: answer.side_effects_note ? String(answer.side_effects_note) : null }
}

/** The key under which the cluster keeps a value that was too large to send; null for other values. */
export const keptKey = (value: unknown): string | null =>
  isObject(value) && value.bp_internal_values === true && value.bp_value_key ? String(value.bp_value_key) : null
