import type { Row } from '#components/format/row'

/** The places in a block where a text may be found, with their names. */
const PLACES: readonly (readonly [path: string, label: string])[] = [
  ['_meta.guid', 'guid'],
  ['event', 'event'],
  ['type', 'type'],
  ['value', 'value'],
  ['default_value', 'value'],
  ['label', 'label'],
  ['outlet', 'outlet'],
  ['template_guid', 'template'],
  ['blueprint_guid', 'blueprint'],
  ['bp_field', 'field'],
  ['system_setting_key', 'setting'],
  ['function.event', 'function'],
  ['function._meta.guid', 'function'],
  ['fields', 'fields'],
  ['scopes', 'scopes'],
  ['storages', 'storage'],
  ['styling.key', 'styling'],
  ['bp_fields.field', 'fields'],
  ['l10n.url', 'l10n'],
  ['out_pins.action_guid', 'out pin'],
  ['in_pins.action_guid', 'in pin'],
  ['original_event', 'event'],
  ['redis_key', 'cache key'],
  ['custom_pins.state', 'pin'],
]

/** All values at a path that may lead through lists. */
const valuesAt = (block: Row, path: string): unknown[] =>
  path
    .split('.')
    .reduce<unknown[]>((found, key) => found.flatMap((value) => (value as Row | null | undefined)?.[key]), [block])

/** The places of a block that hold the words, which are in small letters. */
export function matchingOn(block: Row, words: string): readonly string[] {
  const holds = (value: unknown) => typeof value === 'string' && value.toLowerCase().includes(words)
  const found = PLACES.filter(([path]) => words && valuesAt(block, path).some(holds))
  return [...new Set(found.map(([, label]) => label))]
}
