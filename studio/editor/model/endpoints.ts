import type { ActionRecord } from './records'

/** The HTTP method of an endpoint's type, such as "GET" for one that ends in "_get". */
export const methodOf = (type: string): string => type.slice(type.lastIndexOf('_') + 1).toUpperCase()

/** An endpoint's own path, or the text that is wired into it. */
export function pathOf({ event, in_pins }: ActionRecord, blocks: ReadonlyMap<string, ActionRecord>): string {
  const wire = in_pins.find(({ in_id, action_guid }) => in_id === 'uri' && action_guid)
  return String(event || (wire && blocks.get(wire.action_guid!)?.value) || '')
}
