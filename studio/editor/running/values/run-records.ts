import { isObject } from '#libs/values'

/** What came out of blocks, by keys that say where: see `splitValueSet`. */
export type ValueSet = Readonly<Record<string, unknown>>

/** One round of a loop. Its values are asked for by its path. */
export interface Iteration {
  readonly index?: unknown
  readonly path: string
  /** What tells it from the others. */
  readonly values?: ValueSet
}

/** What a run left at one block. It lies beside the block's record, which no run changes. */
export interface BlockRun {
  /** By the id of the out-pin. */
  readonly values: ReadonlyMap<string, unknown>
  /** In milliseconds. */
  readonly time?: number
  readonly iterations?: readonly Iteration[]
}

/** One way that a run took from its start block. */
export interface RunPath {
  readonly session: string
  /** Value keys of what was worked out before the run. */
  readonly precompiled: readonly string[]
  /** In milliseconds. */
  readonly time: number
  readonly flow: readonly string[]
  readonly values: ValueSet
}

const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.map(String) : [])
const setOf = (values: unknown): ValueSet => (isObject(values) ? values : {})

/** The answer to one iteration's path. */
export function readFlow(answer: unknown): Pick<RunPath, 'flow' | 'values'> {
  if (!isObject(answer)) throw new Error('The cluster sent no values')
  return { flow: textsOf(answer.flow), values: setOf(answer.values) }
}

/** The answer to a run. */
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

/** A value too large to send: the cluster keeps it under this key. */
export const keptKey = (value: unknown): string | null =>
  isObject(value) && value.bp_internal_values === true && value.bp_value_key ? String(value.bp_value_key) : null
