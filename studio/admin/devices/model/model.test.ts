import { ClusterRest } from '#core/cluster/cluster-rest'
import { beforeAll, expect, test, vi } from 'vitest'
import { arranged, inOrderOf, roomChoices, typeChoices, type Filter } from '../list/arrange'
import { summaryOfRoom } from '../rooms/rooms'
import { capabilityMeta, formatCapabilityValue, loadCapabilities } from './capabilities'
import { alertGroups, relative, roomGroups, stateChips } from './devices'
import { drawingOf, durationText, summaryOf } from './history'
import { deviceFrom, type HistoryBucket, type Value } from './records'

const device = (id: string, more: object = {}) => deviceFrom({ id, native_id: `0x${id}`, available: true, ...more })
const ids = (devices: readonly { id: string }[]) => devices.map(({ id }) => id).join(' ')

beforeAll(async () => {
  const capabilities = {
    contact: { kind: 'alarm', binary: true, label: 'contact' },
    power: { kind: 'state', binary: true },
    energy_kwh: { kind: 'meter' },
    humidity: { kind: 'measure', decimals: 0, min: 0, max: 100 },
    temperature: { kind: 'measure' },
    pressure: { unit: '' },
  }
  vi.spyOn(ClusterRest, 'request').mockResolvedValue({ capabilities, recorded: ['contact'] })
  await loadCapabilities()
})

test.each([
  ['contact', 1, 'Open'],
  ['contact', '0', 'Closed'],
  ['power', true, 'On'],
  ['tamper', false, 'No'],
  ['button', '1', '1'],
  ['hvac_mode', 'heat', 'heat'],
  ['temperature', 0, '0.0 °C'],
  ['temperature', -0.04, '0.0 °C'],
  ['humidity', 40.4, '40 %'],
  ['pressure', 1013.25, '1013.3'],
  ['temperature', null, '—'],
  ['temperature', '', '—'],
  ['constructor', 2, '2.0'],
] as [string, Value, string][])('%s %j reads "%s"', (key, value, text) =>
  expect(formatCapabilityValue(key, value)).toBe(text),
)

test('a capability that the cluster does not describe', () => {
  const usual = { kind: 'state', chart: 'line', decimals: 1, record: false, binary: false }
  expect(capabilityMeta('soil_moisture')).toEqual({ ...usual, label: 'soil moisture', unit: '' })
  expect(capabilityMeta('co2')).toEqual({ ...usual, label: 'co2', unit: 'ppm' })
})

test('ages are whole and never negative', () => {
  const ages = [-5, 59, 60, 3_599, 3_600, 86_399, 86_400].map((age) => relative(10_000_000 - age, 10_000_000))
  expect(ages).toEqual(['0s ago', '59s ago', '1m ago', '59m ago', '1h ago', '23h ago', '1d ago'])
  expect(relative(0)).toBe('never')
})

test('chips say what counts, and nothing about values that are not there', () => {
  const chips = (state: object) =>
    stateChips(device('a', { state })).map(({ label, tone }) => `${label} ${tone}`.trim())
  expect(chips({ battery: 9.6, water_leak: false, smoke: 1, power: true, temperature: 4.25, contact: false })).toEqual([
    'Closed',
    'smoke detected is-danger',
    'On is-on',
    '4.3 °C',
    '10% is-danger',
  ])
  expect(chips({ temperature: null, hvac_mode: '', humidity: 'n/a', battery: 20, unknown: 5 })).toEqual([
    'n/a',
    '20% ha-muted',
  ])
})

test('alerts stand by how bad they are; who is away and low on battery needs both', () => {
  const battery = (id: string, value: unknown, more = {}) => device(id, { state: { battery: value }, ...more })
  const groups = alertGroups([
    battery('a', 5, { available: false }),
    battery('b', 10),
    battery('c', 20),
    battery('d', 19.9),
    battery('e', '3'),
  ])
  expect(groups.map(({ label, devices }) => [label, ids(devices)])).toEqual([
    ['device not responding', 'a'],
    ['battery under 10%', 'a'],
    ['batteries under 20%', 'b d'],
  ])
})

const HOUSE = [
  device('1', { name: 'Lamp', room: 'Kitchen', type: 'light', state: { power: false }, room_source: 'hue' }),
  device('2', { name: 'Air', room: 'Kitchen', type: 'sensor', state: { temperature: 20, battery: 30 } }),
  device('3', { name: 'Pump', type: 'switch', model: 'KITCHEN 2', state: { power: true, battery: 5 }, last_seen: 9 }),
  device('4', { name: 'Ice', room: 'Kitchen', type: 'sensor', state: { temperature: 21.5 }, room_source: 'operator' }),
  device('5', { room: 'Attic', type: 'fridge', last_seen: 5, room_source: 'hue' }),
]

