import { isObject } from '#libs/values'
import type { BlockRun, Iteration, ValueSet } from './run-records'

export const PIN = '_pin_out_'
const LOOP = 'foreach_'
const TIME = 'er_executed_time_'
const RAN = 'er_executed_'
const NOTHING = 'values_filled_'

/** Compares texts by the numbers in them: "2" comes before "10", and "order 2" before "order 10". */
const byNumbers = (one: unknown, other: unknown): number =>
  String(one ?? '').localeCompare(String(other ?? ''), 'en', { numeric: true })

/** The iterations of a loop, ordered by index. One without a path gets that of its parent with its own place. */
function iterationsOf(list: unknown, parent: string): Iteration[] {
  if (!Array.isArray(list)) return []
  return list
    .filter(isObject)
    .toSorted((a, b) => byNumbers(a.index, b.index))
    .map(({ index, path, values }, place) => ({
      index,
      path: path ? String(path) : [parent, place].filter((part) => part !== '').join('.'),
      ...(isObject(values) && { values }),
    }))
}

interface Found {
  values: Map<string, unknown>
  time?: number
  iterations?: Iteration[]
}

/** Sorts a value set by blocks. `parent` is the path of the flow to which the set belongs. */
export function splitValueSet(set: ValueSet, parent = ''): Map<string, BlockRun> {
  const found = new Map<string, Found>()
  const at = (guid: string) => {
    const known: Found = found.get(guid) ?? { values: new Map() }
    found.set(guid, known)
    return known
  }
  for (const [key, value] of Object.entries(set)) {
    const pin = key.indexOf(PIN)
    if (key.startsWith(NOTHING)) continue
    else if (key.startsWith(TIME)) at(key.slice(TIME.length)).time = Number(value) || 0
    else if (key.startsWith(RAN)) at(key.slice(RAN.length))
    else if (key.startsWith(LOOP)) at(key.slice(LOOP.length)).iterations = iterationsOf(value, parent)
    else if (pin > 0) at(key.slice(0, pin)).values.set(key.slice(pin + PIN.length), value)
  }
  return found
}

/** Guids of the blocks through which a run came, read from its wires as "<from>_<to>". */
export const ranThrough = (flow: Iterable<string>): Set<string> => new Set([...flow].flatMap((wire) => wire.split('_')))
