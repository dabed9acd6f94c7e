import { isObject, textOf } from '#libs/values'
import type { ActionRecord } from '../../model/records'

/** A block that another one names, here or on another blueprint. */
export interface Reference {
  readonly guid: string
  readonly blueprint_guid?: string
}

const USES = '_use_reference'

/** Records name the block in their `_meta`; older ones in a field of their own. */
function read(reference: unknown): Reference | null {
  if (!isObject(reference)) return null
  const guid = textOf(isObject(reference._meta) ? reference._meta.guid : reference.action_guid)
  return guid ? { guid, blueprint_guid: textOf(reference.blueprint_guid) || undefined } : null
}

/** What a block stands for: the function that it calls, the page that it opens, the value that it repeats. */
export function referenceOf(block: ActionRecord, blocks: Iterable<ActionRecord>): Reference | null {
  const { function: called, api, modal, page, component, type, value } = block
  const named = [called, api, modal, page, component].find(isObject)
  if (named) return read(named)
  if (!type.endsWith(USES) || !value) return null
  const defines = type.replace(USES, '_define_reference')
  const [source] = [...blocks].filter((other) => other.type === defines && other.value === value)
  return source ? { guid: source._meta.guid } : null
}
