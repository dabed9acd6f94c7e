import { Logger } from '#core/events/logger'
import type { ActionRecord, PinEntry } from '../model/records'
import type { ValueSet } from './values/run-records'
import { PIN } from './values/value-sets'

const UNREADABLE = '[unreadable]'
const AS_JSON = new Set(['object', 'array', 'mutations', 'storage', 'storages'])

const log = new Logger('BlueprintView')

function parsed(text: string, otherwise: unknown): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return otherwise
  }
}

/** What the text of a return pin's description means for a pin of that type. */
function expectedValue(text: string, type = ''): unknown {
  if (['flow', 'value', 'date'].includes(type)) return text
  if (type === 'condition') return text === 'true'
  if (type === 'number') return Number(text)
  return parsed(text, AS_JSON.has(type) ? UNREADABLE : null)
}

function isMatch(actual: unknown, text: string, type?: string): boolean {
  if (actual === null && text === 'null') return true
  const [expected, came] = [expectedValue(text, type), actual].map((value) => JSON.stringify(value))
  log.info(`[compare test]${expected} === ${came}`)
  return expected === came
}

export interface Checked {
  /** In-pins whose value is what their description says. */
  readonly pins: ReadonlySet<string>
  /** All but the flow. */
  readonly isAll: boolean
}

/** On test clusters a function's return block says what should come out, in the descriptions of its pins. */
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
