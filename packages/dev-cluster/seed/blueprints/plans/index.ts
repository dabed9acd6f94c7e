import { COMPONENT_TYPES } from '../component-types'
import type { Part, Settings, Step } from '../generator'
import { flows, jobsOn, report } from '../patterns'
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

/** What is kept at each step of a checkout, and in which storage. */
const CHECKOUT = {
  Cart: { goods: 'orders', vouchers: 'price_rules', reservations: 'stock' },
  Address: { customers: 'customers', companies: 'customers', neighbours: 'customers' },
  Payment: { payments: 'invoices', invoices: 'invoices', refunds: 'returns' },
  Delivery: { parcels: 'parcels', pickups: 'parcels', returns: 'returns' },
}
const SCANS = { arrivals: 'scans', counts: 'stock', picks: 'scans' }
const SCAN_JOBS = ['take in', 'find', 'pass on', 'report'] as const

/** Towns with a made-up branch of the shop. */
const BRANCHES =
  'Delft Zwolle Kleve Gent Breda Haarlem Leiden Utrecht Arnhem Assen Venlo Goes Hoorn Gouda Almelo Emmen Deventer Ede Tiel Sneek'

const inRow = (steps: readonly Step[]): Part => ({
  across: steps.length,
  parts: steps.map((step) => ({ steps: [step] })),
})

/** Notes stand above the flows that they are about. */
const notes = (steps: readonly Step[]): Part => ({ isFirst: true, ...inRow(steps) })

/** One sentence about a whole blueprint. From afar the names of the frames below it need room, too. */
const purpose = (value: string, below = 256): Part => ({
  isFirst: true,
  below,
  steps: [['purpose', 'comment_block', {}, { value, width: 720 }]],
})

const shelves = Array.from({ length: 15 }, (_, i): Step => [
  `shelf ${i}`,
  'value_default',
  {},
  { value: `Shelf ${i + 1}` },
])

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
    parts: [
      notes([
        ['title', 'comment_title', {}, { value: 'Used by other blueprints', width: 250 }],
        ['each', 'comment_block', {}, { value: 'Each frame holds one function.', width: 270 }],
      ]),
      {
        across: 4,
        parts: SHARED.map((steps) => ({ frame: String(steps[0]![3]!.event).replace('_', ' '), steps })),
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
      { across: 2, parts: [{ frame: 'Tell the warehouse', steps: INTAKE.notify }, { steps: INTAKE.stored }] },
      notes(INTAKE.notes),
    ],
  },
  { title: 'Invoice mail', age: [260, 21], saves: 3, tags: ['mail', 'finance'], by: { Robin: 100 }, steps: INVOICE },
  {
    title: 'Return labels',
    frame: 'Print the label for a return',
    age: [120, 9],
    saves: 4,
    tags: ['orders'],
    by: { Ines: 80, Tomas: 20 },
    steps: LABELS,
  },
  {
    title: 'Stock sync',
    namespace: 'stock',
    age: [210, 2],
    saves: 6,
    tags: ['stock', 'nightly'],
    by: { Tomas: 100 },
    parts: [
      notes(STOCK.notes),
      { frame: 'Keep the stock of one product', steps: STOCK.product },
      { frame: 'Fetch the stock list', steps: STOCK.fetch, isFirst: true },
    ],
  },
  {
    title: 'Price rules',
    namespace: 'prices',
    age: [190, 14],
    saves: 4,
    tags: ['finance'],
    by: { Robin: 55, Tomas: 45 },
    parts: [
      purpose('Works out discounts and keeps the price rules.'),
      {
        across: 2,
        parts: [
          { frame: 'Discount by brand', steps: PRICES.discount },
          { frame: 'Price and name of the season', steps: PRICES.season },
          { frame: 'Add a price rule', steps: PRICES.add },
          { frame: 'Find the rules of a brand', steps: PRICES.find },
          { frame: 'Keep an old price', steps: PRICES.faulty },
          { frame: 'Tell the partner', steps: PRICES.tell },
        ],
      },
    ],
  },
  {
    title: 'Customer portal',
    age: [150, 1],
    saves: 6,
    tags: ['portal'],
    by: { Ines: 91, Robin: 9 },
    parts: [notes(PORTAL.notes), { across: 3, parts: PORTAL.pages }],
  },
  {
    title: 'Warehouse scanner',
    inactive: true,
    age: [90, 30],
    saves: 3,
    tags: ['stock', 'experiments'],
    by: { Tomas: 100 },
    parts: [{ across: 3, parts: jobsOn(SCANS, SCAN_JOBS, `: ${SCAN_JOBS.join(', ')}`) }, inRow(shelves)],
  },
  {
    title: 'Night reports',
    bare: true,
    age: [500, 90],
    saves: 1,
    tags: ['nightly'],
    parts: [
      { frame: 'Mail the list of new orders', steps: report('order', ['orders']) },
      { frame: 'Mail the list of new parcels', steps: report('parcel', ['parcels']) },
    ],
  },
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
    parts: [
      purpose('Stores each step of a checkout and passes it on.', 384),
      {
        across: 2,
        parts: Object.entries(CHECKOUT).map(([step, things], i) => ({
          frame: `${i + 1}. ${step}`,
          across: 4,
          parts: [...jobsOn(things, ['take in', 'find', 'pass on']), { steps: SUMMARY }],
        })),
      },
    ],
  },
  {
    title: 'Load test 2000',
    inactive: true,
    age: [30, 30],
    saves: 0,
    tags: ['experiments'],
    parts: [
      {
        across: 3,
        parts: BRANCHES.split(' ').map((town, i) => ({
          frame: `Test branch in ${town}`,
          across: 3,
          parts: flows(9, 100 + 9 * i, town.toLowerCase()),
        })),
      },
      // It stands close to the first flow, at which so large a blueprint opens. Smaller copies, in which tests work,
      // begin with the flows.
      purpose('Load test: nothing here is real work.', -64),
    ],
  },
  {
    title: 'Order processing',
    age: [80, 4],
    saves: 5,
    tags: ['orders', 'api'],
    by: { Tomas: 60, Robin: 40 },
    parts: [
      purpose('Adds up large orders and tells the carrier.'),
      { frame: 'Add up one line', steps: PROCESSING.line },
      { frame: 'Take in a large order', steps: PROCESSING.batch, isFirst: true },
      { frame: 'Send the catalogue to the partner', steps: PROCESSING.catalogue, isFirst: true },
    ],
  },
  {
    title: 'Customer club',
    age: [70, 12],
    saves: 3,
    tags: ['portal'],
    by: { Ines: 75, Tomas: 25 },
    across: 2,
    parts: CLUB,
  },
  {
    title: 'Long run 2000',
    inactive: true,
    age: [28, 28],
    saves: 0,
    tags: ['experiments'],
    parts: [purpose('Test: one long flow that adds up 198 bookings.'), { across: 4, parts: LONG_RUN }],
  },
  { title: 'Old newsletter', inactive: true, removed: 5, age: [400, 200], saves: 1, parts: flows(1, 7, 'newsletter') },
  {
    title: 'Test of Tuesday',
    inactive: true,
    removed: 30,
    age: [3, 2],
    saves: 0,
    steps: [['now', 'date_currentdate']],
  },
]
