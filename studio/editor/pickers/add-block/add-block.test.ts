// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import type { ActionRecord, PinEnd, Position, Side } from '../../model/records'
import { block } from '../../ground/test-blocks'
import type { NewAction } from '../../canvas/wiring/create-action'
import { createAddBlock, type AddBlockOptions } from './add-block'

const from = (type: string, method: Side, fields: Partial<ActionRecord> = {}, id = type): PinEnd => ({
  action: block('source', fields),
  method,
  pin: { id, type },
})

function open({ mayEdit = true, takesMore = true } = {}) {
  const createAction = vi.fn(async (_end: PinEnd | null, _at: Position, _action: Promise<NewAction | undefined>) => {})
  const [drawLoose, resetDragging] = [vi.fn(), vi.fn()]
  const notify = vi.fn()
  const state = { blueprintTitleModal: true }
  let drop = (_end: PinEnd, _at: object) => {}
  const addBlock = createAddBlock({
    cluster: {},
    blocks: { records: new Map() },
    types: { types: {}, getType: async () => null },
    mayEdit: () => mayEdit,
    notify,
    state,
    canvas: { layers: [] },
    wiring: {
      createAction,
      drawLoose,
      resetDragging,
      stopConnecting() {},
      onCreated: () => () => {},
      takesMore: () => takesMore,
      onMissed: (listener: typeof drop) => ((drop = listener), () => {}),
    },
  } as unknown as AddBlockOptions)
  const dropWire = (end: PinEnd, button = 0) => drop(end, { point: { x: 7, y: 9 }, event: { button } })
  const made = () =>
    Promise.all(
      createAction.mock.calls.map(async ([end, at, action]) => {
        const { type, fields } = (await action) ?? {}
        return [end, at, type, fields]
      }),
    )
  return { addBlock, made, notify, drawLoose, resetDragging, state, dropWire }
}

it.each<[PinEnd, string | null]>([
  [from('object', 'in'), 'object_new_fields'],
  [from('object', 'out'), 'object_update_fields'],
  [from('value', 'in', {}, 'icon'), 'value_default_icon'],
  [from('array', 'in', { bp_field_type: 'date' }), 'array_of_dates'],
  [from('array', 'in', { bp_field_type: 'file' }), 'array_values_default'],
  [from('mutations', 'out'), null],
  [from('constructor', 'in'), null],
])('a wire dropped with the right button from %o makes %s, or opens the picker', async (end, type) => {
  const { addBlock, made, dropWire } = open()
  dropWire(end, 2)
  expect(addBlock.flow.value).toEqual(type ? null : { number: 1, end, at: { x: 7, y: 9 }, button: 2, beside: 'source' })
  expect(await made()).toEqual(type ? [[end, [9, 7], type, {}]] : [])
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
])('from %o the choice of %o brings %o', async (end, chosen, fields) => {
  const { addBlock, made, dropWire } = open()
  dropWire(end)
  addBlock.choose(chosen)
  addBlock.choose(chosen)
  expect(await made()).toEqual([[end, [9, 7], chosen.type, fields]])
})

it.each([{ mayEdit: false }, { takesMore: false }])('offers nothing that could not be added: %o', (limit) => {
  const { addBlock, resetDragging, dropWire } = open(limit)
  dropWire(from('object', 'in'))
  expect(addBlock.flow.value).toBeNull()
  expect(resetDragging).toHaveBeenCalled()
})

it('a question for the name that comes late takes no keys from the list', () => {
  const { state, dropWire } = open()
  dropWire(from('object', 'in'))
  expect(state.blueprintTitleModal).toBe(false)
})

it('whoever has pressed Enter goes on, while it is still being found out what that takes', async () => {
  const { addBlock, made, drawLoose, dropWire } = open()
  const [flow, value] = [from('flow', 'out'), from('value', 'in')]
  const list = () => addBlock.flow.value!
  dropWire(flow)
  const first = list()
  addBlock.enter(first)
  dropWire(value)
  addBlock.cancel()
  addBlock.choose({ type: 'function_log' }, first)
  dropWire(value)
  const second = list()
  addBlock.enter(second)
  addBlock.reopen(second, 'nothing')
  expect(list()).toBe(second)
  expect(drawLoose.mock.calls).toEqual([[value, second.at]])
  expect(await made()).toEqual([
    [flow, [9, 7], 'function_log', {}],
    [value, [9, 7], undefined, undefined],
  ])
})

it('a block that is left out while the operator is in the next list is told of', async () => {
  const { addBlock, made, notify, dropWire } = open()
  dropWire(from('flow', 'out'))
  const first = addBlock.flow.value!
  addBlock.enter(first)
  dropWire(from('value', 'in'))
  const next = addBlock.flow.value
  addBlock.reopen(first, 'lgo')
  expect(addBlock.flow.value).toBe(next)
  expect(notify.mock.calls).toEqual([[expect.objectContaining({ text: expect.stringContaining('“lgo”') })]])
  expect(await made()).toEqual([[from('flow', 'out'), [9, 7], undefined, undefined]])
})
