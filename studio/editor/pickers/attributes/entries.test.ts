import { expect, it } from 'vitest'
import type { ComponentAttribute, ContentPin } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { weekDays, weekText } from './date-kinds'
import { rowsOf, withEntry, withoutEntry, type EntryState } from './entries'

const title = { element: 'main', key: 'title' }
const other = { element: 'cell', key: 'title', type: 'value', value: 'not mine', exposed: false }
const own = { ...title, custom: true }
const text = (value: string) => ({ type: 'value', value })

it.each<[string, ComponentAttribute, ComponentAttribute[], Partial<EntryState>, ComponentAttribute[] | undefined]>([
  ['is typed', title, [], { value: 'Hi' }, [{ ...title, ...text('Hi') }]],
  ['is emptied', title, [{ ...title, ...text('Hi') }], { value: '' }, [{ ...title, ...text('') }]],
  ['has no choice any more', title, [{ ...title, ...text('btn') }], { value: undefined }, []],
  [
    'is a number',
    { ...title, attribute: 'size' },
    [],
    { value: 0 },
    [{ ...title, attribute: 'size', type: 'stringified', value: '0' }],
  ],
  [
    'is switched off',
    title,
    [{ ...title, type: 'stringified', value: 'true' }],
    { value: false },
    [{ ...title, type: 'stringified', value: 'false' }],
  ],
  ['gets a pin', title, [], { isExposed: true }, [{ ...title, exposed: true, ...text('') }]],
  [
    'loses its pin',
    title,
    [{ ...title, exposed: true, ...text('Hi') }],
    { isExposed: false },
    [{ ...title, ...text('Hi') }],
  ],
  [
    'loses its pin and had no value',
    title,
    [{ ...title, exposed: true, ...text('') }],
    { isExposed: false, value: undefined },
    [],
  ],
  [
    'is typed while a colleague made it a pin',
    title,
    [{ ...title, exposed: true, ...text('') }],
    { value: 'Hi' },
    [{ ...title, exposed: true, ...text('Hi') }],
  ],
  [
    'was added, and stays when emptied',
    own,
    [{ ...own, ...text('Hi') }],
    { value: undefined },
    [{ ...own, ...text('') }],
  ],
  [
    'is there twice',
    title,
    [
      { ...title, ...text('unseen') },
      { ...title, ...text('seen') },
    ],
    { value: 'Hi' },
    [
      { ...title, ...text('unseen') },
      { ...title, ...text('Hi') },
    ],
  ],
])('an attribute %s', (_, field, entries, change, changed) => {
  const action = block('a', { attributes: [other, ...entries] })
  expect(withEntry(action, 'attributes', field, change)).toEqual({ attributes: [other, ...changed!] })
})

it('writes nothing where nothing changes, and no empty list', () => {
  const action = block('a', { attributes: [{ ...title, ...text('Hi'), exposed: false, custom: false }] })
  expect(withEntry(action, 'attributes', title, { value: 'Hi' })).toEqual({})
  expect(withoutEntry(action, 'attributes', title)).toEqual({ attributes: undefined })
})

it('lists each entry once: what the component offers, then what somebody added', () => {
  const definition = {
    attributes: [title],
    styling: [
      { element: 'main', key: 'color' },
      { element: 'main', key: 'top', custom: true },
    ],
  }
  const action = block('a', {
    attributes: [
      { ...own, ...text('') },
      { element: 'column_duplicate_0002', key: 'ID' },
    ],
    styling: [{ key: 'top' }, { element: 'main', key: 'color' }],
    content_pins: [{ content: 'one' }],
  })
  const seen = (pins: ContentPin[]) =>
    rowsOf({ ...action, content_pins: pins }, definition).map(({ field, list, isOwn }) => [
      list,
      field.name ?? field.key,
      isOwn,
    ])
  expect(seen([{}])).toEqual([
    ['attributes', 'title', false],
    ['styling', 'color', false],
    ['attributes', 'column 2 element: ID', true],
    ['styling', 'top', true],
  ])
  expect(seen([{}, {}]).at(-1)).toEqual(['styling', 'main element: top', true])
})

it.each([
  ['2027-01-02', '2026-W53', '2026-12-28'],
  ['2024-12-30', '2025-W01', '2024-12-30'],
  ['2026-05-17', '2026-W20', '2026-05-11'],
])('the week of %s is %s, which begins on %s', (day, week, monday) => {
  expect(weekText([new Date(`${day}T12:00`)])).toBe(week)
  expect(weekDays(week)![0]).toEqual(new Date(`${monday}T00:00`))
})
