import { expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import type { UnstoredAction } from '../../edits/drafts/make-block'
import { followFunctions } from '../../edits/functions/follow-functions'
import type { ActionRecord, ActionTypeDefinition, PinDef } from '../../model/records'
import { block, type, wire } from '../../ground/test-blocks'
import { createFunction, type CreateOptions } from './create-function'

const ofFunction = (ids: string) => ({
  custom_function_required_pins: ids.split(' ').map((id) => ({ id, type: id === 'index' ? 'number' : 'object' })),
})
const loop = { out_pins: [{ id: 'execute_function', type: 'execute_function', ...ofFunction('item index') }] }
const accumulator = { id: 'accumulator', type: 'number' }
const TYPES: Record<string, ActionTypeDefinition> = {
  function_foreach: loop,
  uicomponent_foreach: loop,
  function_reduce: { out_pins: [{ ...loop.out_pins[0]!, custom_function_required_pins: [accumulator] }] },
  component_datatable: {
    in_pins: ['rowrender', 'export-rowrender'].map((id) => ({ id, type: 'inpinfunction', ...ofFunction('row') })),
  },
  function_custom_execute_from_trigger: type(['execute_function'], ['execute_function'], { choose_function: true }),
  inpinfunction_select: type([], ['inpinfunction'], { choose_function: true }),
}

/** A block that calls no function yet, wired to the one that will run it. */
function setUp(callerType: string, runner: string, pin: string, refused = '') {
  const blocks = createBlocks()
  const isLoop = callerType === 'function_custom_execute_from_trigger'
  const [side, other] = isLoop ? (['in_pins', 'out_pins'] as const) : (['out_pins', 'in_pins'] as const)
  const calling = (guid: string) =>
    isLoop ? wire(guid, pin, 'execute_function', 'execute_function') : wire(guid, 'inpinfunction', pin, 'inpinfunction')
  const columns = wire('columns', 'fielddefinitions', 'co-fields-columns', 'fielddefinitions')
  blocks.put([
    block('caller', { type: callerType, position: [1000, 1000], [side]: [calling('runner')] }),
    block('runner', { type: runner, [other]: [columns, calling('caller')] }),
    block('columns', { bp_fields: [{ field: 'total', type: 'number' }] }),
  ])
  const steps = new Set<unknown>()
  const options = {
    blocks,
    types: { types: TYPES },
    canvas: { scene: { blocksIn: () => [] } },
    state: { grid_size: 1, blueprint: { _meta: { guid: 'here' }, namespace: 'shop', tags: [] } },
    drafts: {
      async storeAction(fields: UnstoredAction, step: unknown) {
        if (fields.type === refused) throw new Error('REFUSED')
        steps.add(step)
        blocks.put([{ ...block(fields.type), ...fields, _meta: { guid: fields.type } }])
        return blocks.records.get(fields.type)
      },
      updateActions(changed: readonly ActionRecord[], { step }: { step?: unknown } = {}) {
        steps.add(step)
        const scenery = { records: blocks.records, typeOf: (name: string) => TYPES[name] }
        blocks.put(followFunctions(changed, scenery, 'me').blocks)
        return true
      },
    },
  } as unknown as CreateOptions
  const create = () =>
    createFunction(options, blocks.records.get('caller')!, { type: 'trigger_custom_function', name: 'sum' })
  return { records: blocks.records, steps, create }
}

const idsOf = (pins: unknown) => ((pins ?? []) as PinDef[]).map(({ id }) => id).join(' ')

const [RUN, SELECT] = ['function_custom_execute_from_trigger', 'inpinfunction_select']
const GETTER = 'object_field_getter_multiple'
test.each([
  [RUN, 'function_foreach', 'execute_function', [`${GETTER} +150 +300 item>object`], ''],
  [
    ...([RUN, 'uicomponent_foreach', 'execute_function'] as const),
    ['uicomponent_foreach_return +70 +1000 flow>flow', `${GETTER} +150 +300 item>object`],
    'uicomponent',
  ],
  [RUN, 'function_reduce', 'execute_function', ['function_return +100 +700 flow>flow'], 'number'],
  [
    ...([SELECT, 'component_datatable', 'rowrender'] as const),
    ['uicomponent_rowrender_return +0 +800 flow>flow total', `${GETTER} +100 +300 row>object total`],
    '',
  ],
  [
    ...([SELECT, 'component_datatable', 'export-rowrender'] as const),
    ['uicomponent_export_return +0 +800 flow>flow total', `${GETTER} +100 +300 row>object total`],
    '',
  ],
  [SELECT, 'fieldfunctions_get_single', 'a', ['uicomponent_foreach_return +100 +700 flow>flow'], 'uicomponent'],
  [SELECT, 'clickevent_bind_keys', 'inpinfunction', [], ''],
])('a new function for %s of %s (%s) comes with what it needs there', async (caller, runner, pin, wanted, gives) => {
  const { records, steps, create } = setUp(caller, runner, pin)
  const companions = await create()
  const trigger = records.get('trigger_custom_function')!
  const [top, left] = trigger.position!
  expect([top, left, trigger.event, trigger.original_event]).toEqual([1300, 1000, 'shop.sum', 'sum'])
  expect(records.get('caller')!.function).toMatchObject({ _meta: trigger._meta, event: 'shop.sum' })

  const described = [...companions.keys()].map((guid) => {
    const { position, in_pins, bp_fields = [] } = records.get(guid)!
    const [entry] = in_pins
    // The wire has to stand on both blocks.
    expect(trigger.out_pins).toContainEqual({ ...entry, action_guid: guid })
    const place = `+${position![0] - top} +${position![1] - left}`
    return [guid, place, `${entry!.out_id}>${entry!.in_id}`, ...bp_fields.map(({ field }) => field)].join(' ')
  })
  expect(described).toEqual(wanted)
  expect(idsOf(trigger.function_return_pins)).toBe(gives)
  expect(steps.size).toBe(1)
})

test('a refused companion leaves the function called, a refused function nothing', async () => {
  const without = setUp(RUN, 'uicomponent_foreach', 'execute_function', 'uicomponent_foreach_return')
  expect((await without.create()).size).toBe(0)
  expect(without.records.get('caller')!.function?.event).toBe('shop.sum')

  const refused = setUp(RUN, 'uicomponent_foreach', 'execute_function', 'trigger_custom_function')
  await expect(refused.create()).rejects.toThrow('REFUSED')
  expect([refused.records.size, refused.records.get('caller')!.function]).toEqual([3, undefined])
})
