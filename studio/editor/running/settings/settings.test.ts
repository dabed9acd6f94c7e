import { expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import type { BlueprintRecord } from '../../model/records'
import { createState } from '../../ground/state'
import { block } from '../../ground/test-blocks'
import { initialsOf } from './initials'
import { createRunSettings } from './run-settings'
import { isValidValue, pointOf, previewOf, savedText } from './test-value'

function setUp(stored: Record<string, string> = {}, types: string[] = ['web_page']) {
  const kept = new Map(Object.entries(stored))
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  }
  const blocks = createBlocks()
  const { state } = createState(false)
  state.blueprint = { _meta: { guid: 'bp' }, tags: [] } as BlueprintRecord
  blocks.put(types.map((type, at) => block(`b${at}`, { type })))
  return { ...createRunSettings({ blocks, state, storage }), blocks, state, kept }
}

test.each([
  [['web_page', 'value_default'], 'b0'],
  [['web_page', 'trigger_function'], undefined],
  [['value_default'], undefined],
])('on a canvas of %j the run starts from %s', (types, guid) => {
  expect(setUp({}, types).checkSimulating()?._meta.guid).toBe(guid)
})

test('a chosen start block is remembered, and gone with its block', () => {
  const types = ['value_default', 'web_page', 'web_page']
  const { useForSimulation, blocks, kept } = setUp({}, types)
  useForSimulation(blocks.records.get('b2')!)
  expect(kept.get('blueprint:bp:activesimulation')).toBe('b2')
  const next = setUp(Object.fromEntries(kept), types)
  next.getSimLocal()
  expect(next.checkSimulating()?._meta.guid).toBe('b2')
  next.blocks.put([block('b2', { type: 'web_page', is_removed: true })])
  expect(next.checkSimulating()?._meta.guid).toBe('b1')
})

test('a run gets the values of its start block that are JSON', () => {
  const { updateSimLocal, setTargetNodeIp, runRequest, blocks } = setUp()
  const typed = { b0_pin_out_a: '1', b0_pin_out_b: '"text"', b0_pin_out_c: ' ', b0_pin_out_d: '{oops' }
  for (const [key, text] of Object.entries({ ...typed, b00_pin_out_a: '2' })) updateSimLocal(key, text)
  const simulating_body = { b0_pin_out_a: 1, b0_pin_out_b: 'text' }
  const body = { simulation_user: null, action_guids: ['b0'], simulating_body }
  expect(runRequest(blocks.records.get('b0')!)).toEqual(body)
  setTargetNodeIp('node-2')
  expect(runRequest(blocks.records.get('b0')!)).toEqual({ ...body, target_node_ip: 'node-2' })
})

test('test values are kept with the blueprint; unreadable ones count as none', () => {
  const { updateSimLocal, state, kept } = setUp()
  updateSimLocal('k', '1')
  const next = setUp(Object.fromEntries(kept))
  next.getSimLocal()
  expect(next.settings.simdata).toEqual({ k: '1' })
  state.blueprint = null
  updateSimLocal('k', '2')
  expect(kept.get('blueprint:bp:simdata')).toBe('{"k":"1"}')
  const broken = setUp({ 'blueprint:bp:simdata': '{' })
  broken.getSimLocal()
  expect(broken.settings.simdata).toEqual({})
})

test.each([
  ['', 'number', true, '', null],
  ['10.25, 20.5', 'geo_point', true, '{"lat":10.25,"lon":20.5}', { lat: 10.25, lon: 20.5 }],
  ['10.25, 20.5', 'value', false, '10.25, 20.5', { lat: 10.25, lon: 20.5 }],
  ['10.25; 20.5', 'geo_point', false, '10.25; 20.5', null],
  ['{"lat": 1, "lon": 2}', 'geo_point', true, '{"lat": 1, "lon": 2}', { lat: 1, lon: 2 }],
])('"%s" as a %s', (text, type, isValid, saved, point) => {
  expect([isValidValue(text, type), savedText(text, type), pointOf(text)]).toEqual([isValid, saved, point])
})

test('a long value is previewed by its first 42 characters', () => {
  expect(previewOf(`  a\n b${'x'.repeat(60)}`)).toBe(`a b${'x'.repeat(39)}…`)
})

test.each([
  ['Ada', 'Lovelace', 'Ada Lovelace', 'AL'],
  ['', '', 'ada lovelace byron', 'AL'],
  ['Ada', '', 'Ada', 'AD'],
  ['', '', '', '??'],
])('initials of "%s" "%s", called "%s", are %s', (firstname, lastname, name, initials) =>
  expect(initialsOf({ firstname, lastname, name })).toBe(initials),
)
