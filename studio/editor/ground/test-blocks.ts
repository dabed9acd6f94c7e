import { expect } from 'vitest'
import type { ActionRecord, ActionTypeDefinition, WireEntry } from '../model/records'

/** A block for tests, with only the fields that a test is about. */
export const block = (guid: string, fields: Partial<ActionRecord> = {}): ActionRecord => ({
  _meta: { guid },
  type: 'value_default',
  position: [0, 0],
  in_pins: [],
  out_pins: [],
  ...fields,
})

export const wire = (action_guid: string, out_id: string, in_id: string, type = 'value'): WireEntry => ({
  action_guid,
  out_id,
  in_id,
  type,
})

export const type = (ins: string[], outs: string[], fields: Partial<ActionTypeDefinition> = {}) => {
  const pins = (names: string[]) => names.map((name) => ({ id: name, type: name.replace(/\d+$/, ''), state: name }))
  return { text: 'a type', in_pins: pins(ins), out_pins: pins(outs), ...fields }
}

/** The drawn size that every written block contains. */
export const SIZE = { placeholder_width: expect.any(Number), placeholder_height: expect.any(Number) }
