// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import type { ActionRecord, ActionTypeDefinition, PinEnd, Side } from '../../model/records'
import { block, type, wire } from '../../ground/test-blocks'
import type { Scene } from '../scene'
import { takenOver } from './new-block'
import { setUpWiring } from './test-wiring'

const types: Record<string, ActionTypeDefinition> = {
  value_default: type(['value'], ['value']),
  flow_step: type(['flow', 'value'], ['flow']),
  mail: type(['flow', 'value', 'value2'], ['flow'], {
    auto_create_subtype: ['value', 'value2', 'flow', 'gone'].map((id) => ({ id, action_type: 'value_default' })),
  }),
  respond: {
    ...type([], ['flow']),
    in_pins: [
      { id: 'flow', type: 'flow' },
      { id: 'connection', type: 'value', autoconnect_types: ['flow_step'] },
    ],
  },
}
const end = (action: ActionRecord, method: Side, id: string, pinType = id): PinEnd => ({
  action,
  method,
  pin: { id, type: pinType },
})

/** The blocks that lie on others. */
function covered(scene: Scene) {
  const boxes = [...scene.blocks.values()].map(({ x, y, shape }) => ({
    x,
    y,
    right: x + shape.width,
    bottom: y + shape.height,
  }))
  return boxes.flatMap((one, index) =>
    boxes
      .slice(index + 1)
      .filter((other) => one.x < other.right && other.x < one.right && one.y < other.bottom && other.y < one.bottom),
  )
}

test.each([
  ['its head under the pointer, on the grid', [block('a')], [1920, 992]],
  ['the first one in the middle', [], [49920, 49984]],
])('a new block stands with %s', async (_, records, position) => {
  const { wiring } = setUpWiring(types, records)
  expect((await wiring.createAction(null, [2000, 1000], { type: 'value_default' }))?.position).toEqual(position)
})

test.each([
  ['in an empty blueprint', []],
  ['above another block', [block('a', { position: [50_100, 49_984] })]],
])('blocks that are asked for at one place before the cluster has made them lie on none: %s', async (_, records) => {
  const { wiring, scene } = setUpWiring(types, records)
  const ask = () => wiring.createAction(null, [50_000, 50_000], { type: 'value_default' })
  await Promise.all([ask(), ask(), ask()])
  expect(covered(scene)).toEqual([])
})

test('until the cluster has made it, its place shows that it is coming, and its pin is taken', async () => {
  const a = block('a', { type: 'flow_step' })
  const { wiring, drafts, layers } = setUpWiring(types, [a])
  const takesMore = () => wiring.takesMore(end(a, 'out', 'flow'))
  let refuse = () => {}
  drafts.storeAction.mockReturnValueOnce(new Promise((_, reject) => (refuse = () => reject(new Error('REFUSED')))))
  const page = document.createElement('div')
  createApp({ render: () => layers.map((layer) => h(layer)) }).mount(page)
  const places = () =>
    [...page.querySelectorAll<HTMLElement>('[role=status]')].map(({ style }) => [style.top, style.left])

  const made = wiring.createAction(end(a, 'out', 'flow'), [2000, 1000], { type: 'flow_step' })
  await nextTick()
  expect([places(), takesMore()]).toEqual([[['1920px', '992px']], false])
  refuse()
  await made
  await nextTick()
  expect([places(), takesMore()]).toEqual([[], true])
})

test('it is wired to the pin that it was made for, and brings its companions, each wired to its pin', async () => {
  const a = block('a', { type: 'flow_step' })
  const { wiring, record, blocks, steps } = setUpWiring(types, [a])
  const created = vi.fn()
  wiring.onCreated(created)
  const mail = (await wiring.createAction(end(a, 'out', 'flow'), [2000, 1000], { type: 'mail' }))!
  expect(record('a').out_pins).toEqual([wire(mail._meta.guid, 'flow', 'flow', 'flow')])
  expect(mail.in_pins).toEqual([
    wire('a', 'flow', 'flow', 'flow'),
    wire('new2', 'value', 'value'),
    wire('new3', 'value', 'value2'),
  ])
  const [top, left] = mail.position!
  // Both stand on the grid: 370 to the left of the block that brought them, one 50 higher, the other 140 below that.
  expect(['new2', 'new3'].map((guid) => record(guid).position)).toEqual(
    [0, 140].map((lower) => [Math.round((top + 20 + lower - 70) / 32) * 32, Math.round((left - 370) / 32) * 32]),
  )
  expect([blocks.records.size, created.mock.calls.length]).toEqual([4, 3])
  // All changes belong to one step to undo.
  expect([steps.length, new Set(steps).size]).toEqual([6, 1])
})

test('a block without pins of its own gets one for the wire', async () => {
  const { wiring, record } = setUpWiring({ ...types, sum: { ...type([], ['value']), create_more_pins: 'value' } }, [
    block('a', { type: 'value_default' }),
  ])
  const sum = (await wiring.createAction(end(record('a'), 'out', 'value'), [2000, 1000], { type: 'sum' }))!
  expect([sum.extended_pins, sum.in_pins]).toEqual([1, [wire('a', 'value', 'value_extended_0000', 'value')]])
})

