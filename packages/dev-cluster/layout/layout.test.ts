import { array, assert, boolean, nat, property, record, tuple } from 'fast-check'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Block, BlockType, Blueprint } from '../blueprints/records'
import { PROFILES } from '../seed/profiles'
import { createSite, type Site } from '../site'
import { touch } from './boxes'
import { layOut, type Box, type Item, type LayoutOrder, type Mode, type Wire } from './layout'
import { itemOf, wiresOf } from './measures'

let site: Site
beforeAll(() => void (site = createSite({ profile: PROFILES[0], seed: 'one', now: Date.now, quiet: true })))
afterAll(() => site.end())

function seeded() {
  const { store } = site.cluster
  const types = new Map(
    store
      .collection<BlockType>('blueprintactiontypes')
      .all()
      .map((type) => [type.type, type]),
  )
  const blocks = store.collection<Block>('blueprintactions').all()
  return store
    .collection<Blueprint>('blueprints')
    .all()
    .map(({ title, _meta }) => {
      const own = blocks.filter(({ blueprint_guid }) => blueprint_guid === _meta.guid)
      const drawn = own.map((block) => ({ guid: block._meta.guid, block, type: types.get(block.type!) }))
      return { title, items: drawn.map(itemOf), wires: wiresOf(drawn) }
    })
}

const isIn = (frame: Box, { top, left }: Box) =>
  top >= frame.top && top <= frame.top + frame.height && left >= frame.left && left <= frame.left + frame.width
const framesOf = (items: readonly Item[]) => {
  const frames = items.filter(({ kind }) => kind === 'frame')
  const around = (item: Item) => frames.filter((frame) => frame !== item && isIn(frame, item))
  return items.map((item) =>
    around(item)
      .map(({ guid }) => guid)
      .toSorted(),
  )
}
const placed = (items: readonly Item[], boxes: ReadonlyMap<string, Box>) =>
  items.map((item) => ({ ...item, ...boxes.get(item.guid)! }))

/** Pairs that overlap, but for frames and what stands whole in them. */
function overlaps(items: readonly Item[]): [Item, Item][] {
  const sorted = items.toSorted((a, b) => a.left - b.left)
  const end = (item: Item) => ({ ...item, top: item.top + item.height, left: item.left + item.width })
  const isWholeIn = (a: Item, b: Item) => a.kind === 'frame' && isIn(a, b) && isIn(a, end(b))
  return sorted.flatMap((a, i) => {
    const found: [Item, Item][] = []
    for (const b of sorted.slice(i + 1)) {
      if (b.left >= a.left + a.width) break
      if (touch(a, b, 0) && !isWholeIn(a, b) && !isWholeIn(b, a)) found.push([a, b])
    }
    return found
  })
}

function expectSound(order: LayoutOrder, note: string) {
  const { boxes } = layOut(order)
  const after = placed(order.items, boxes)
  expect(overlaps(after), note).toEqual([])
  expect(framesOf(after), note).toEqual(framesOf(order.items))
  return after
}

describe.each<Mode>(['tidy', 'arrange'])('%s', (mode) => {
  it('lays out every first blueprint without overlaps, its frames kept together, then finds nothing to change', () => {
    for (const { title, items, wires } of seeded()) {
      const { boxes, newFrame } = layOut({ items, wires, mode })
      const after = placed(items, boxes)
      expect(overlaps(after), title).toEqual([])
      if (!newFrame) expect(framesOf(after), title).toEqual(framesOf(items))
      expect(
        after.every(({ top, left }) => top % 32 === 0 && left % 32 === 0),
        title,
      ).toBe(true)
      const frame: Item[] = newFrame ? [{ guid: 'new', kind: 'frame', ...newFrame }] : []
      const again = layOut({ items: [...after, ...frame], wires, mode })
      expect(placed(items, again.boxes), title).toEqual(after)
    }
  })
})

it('leaves held blocks and those outside the scope in place, and nothing gets in their way', () => {
  const large = seeded().filter(({ items }) => items.length > 20 && items.length < 500)
  const seed = record({ from: nat(), to: nat(), held: array(nat(), { maxLength: 4 }), at: nat() })
  assert(
    property(seed, ({ from, to, held, at }) => {
      const { title, items, wires } = large[at % large.length]!
      const guidAt = (index: number) => items[index % items.length]!.guid
      const [start, end] = [from % items.length, to % items.length].toSorted((a, b) => a - b)
      const scope = new Set(items.slice(start, end! + 1).map(({ guid }) => guid))
      const order = { items, wires, mode: 'tidy' as const, scope, held: new Set(held.map(guidAt)) }
      const after = expectSound(order, title)
      const boxOf = ({ top, left }: Item) => [top, left]
      for (const guid of order.held) {
        const find = (list: readonly Item[]) => boxOf(list.find((one) => one.guid === guid)!)
        expect(find(after)).toEqual(find(items))
      }
    }),
    { numRuns: 300 },
  )
})

const wire = (from: string, to: string, flow = true): Wire => ({ from, to, fromY: 90, toY: 90, flow })

it('undoes any tangle: blocks anywhere, wires in circles', () => {
  const place = record({ top: nat(3000), left: nat(3000) })
  const wires = array(tuple(nat(39), nat(39), boolean()), { maxLength: 60 })
  assert(
    property(array(place, { minLength: 1, maxLength: 40 }), wires, (places, ends) => {
      const size = { width: 288, height: 100 }
      const items = places.map((at, i): Item => ({ ...at, ...size, guid: String(i), kind: 'block' }))
      const own = ends.map(([from, to, flow]) => wire(String(from), String(to), flow))
      expectSound({ items, wires: own, mode: 'tidy' }, '')
    }),
  )
})

it('puts a flow in columns from its start, straight and with room for the wires', () => {
  const block = (guid: string): Item => ({ guid, kind: 'block', top: 0, left: 0, width: 200, height: 100 })
  const items = ['log', 'value', 'start', 'mail'].map(block)
  const wires = [wire('start', 'mail'), wire('mail', 'log'), wire('value', 'log', false)]
  const { boxes } = layOut({ items, wires, mode: 'tidy' })
  const at = (guid: string) => boxes.get(guid)!
  const [start, mail, log] = ['start', 'mail', 'log'].map(at) as [Box, Box, Box]
  expect([mail.left - start.left, log.left - mail.left]).toEqual([320, 320])
  expect([mail.top, log.top]).toEqual([start.top, start.top])
  expect(at('value')).toMatchObject({ left: mail.left, top: mail.top + 192 })
})

it('counts with no size that nothing on the canvas can have', () => {
  const heightOf = (placeholder_height: unknown) =>
    itemOf({ guid: 'a', block: { placeholder_height }, type: undefined }).height
  expect(['tall', -300, 1e9, '220'].map(heightOf)).toEqual([160, 160, 160, 220])
})

it('lays out 2,000 blocks in well under a second', () => {
  const { items, wires } = seeded().find(({ title }) => title === 'Load test 2000')!
  const blocks = items.filter(({ kind }) => kind === 'block')
  const scattered = blocks.map((item, i) => ({ ...item, top: (i * 331) % 9000, left: (i * 577) % 12000 }))
  for (const list of [items, scattered]) {
    const times = [1, 2, 3].map(() => {
      const start = performance.now()
      layOut({ items: list, wires, mode: 'tidy' })
      return performance.now() - start
    })
    // The best of three: other work on the machine is not what this measures.
    expect(Math.min(...times)).toBeLessThan(500)
  }
})
