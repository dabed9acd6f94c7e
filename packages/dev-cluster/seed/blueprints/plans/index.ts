import { COMPONENT_TYPES } from '../component-types'
import type { Part, Settings, Step } from '../generator'
import { flows } from '../patterns'
import { LOGIC_TYPES } from '../types'
import { CLUB } from './club'
import { LONG_RUN } from './long-run'
import { INTAKE, INVOICE, LABELS, SHARED } from './orders'
import { PORTAL } from './portal'
import { PROCESSING } from './processing'
import { PRICES, STOCK } from './stock'

export interface Plan extends Part {
  title: string
  namespace?: string
  /** Days since it was made, and since it was last saved. */
  age: [made: number, changed: number]
  saves: number
  inactive?: boolean
  /** Hours since it was removed. */
  removed?: number
  tags?: string[]
  /** Who worked on it, with their share. */
  by?: Record<string, number>
  /** Without the summary that a studio writes after a save. */
  bare?: boolean
}

/** Frames of so many flows each. `from` counts flows: no two blueprints share an address. */
const frames = (count: number, each: number, from: number): Part[] =>
  Array.from({ length: count }, (_, i) => from + i * each).map((first) => ({
    frame: `Flows ${first + 1} to ${first + each}`,
    across: Math.round(Math.sqrt(each)),
    parts: flows(each, first),
  }))

const unwired = (count: number): Part => ({
  steps: Array.from({ length: count }, (_, i) => [`shelf ${i}`, 'value_default', {}, { value: `Shelf ${i + 1}` }]),
})

/** Names that the other blocks of the museum offer to take. */
const NAMED: Record<string, Settings> = {
  object_define_reference: { value: 'order' },
  value_define_reference: { value: 'customer' },
  geo_point_define_reference: { value: 'warehouse' },
  execute_function_define_reference: { value: 'price' },
  value_variable: { label: 'points' },
  mutations_variable: { label: 'changes' },
}

const museum = (): Part[] => {
  const types = [...LOGIC_TYPES, ...COMPONENT_TYPES].filter(({ type }) => type !== 'group')
  return [...new Set(types.map(({ group }) => group))].map((group) => ({
    steps: types.filter((type) => type.group === group).map(({ type }) => [type, type, {}, NAMED[type]]),
  }))
}

/** Steps that take their values from the very first flow, by wires across the whole canvas. */
const SUMMARY: readonly Step[] = [
  ['summary', 'value_join', { value_extended_0000: 'details.number', value_extended_0001: 'details.customer' }],
  ['size', 'condition_higher', { first: 'details.total', second: 1000 }],
]

/** The plans of all blueprints, each behind those whose functions it calls. */
export const PLANS: readonly Plan[] = [
  {
    title: 'Shared functions',
    age: [380, 6],
    saves: 6,
    by: { Tomas: 70, Robin: 30 },
    across: 2,
    parts: [
      ...SHARED.map((steps) => ({ frame: String(steps[0]![3]!.event).replace('_', ' '), steps })),
      {
        steps: [
          ['title', 'comment_title', {}, { value: 'Used by other blueprints', width: 250 }],
          ['mind', 'comment_block'],
        ],
      },
    ],
  },
  {
    title: 'Order intake',
    age: [300, 0],
    saves: 6,
    tags: ['orders', 'api'],
    by: { Robin: 62, Ines: 38 },
    parts: [
      { frame: 'Take in an order', steps: INTAKE.intake },
      { frame: 'Tell the warehouse', steps: INTAKE.notify },
      { steps: INTAKE.rest },
    ],
  },
  { title: 'Invoice mail', age: [260, 21], saves: 3, tags: ['mail', 'finance'], by: { Robin: 100 }, steps: INVOICE },
  { title: 'Return labels', age: [120, 9], saves: 4, tags: ['orders'], by: { Ines: 80, Tomas: 20 }, steps: LABELS },
  {
    title: 'Stock sync',
    namespace: 'stock',
    age: [210, 2],
    saves: 6,
    tags: ['stock', 'nightly'],
    by: { Tomas: 100 },
    parts: [
      { frame: 'One product', steps: STOCK.product },
      { frame: 'Fetch the stock list', steps: STOCK.fetch },
      { steps: STOCK.notes },
    ],
  },
  {
    title: 'Price rules',
    namespace: 'prices',
    age: [190, 14],
    saves: 4,
    tags: ['finance'],
    by: { Robin: 55, Tomas: 45 },
    across: 2,
    parts: [
      { frame: 'Discount by brand', steps: PRICES.discount },
      { frame: 'Seasons', steps: PRICES.season },
      { steps: PRICES.faulty },
      ...flows(3, 0),
    ],
  },
  {
    title: 'Customer portal',
    age: [150, 1],
    saves: 6,
    tags: ['portal'],
    by: { Ines: 91, Robin: 9 },
    across: 2,
    parts: [...Object.values(PORTAL.pages).map((steps) => ({ steps })), ...flows(1, 3), { steps: PORTAL.notes }],
  },
  {
    title: 'Warehouse scanner',
    inactive: true,
    age: [90, 30],
    saves: 3,
    tags: ['stock', 'experiments'],
    by: { Tomas: 100 },
    parts: [...frames(3, 4, 10), unwired(15)],
  },
  { title: 'Night reports', bare: true, age: [500, 90], saves: 1, tags: ['nightly'], parts: flows(2, 5) },
  {
    title: 'Block museum',
    inactive: true,
    age: [60, 60],
    saves: 0,
    frame: 'Every type once',
    across: 12,
    parts: museum(),
  },
  {
    title: 'Checkout',
    age: [330, 3],
    saves: 6,
    tags: ['orders', 'portal'],
    by: { Robin: 40, Ines: 35, Tomas: 25 },
    across: 2,
    parts: ['Cart', 'Address', 'Payment', 'Delivery'].map((frame, i) => ({
      frame,
      across: 2,
      parts: [...frames(3, 3, 30 + 9 * i), { steps: SUMMARY }],
    })),
  },
  {
    title: 'Load test 2000',
    inactive: true,
    age: [30, 30],
    saves: 0,
    tags: ['experiments'],
    across: 3,
    parts: frames(20, 9, 100),
  },
  {
    title: 'Order processing',
    age: [80, 4],
    saves: 5,
    tags: ['orders', 'api'],
    by: { Tomas: 60, Robin: 40 },
    parts: PROCESSING,
  },
  {
    title: 'Customer club',
    age: [70, 12],
    saves: 3,
    tags: ['portal'],
    by: { Ines: 75, Tomas: 25 },
    parts: CLUB,
  },
  {
    title: 'Long run 2000',
    inactive: true,
    age: [28, 28],
    saves: 0,
    tags: ['experiments'],
    across: 4,
    parts: LONG_RUN,
  },
  { title: 'Old newsletter', inactive: true, removed: 5, age: [400, 200], saves: 1, parts: flows(1, 7) },
  {
    title: 'Test of Tuesday',
    inactive: true,
    removed: 30,
    age: [3, 2],
    saves: 0,
    steps: [['now', 'date_currentdate']],
  },
]