test.each([
  [{}, '5 2 4 1 3'],
  [{ search: '  kitchen ' }, '2 4 1 3'],
  [{ room: '' }, '3'],
  [{ type: 'sensor', search: 'ice' }, '4'],
  [{ sort: 'room' }, '5 2 4 1 3'],
  [{ sort: 'battery' }, '3 2 5 4 1'],
  [{ sort: 'recent' }, '3 5 2 4 1'],
] as [Partial<Filter>, string][])('the list for %j', (filter, expected) =>
  expect(ids(arranged(HOUSE, { search: '', type: null, room: null, sort: 'name', ...filter }))).toBe(expected),
)

test('under the pointer devices stay where they are, and new ones come last', () => {
  const [first, second, third, ...others] = HOUSE
  expect(ids(inOrderOf([third!, first!], [...others, first!, second!, third!]))).toBe('3 1 4 5 2')
})

test('filters offer what there is, and keep what was chosen', () => {
  const labels = (choices: { label: string }[]) => choices.map(({ label }) => label).join(', ')
  expect(labels(typeChoices(HOUSE, null))).toBe('All types (5), fridge (1), Lights (1), Sensors (2), Switches (1)')
  expect(labels(roomChoices(HOUSE, 'Cellar'))).toBe('All rooms, Attic (1), Kitchen (3), Unassigned (1), Cellar (0)')
})

test('rooms with numbers stand in their order', () => {
  const rooms = ['Aisle 10', '', 'Aisle 2'].map((room) => device(room, { room }))
  expect(roomGroups(rooms).map(({ name }) => name)).toEqual(['Aisle 2', 'Aisle 10', ''])
})

test('a room says what its devices measure together', () => {
  const [attic, kitchen, none] = roomGroups(HOUSE).map(summaryOfRoom)
  const readings = (room = kitchen!) => room.readings.map(({ value, label }) => `${value} ${label}`)
  expect([readings(), readings(none), readings(attic)]).toEqual([['20.8° avg temp', '0/1 on'], ['1/1 on'], []])
  expect([attic!.source, kitchen!.source, none!.name]).toEqual(['hue', 'hue', ''])
})

const bucket = (avg: number, more: object = {}) => ({ at: 60, min: avg - 1, max: avg + 1, avg, ...more })

test.each([
  ['temperature', [bucket(4), bucket(5)], ['3.0 °C', '4.5 °C', '6.0 °C']],
  ['energy_kwh', [bucket(0, { delta: 0.2 }), bucket(0, { delta: 0.5 }), bucket(0)], ['0.7 kWh', '0.5 kWh']],
  ['contact', [bucket(0.5, { max: 1 }), bucket(0, { max: 0 })], ['6h', '25%', '1']],
  // A lamp that burns most of the time is not "Off" on average.
  ['power', [bucket(0.9, { max: 1 })], ['21h 36m', '90%', '1']],
  // Nothing was read in a part of the window.
  ['temperature', [bucket(4), { at: 120 } as HistoryBucket], ['3.0 °C', '4.0 °C', '5.0 °C']],
  ['humidity', [], []],
] as const)('the figures of %s', (capability, buckets, expected) =>
  expect(summaryOf(capability, buckets, 86_400).map(({ value }) => value)).toEqual(expected),
)

test('each kind has its own drawing', () => {
  const drawn = (capability: string, value: number, delta = 0.3) => {
    const { type, isStepped, scale, format, tipFormat } = drawingOf(capability, [bucket(value, { delta })])
    return [type, isStepped, scale.ticks.map(format).join(), tipFormat(value)]
  }
  expect(drawn('contact', 0.25)).toEqual(['area', true, 'off,on', 'on 25% of the time'])
  expect(drawn('humidity', 40)).toEqual(['area', false, '0 %,25 %,50 %,75 %,100 %', '40 %'])
  expect(drawn('humidity', 104)[2]).toBe('0 %,40 %,80 %,120 %')
  expect(drawn('energy_kwh', 0)).toEqual(['bar', false, '0.0 kWh,0.1 kWh,0.2 kWh,0.3 kWh', '0.0 kWh'])
  // No two marks read the same, however little was used.
  expect([drawn('energy_kwh', 0, 0.02)[2], drawn('energy_kwh', 0, 0)[2]]).toEqual([
    '0.0 kWh,0.1 kWh',
    '0.0 kWh,0.1 kWh',
  ])
  expect(drawn('brightness', 80).slice(0, 2)).toEqual(['line', true])
})

test('spans', () => {
  const spans = [59.4, 90, 3_599, 3_600, 5_400, 7_199].map(durationText)
  expect(spans).toEqual(['59s', '2m', '1h', '1h', '1h 30m', '2h'])
})
