import { isObject, textOf } from '#libs/values'
import type { ActionRecord } from '../../model/records'

/** A block to which another one refers, on this blueprint or another. */
export interface Reference {
  readonly guid: string
  readonly blueprint_guid?: string
}

const USES = '_use_reference'

/** Reads a reference. It names the block in its `_meta`, or in older records in a field of its own. */
function read(reference: unknown): Reference | null {
  if (!isObject(reference)) return null
  const guid = textOf(isObject(reference._meta) ? reference._meta.guid : reference.action_guid)
  return guid ? { guid, blueprint_guid: textOf(reference.blueprint_guid) || undefined } : null
}

/** The block to which this one refers: the function that it calls, the page it opens, the value it repeats. */
export function referenceOf(block: ActionRecord, blocks: Iterable<ActionRecord>): Reference | null {
  const { function: called, api, modal, page, component, type, value } = block
  const named = [called, api, modal, page, component].find(isObject)
  if (named) return read(named)
  if (!type.endsWith(USES) || !value) return null
  const defines = type.replace(USES, '_define_reference')
  const [source] = [...blocks].filter((other) => other.type === defines && other.value === value)
  return source ? { guid: source._meta.guid } : null
}
