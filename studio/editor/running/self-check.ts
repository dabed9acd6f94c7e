import { Logger } from '#core/events/logger'
import { jsonIn } from '#libs/values'
import type { ActionRecord, PinEntry } from '../model/records'
import type { ValueSet } from './values/run-records'
import { PIN } from './values/value-sets'

const UNREADABLE = '[unreadable]'
const AS_JSON = new Set(['object', 'array', 'mutations', 'storage', 'storages'])

const log = new Logger('BlueprintView')

/** The value that a pin's description stands for, by the pin's type. */
function expectedValue(text: string, type = ''): unknown {
  if (['flow', 'value', 'date'].includes(type)) return text
  if (type === 'condition') return text === 'true'
  if (type === 'number') return Number(text)
  return jsonIn(text, AS_JSON.has(type) ? UNREADABLE : null)
}

function isMatch(actual: unknown, text: string, type?: string): boolean {
  if (actual === null && text === 'null') return true
  const [expected, came] = [expectedValue(text, type), actual].map((value) => JSON.stringify(value))
  log.info(`[compare test]${expected} === ${came}`)
  return expected === came
}

export interface Checked {
  /** Ids of the in-pins whose value equals their description. */
  readonly pins: ReadonlySet<string>
  /** Whether this is true for all in-pins except the flow. */
  readonly isAll: boolean
}

/** Compares a function's results with the expected ones, which test clusters have in the pins' descriptions. */
export function checkReturns(blocks: Iterable<ActionRecord>, ran: ReadonlySet<string>, values: ValueSet) {
  const returns = [...blocks].filter(({ type, _meta }) => type === 'function_return' && ran.has(_meta.guid))
  if (!returns.length) log.warn('[compare test] failed to find return block')
  return new Map(
    returns.map(({ _meta, in_pins, custom_pins = [] }): [string, Checked] => {
      const matches = ({ in_id = '', action_guid, out_id, type }: PinEntry) => {
        const custom = custom_pins.find(({ id }) => id === in_id)
        const expected = String(custom?.description ?? custom?.id ?? in_id)
        return isMatch(values[`${action_guid}${PIN}${out_id}`], expected, type)
      }
      const pins = new Set(in_pins.filter(matches).map(({ in_id }) => String(in_id)))
      return [_meta.guid, { pins, isAll: pins.size === in_pins.length - 1 }]
    }),
  )
}
