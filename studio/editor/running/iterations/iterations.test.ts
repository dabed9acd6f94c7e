import { expect, test, vi } from 'vitest'
import { createShownValues } from '../values/shown-values'
import { foreachItemTitle, foreachItemValue, foreachSummaryChips, formattedTime } from './iteration-texts'
import { createIterations } from './iterations'

test.each([
  ['3 (order 17)', 'Index 3 — order 17'],
  [' 7 ', 'Index 7'],
  [7, 'Index 4'],
  ['', 'Index 4'],
])('an iteration with the index %j is titled %s', (index, title) => {
  expect(foreachItemTitle({ index, path: '' }, 4)).toBe(title)
})

const shown = (value: unknown) => ({
  path: '',
  values: { other_pin_out_exposed_data: 0, loop_pin_out_exposed_data: value },
})

test.each([
  [{ _meta: 1, guid: 2, update_hash: 3, a: 'x', b: [1], c: null }, ['a x string', 'b [1] array', 'c null null']],
  [
    { a: 1, o: { p: 2, q: true, deep: {}, r: 3, s: 4, t: 5 }, b: 6 },
    ['a 1 number', 'b 6 number', 'o.p 2 number', 'o.q true true', 'o.r 3 number'],
  ],
  ['{"a": 1}', ['a 1 number']],
  ['[unclosed', [' [unclosed string']],
  ['x'.repeat(41), [` ${'x'.repeat(40)}… string`]],
  [['y'.repeat(90)], [` ["${'y'.repeat(78)}… array`]],
])('the chips of %j', (value, chips) => {
  const found = foreachSummaryChips(shown(value), 'loop')
  expect(found.map(({ key, value: text, type }) => `${key} ${text} ${type}`)).toEqual(chips)
})

test('without exposed data the first list or object stands for an iteration', () => {
  expect(foreachItemValue({ path: '', values: { a_pin_out_x: null, b_pin_out_y: '[1]' } }, 'loop')).toEqual([1])
  expect(foreachSummaryChips({ path: '' }, 'loop')).toEqual([])
})

test.each([
  [0, ''],
  [0.0004, ' (<1µs)'],
  [0.5, ' (500µs)'],
  [12.345, ' (12.35ms)'],
  [1000, ' (1.00s)'],
  [1234, ' (1.23s)'],
])('%d ms reads "%s"', (ms, text) => expect(formattedTime(ms)).toBe(text))

test('only the iteration that was chosen last is drawn, whichever answer comes last', async () => {
  const answers = new Map<string, (answer: unknown) => void>()
  const request = vi.fn(
    (_method: string, _path: string, { body }: { body: { key: string } }) =>
      new Promise((resolve) => answers.set(body.key, resolve)),
  )
  const notify = vi.fn()
  const values = createShownValues()
  const iterations = createIterations({
    values,
    notify,
    performance: { addTimes() {} },
    cluster: { request, websocket_id: '' } as never,
  })
  const answer = async (path: string, value: number) => {
    answers.get(path)!({ flow: [], values: { inner_pin_out_out: value } })
    await new Promise((resolve) => setTimeout(resolve))
  }
  const drawn = () => values.known.get('inner')?.values.get('out')
  const paths = ['0.0', '0.1', '0.2'].map((path, index) => ({ index, path }))
  const draw = () =>
    iterations.draw([{ session: 's', precompiled: [], time: 1, flow: [], values: { foreach_loop: paths } }])

  draw()
  await answer('0.0', 0)
  expect([drawn(), iterations.places.get('loop')]).toEqual([0, 0])

  void iterations.getSimulationData('loop', 1)
  void iterations.getSimulationData('loop', 2)
  await answer('0.2', 2)
  await answer('0.1', 1)
  expect([drawn(), iterations.places.get('loop'), iterations.pathOf('loop')]).toEqual([2, 2, '0.2'])

  // This answer belongs to a run that is no longer shown.
  void iterations.getSimulationData('loop', 1)
  iterations.clear()
  await answer('0.1', 1)
  expect([drawn(), notify.mock.calls]).toEqual([undefined, []])
})
