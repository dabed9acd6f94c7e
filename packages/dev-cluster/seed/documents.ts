import { DAY, HOUR, MINUTE, type Fields, type Meta, type Store, type Stored } from '../store'
import type { Random } from '../store/random'
import { hasHistory } from './document-history'

interface One {
  i: number
  /** When it was made, in unix seconds. */
  at: number
  random: Random
}

const MONTHS_18 = 548 * DAY

const TOOLS = ['Spade', 'Fork', 'Rake', 'Hoe', 'Trowel', 'Shears', 'Saw', 'Axe', 'Broom', 'Hose', 'Barrow', 'Gloves']
const CUSTOMERS = ['De Groene Hof', 'Tuinland Noord', 'Garten Weber', 'Jardin Lemaire', 'Moss & Daughters', 'Hofje 12']
const PLACES = [
  { country: 'NL', city: 'Delft', postcode: '2611' },
  { country: 'NL', city: 'Zwolle', postcode: '8011' },
  { country: 'DE', city: 'Kleve', postcode: '47533' },
  { country: 'BE', city: 'Gent', postcode: '9000' },
]
const BRANDS = ['own', 'garden', 'tools']
const REASONS = ['Broken', 'Too heavy', 'Ordered twice']
const CARRIERS = ['North Parcel', 'Polder Post']

const euros = (random: Random, most: number) => random.int(100, most * 100) / 100
const order = (i: number) => `HM-${100_000 + i}`
const sku = (i: number) => `${TOOLS[i % TOOLS.length]!.toUpperCase()}-${100 + Math.floor(i / TOOLS.length)}`

function customer({ random }: One): Fields {
  const [name, place] = [random.pick(CUSTOMERS), random.pick(PLACES)]
  const email = `${name.toLowerCase().replaceAll(/[^a-z0-9]+/g, '.')}@mail.example`
  return { customer: name, email, country: place.country, address: { street: `Kade ${random.int(1, 90)}`, ...place } }
}

const orderLine = ({ random }: One) => ({
  sku: sku(random.int(0, 400)),
  quantity: random.int(1, 12),
  price: euros(random, 60),
})

/** How many documents a storage begins with, and what they hold. */
const CONTENTS: Record<string, [count: number, make: (one: One) => Fields]> = {
  orders: [
    18_240,
    (one) => {
      const lines = Array.from({ length: one.random.int(1, 4) }, () => orderLine(one))
      const total = lines.reduce((sum, line) => sum + line.quantity * line.price, 0)
      const status = one.random.pick(['new', 'packed', 'shipped', 'shipped', 'shipped', 'returned'])
      return {
        number: order(one.i),
        ...customer(one),
        status,
        currency: 'EUR',
        total: Math.round(total * 100) / 100,
        quantity: lines.length,
        lines,
        paid: one.random() > 0.1,
        urgent: one.random() > 0.9,
        ordered_at: one.at,
        ...(status !== 'new' && { shipped_at: one.at + one.random.int(4, 60) * HOUR }),
      }
    },
  ],
  order_lines: [61_005, (one) => ({ number: order(one.i >> 1), ...orderLine(one) })],
  customers: [4_310, (one) => ({ ...customer(one), name: `Customer ${one.i + 1}`, language: 'nl' })],
  products: [
    2_764,
    ({ i, random }) => ({
      sku: sku(i),
      name: TOOLS[i % 12],
      brand: random.pick(BRANDS),
      price: euros(random, 60),
      labels: ['new', 'ash wood'],
    }),
  ],
  stock: [2_764, ({ i, random }) => ({ sku: sku(i), stock: random.int(0, 240) })],
  invoices: [
    17_902,
    (one) => ({
      number: `F-${20_000 + one.i}`,
      invoice: { number: order(one.i) },
      ...customer(one),
      currency: 'EUR',
      total: euros(one.random, 900),
      due_at: one.at + 30 * DAY,
      paid: one.random() > 0.2,
    }),
  ],
  returns: [812, (one) => ({ number: order(one.i * 6), ...customer(one), note: one.random.pick(REASONS) })],
  parcels: [
    16_450,
    ({ i, at, random }) => ({
      number: order(i),
      carrier: random.pick(CARRIERS),
      tracking: random.hex(12),
      shipped_at: at,
      weight: euros(random, 25),
    }),
  ],
  suppliers: [96, ({ i }) => ({ name: `Supplier ${i + 1}`, brand: BRANDS[i % 3] })],
  scans: [20_480, ({ random }) => ({ sku: sku(random.int(0, 400)), quantity: random.int(1, 40) })],
  price_rules: [143, ({ i, random }) => ({ brand: BRANDS[i % 3], discount: random.int(1, 25) })],
  users: [12, ({ i }) => ({ name: `User ${i + 1}` })],
  old_catalogue: [5_120, ({ i, random }) => ({ sku: sku(i), price: euros(random, 40) })],
}

export const countAtFirst = (storage: string): number => CONTENTS[storage]?.[0] ?? 0

/** Beside these documents a storage with a history has some that are gone: two were removed, and one has expired. */
const GONE = ['removed', 'removed', 'expiry'] as const

/** The documents that a storage begins with, the same ones at every start. They grew in number over 18 months. */
export function firstDocuments(store: Store, storage: string, most = Infinity): Stored[] {
  const [all, make] = CONTENTS[storage] ?? [0, () => ({})]
  const count = Math.min(all, most)
  const random = store.random(`documents ${storage}`)
  const now = store.seconds()
  const isTold = hasHistory(storage)
  return Array.from({ length: count + (isTold ? GONE.length : 0) }, (_, i) => {
    const at = now - Math.round(MONTHS_18 * (1 - Math.sqrt(((i % count) + 1) / count))) - HOUR
    const [guid, update_hash] = [random.guid(), random.hex(32)]
    const updated = isTold ? Math.min(at + (1 + (i % 30)) * DAY, now - MINUTE) : at
    const _meta: Meta = { guid, created: at, updated, removed: 0, update_hash, entity: 1, storage }
    if (i >= count) _meta[GONE[i - count]!] = updated
    // There are tens of thousands: a copy of each would take as long again.
    return Object.assign(make({ i, at, random }), { _meta })
  })
}