test('a component shows what it was made for', async () => {
  const a = block('a')
  const { wiring } = setUpWiring({ ...types, component_row: type([], []) }, [a])
  const fields = { custom_pins: ['class', 'body'].map((id) => ({ id, type: id })) }
  const made = await wiring.createAction(end(a, 'out', 'part', 'body'), [0, 0], { type: 'component_row', fields })
  expect(made?.in_pins).toEqual([wire('a', 'part', 'body', 'body')])
})

test('its companions cover no block that is there already', async () => {
  const there = block('there', { position: [1900, 1600] })
  const { wiring, scene } = setUpWiring(types, [there])
  await wiring.createAction(null, [2000, 2000], { type: 'mail' })
  expect([scene.blocks.size, covered(scene)]).toEqual([5, []])
})

test.each([
  ['where its wire was dropped', 1400, 1376],
  ['beside the block that it feeds, when dropped close to that', 1900, 1696],
])('a block for an in-pin stands %s', async (_, x, left) => {
  const next = block('next', { type: 'flow_step', position: [1900, 2000] })
  const { wiring } = setUpWiring(types, [next])
  const made = await wiring.createAction(end(next, 'in', 'value'), [2000, x], { type: 'value_default' })
  expect(made?.position).toEqual([1920, left])
})

test('a pin is fed from where the block downstream gets the same', async () => {
  const source = block('source', { out_pins: [wire('next', 'value', 'connection')] })
  const next = block('next', { type: 'flow_step', in_pins: [wire('source', 'value', 'connection')] })
  const { wiring } = setUpWiring(types, [source, next])
  const made = await wiring.createAction(end(next, 'in', 'flow'), [0, 0], { type: 'respond' })
  expect(made?.in_pins).toEqual([wire('source', 'value', 'connection')])
})

test('what renders a page answers the request that the page began with', async () => {
  const page = block('page', { type: 'state_page', out_pins: [wire('step', 'flow', 'flow', 'flow')] })
  const step = block('step', { type: 'flow_step', in_pins: [wire('page', 'flow', 'flow', 'flow')] })
  const { wiring } = setUpWiring({ ...types, state_render_page: type(['flow', 'httpconnection'], []) }, [page, step])
  const made = await wiring.createAction(end(step, 'out', 'flow'), [0, 0], { type: 'state_render_page' })
  expect(made?.in_pins).toContainEqual(wire('page', 'connection', 'connection', 'httpconnection'))
})

test('a block that the cluster refuses leaves nothing behind', async () => {
  const a = block('a')
  const { wiring, drafts, record, notify } = setUpWiring(types, [a])
  drafts.storeAction.mockRejectedValueOnce(new Error('VALIDATION_FAILED'))
  expect(await wiring.createAction(end(a, 'out', 'value'), [0, 0], { type: 'value_default' })).toBeUndefined()
  expect(await wiring.createAction(null, [0, 0], { type: 'unheard of' })).toBeUndefined()
  expect(notify).toHaveBeenCalledOnce()
  expect([record('a'), drafts.storeAction.mock.calls.length]).toEqual([a, 1])
})

const form = { type: 'state_form_fields', bp_fields: [{ field: 'name', type: 'value', guid: 'f1' }] }

const chosen = { type_selector: true, field_selector_type: 'out' } as const
const field = { bp_fields: form.bp_fields, bp_field: 'name', bp_field_type: 'value', bp_field_guid: 'f1' }
const stored = { require_storage_selector: true }
const cached = { require_redis_key_selector: true }

test.each<[string, Partial<ActionRecord>, [Side, string, string?], ActionTypeDefinition, Partial<ActionRecord>]>([
  ['the kind of objects', { bp_field_type: 'o' }, ['out', 'object'], { type_selector: true }, { bp_field_type: 'o' }],
  ['the type that it feeds', {}, ['in', 'number'], chosen, { bp_field_type: 'number' }],
  ['no type that it cannot be', {}, ['in', 'number'], { ...chosen, field_forced_type: ['date'] }, {}],
  ['storages along the flow', { storages: ['s'] }, ['out', 'flow'], stored, { storages: ['s'] }],
  ['a cache key along the flow', { redis_key: 'k' }, ['out', 'flow'], cached, { redis_key: 'k' }],
  ['the field of a form', form, ['in', 'name', 'state'], { field_selector: true }, field],
  ['nothing that it has no use for', { storages: ['s'], bp_field_type: 'o' }, ['out', 'flow'], {}, {}],
])('a new block takes over %s', (_, fields, [method, id, pinType], definition, expected) => {
  expect(takenOver(end(block('a', fields), method, id, pinType), definition)).toEqual(expected)
})

test('blocks go with all their wires in one step, and those of others stay', () => {
  const a = block('a', { out_pins: [wire('b', 'value', 'value'), wire('c', 'value', 'value')] })
  const b = block('b', { in_pins: [wire('a', 'value', 'value')], out_pins: [wire('c', 'value', 'value2')] })
  const literal = { in_id: 'x', value: 1 }
  const c = block('c', { in_pins: [wire('a', 'value', 'value'), wire('b', 'value', 'value2'), literal] })
  const { wiring, record, steps } = setUpWiring(types, [a, b, c])
  wiring.removeAction('b')
  expect(record('b')).toEqual({ ...b, in_pins: [], out_pins: [], is_removed: true })
  expect(record('a').out_pins).toEqual([wire('c', 'value', 'value')])
  expect(record('c').in_pins).toEqual([wire('a', 'value', 'value'), literal])
  expect(steps).toEqual(['Deleted action (b)'])
})
