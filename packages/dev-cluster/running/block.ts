// What a block sees of a run. The tables in `values` and `steps` say what each type does with it.

import type { Unit } from './program'
import type { Turns } from './turns'
import type { World } from './world'

/** The values at the out-pins of a block, by pin. */
export type Outputs = Readonly<Record<string, unknown>>

/** A function to call, as it comes into an `execute_function` pin. */
export interface FunctionValue {
  guid: string
  /** The values that every call gets beside its own. */
  given: Outputs
}

export interface BlockView {
  readonly unit: Unit
  readonly world: World
  /** The value that comes into a pin; undefined when nothing is there. */
  read(pin: string): unknown
  /** The values that come into the extra pins of that name, in their order. */
  more(pin: string): unknown[]
  /** The values of all in-pins that something comes into, but for those of the flow. */
  inputs(): Outputs
}

export interface StepView extends BlockView {
  readonly turns: Turns
  /** Runs a function and answers what it returns; `shown` tells its runs apart in a list. */
  call(called: FunctionValue, pins: Outputs, shown?: unknown): Promise<Outputs>
  /** Ends this flow, which answers with these. */
  end(returned: Outputs): void
}

/** A failure that the blueprint's author can mend. */
export class Fault extends Error {}

/** Works out the out-pins of a block that only gives values. */
export type Values = (block: BlockView) => Outputs

/** Does the work of a block in the flow. The flow goes on by its first way out, unless the answer is another `Way`. */
export type Step = (block: StepView) => Outputs | Way | void | Promise<Outputs | Way | void>

/** The out-pins by which a flow goes on; none ends it there. */
export class Way {
  constructor(
    readonly pins: readonly string[],
    readonly outputs: Outputs = {},
  ) {}
}
