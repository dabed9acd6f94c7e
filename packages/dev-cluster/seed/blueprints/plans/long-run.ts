import type { Part, Step } from '../generator'

/** Ten blocks that go on from those before: another amount, the sum so far, and a line of the report. */
function booking(i: number): readonly Step[] {
  const [before, flow] = i === 0 ? ['amount 0', 'start'] : [`sum ${i - 1}`, `book ${i - 1}`]
  return [
    [`amount ${i}`, 'number_default', {}, { default_value: String(i + 1) }],
    [`sum ${i}`, 'number_add', { number_extended_0000: before, ...(i > 0 && { number_extended_0001: `amount ${i}` }) }],
    [`words ${i}`, 'value_default', {}, { value: `Booking ${i + 1}: ` }],
    [`line ${i}`, 'value_join', { value_extended_0000: `words ${i}`, value_extended_0001: `sum ${i}` }],
    [`least ${i}`, 'number_default', {}, { default_value: '0' }],
    [`some ${i}`, 'condition_higher', { first: `sum ${i}`, second: `least ${i}` }],
    [`check ${i}`, 'elseif', { flow, condition: `some ${i}` }],
    [`entry ${i}`, 'object_new_fields', { note: `line ${i}`, total: `sum ${i}` }, { fields: 'note, total' }],
    [`place ${i}`, 'storage', {}, { storages: ['invoices'] }],
    [`book ${i}`, 'function_update_document', { flow: `check ${i}`, storage: `place ${i}`, object: `entry ${i}` }],
  ]
}

/** One flow through 2,000 blocks, for a run that has that much to show. */
export const LONG_RUN: readonly Part[] = [
  { steps: [['start', 'trigger_custom_function', {}, { event: 'close_year' }]] },
  ...Array.from({ length: 18 }, (_, frame): Part => {
    const parts = Array.from({ length: 11 }, (_, i) => ({ steps: booking(11 * frame + i) }))
    return { frame: `Bookings ${11 * frame + 1} to ${11 * frame + 11}`, across: 3, parts }
  }),
]
