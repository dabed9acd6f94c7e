import { isObject } from './search/body'

/** Objects are merged key by key, so that whoever changes one flag keeps the others. */
export function merge(base: object, change: object): object {
  const result: Record<string, unknown> = { ...base }
  for (const [key, value] of Object.entries(change)) {
    const before = result[key]
    result[key] = isObject(before) && isObject(value) ? merge(before, value) : value
  }
  return result
}
