// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import type { ActionRecord, PinEnd, Side } from '../../model/records'
import { block } from '../../test-blocks'
import { createAddBlock, type AddBlockOptions } from './add-block'

const from = (type: string, method: Side, fields: Partial<ActionRecord> = {}, id = type): PinEnd => ({
  ...{ action: block('source', fields), method },
  pin: { id, type },
})

function open({ mayEdit = true, takesMore = true } = {}) {
  const createAction = vi.fn()
  const resetDragging = vi.fn()
  let drop = (_end: PinEnd, _at: object) => {}
  const addBlock = createAddBlock({
    cluster: {},
    blocks: { records: new Map() },
    types: { types: {}, getType: async () => null },
    mayEdit: () => mayEdit,
    canvas: { layers: [] },
    wiring: {
      ...{ createAction, resetDragging, onCreated: () => () => {}, takesMore: () => takesMore },
      onMissed: (listener: typeof drop) => ((drop = listener), () => {}),
    },
  } as unknown as AddBlockOptions)
  const dropWire = (end: PinEnd, button = 0) => drop(end, { point: { x: 7, y: 9 }, event: { button } })
  return { addBlock, createAction, resetDragging, dropWire }
}

it.each<[PinEnd, string | null]>([
  [from('object', 'in'), 'object_new_fields'],
  [from('object', 'out'), 'object_update_fields'],
  [from('value', 'in', {}, 'icon'), 'value_default_icon'],
  [from('array', 'in', { bp_field_type: 'date' }), 'array_of_dates'],
  [from('array', 'in', { bp_field_type: 'file' }), 'array_values_default'],
  [from('mutations', 'out'), null],
  [from('constructor', 'in'), null],
])('a wire dropped with the right button from %o makes %s, or opens the picker', (end, type) => {
  const { addBlock, createAction, dropWire } = open()
  dropWire(end, 2)
  expect(addBlock.flow.value).toEqual(type ? null : { end, at: { x: 7, y: 9 }, button: 2, beside: 'source' })
  if (type) expect(createAction).toHaveBeenCalledWith(end, [9, 7], { type, fields: {} })
  else expect(createAction).not.toHaveBeenCalled()
})

it.each([
  [from('array', 'out'), { type: 'value_default', _source: { value: 'asc' } }, { value: 'asc' }],
  [from('array', 'out', { type: 'function_search' }), { type: 'array_map' }, { bp_field_type: 'object' }],
  [
    from('execute_function', 'out'),
    { type: 'function_custom_execute_from_trigger' },
    { tmp_pin_out: { action: 'source', pin: { id: 'execute_function', type: 'execute_function' } } },
  ],
  [
    from('flow', 'out'),
    { type: 'function_return_alias_geo_point' },
    { custom_pins: [{ type: 'geo_point', state: 'geo_point', id: 'geo_point', add_to_function: true }] },
  ],
])('from %o the choice of %o brings %o', (end, chosen, fields) => {
  const { addBlock, createAction, dropWire } = open()
  dropWire(end)
  addBlock.choose(chosen)
  addBlock.choose(chosen)
  expect(createAction.mock.calls).toEqual([[end, [9, 7], { type: chosen.type, fields }]])
})

it.each([{ mayEdit: false }, { takesMore: false }])('offers nothing that could not be added: %o', (limit) => {
  const { addBlock, resetDragging, dropWire } = open(limit)
  dropWire(from('object', 'in'))
  expect(addBlock.flow.value).toBeNull()
  expect(resetDragging).toHaveBeenCalled()
})
