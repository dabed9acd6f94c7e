import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { shapeErrors } from '../../blueprints/validation'
import type { Change } from '../../blueprints/changes'
import type { Block, BlockType, Blueprint } from '../../blueprints/records'
import { createSite, type Site } from '../../site'
import { INCIDENT, incidentStart } from '../incident'
import { PROFILES } from '../profiles'
import { pinsOf } from './pins'

const open = (profile = PROFILES[0], now = Date.now) => createSite({ profile, seed: 'one', now, quiet: true })
const all = <T extends object>(site: Site, name: string) => site.cluster.store.collection<T>(name).all()
const ofEvery = (site: Site) => {
  const titles = new Map(all<Blueprint>(site, 'blueprints').map(({ title, _meta }) => [_meta.guid, title]))
  return all<Block>(site, 'blueprintactions').map((block) => ({ block, title: titles.get(block.blueprint_guid)! }))
}

let site: Site
beforeAll(() => void (site = open()))
afterAll(() => site.end())

describe('the first blueprints', () => {
  it('have as many blocks as each is there for', () => {
    const sizes = new Map<string, number>()
    for (const { title } of ofEvery(site)) sizes.set(title, (sizes.get(title) ?? 0) + 1)
    expect(Object.fromEntries(sizes)).toMatchObject({
      'Order intake': 34,
      'Invoice mail': 9,
      'Return labels': 15,
      'Stock sync': 26,
      'Price rules': 55,
      'Customer portal': 47,
      'Shared functions': 40,
      'Warehouse scanner': 150,
      'Night reports': 24,
      Checkout: 421,
      'Load test 2000': 2001,
      'Block museum': all(site, 'blueprintactiontypes').length,
    })
  })

  it('join their blocks by wires that stand on both, between pins that both have', () => {
    const blocks = new Map(all<Block>(site, 'blueprintactions').map((block) => [block._meta.guid, block]))
    const types = new Map(all<BlockType>(site, 'blueprintactiontypes').map((type) => [type.type, type]))
    const hasPin = (block: Block, side: 'in' | 'out', id?: string) =>
      pinsOf(types.get(block.type!)!, block, side).some((pin) => pin.id === id)
    let wires = 0
    for (const { block, title } of ofEvery(site)) {
      expect(types.has(block.type!), block.type).toBe(true)
      for (const { action_guid, ...wire } of block.out_pins!) {
        const target = blocks.get(action_guid!)
        if (!target && title === 'Price rules') continue
        wires++
        expect(target!.in_pins).toContainEqual({ action_guid: block._meta.guid, ...wire })
        expect([hasPin(block, 'out', wire.out_id), hasPin(target!, 'in', wire.in_id)], block.type).toEqual([true, true])
      }
      const incoming = block.in_pins!.filter(({ action_guid }) => action_guid)
      for (const { action_guid } of incoming) {
        expect(blocks.get(action_guid!)!.out_pins!.some((pin) => pin.action_guid === block._meta.guid)).toBe(true)
      }
    }
    expect(wires).toBeGreaterThan(3500)
  })

  it('could be written as they are, but for the faults that show findings', () => {
    const types = new Map(all<BlockType>(site, 'blueprintactiontypes').map((type) => [type.type, type]))
    const found = ofEvery(site).flatMap(({ block, title }) =>
      shapeErrors(block, (type) => types.get(type)).map(({ code }) => `${title}: ${code}`),
    )
    expect(found).toEqual(['Price rules: unknown_type', 'Price rules: whitespace_id', 'Block museum: unknown_type'])
  })

  it('lie apart from each other, and whole inside their frames', () => {
    const box = ({ position: [top, left] = [0, 0], ...block }: Block) => ({
      top,
      left,
      frame: block.type === 'group',
      bottom: top + Number(block.height ?? block.placeholder_height),
      right: left + Number(block.width ?? block.placeholder_width),
    })
    const blocks = ofEvery(site)
    for (const title of new Set(blocks.map((one) => one.title))) {
      const own = blocks.filter((one) => one.title === title)
      const placed = own.map(({ block }) => box(block)).toSorted((a, b) => a.left - b.left || a.top - b.top)
      for (const [i, a] of placed.entries()) {
        for (const b of placed.slice(i + 1)) {
          if (b.left >= a.right) break
          if (b.top >= a.bottom || a.top >= b.bottom) continue
          const inside = a.frame && b.right <= a.right && b.top >= a.top && b.bottom <= a.bottom
          expect(inside, `${title}: ${JSON.stringify([a, b])}`).toBe(true)
        }
      }
    }
  })

  it('are the same at every start and after every reset, counted back from then', () => {
    const guids = (from: Site) => ofEvery(from).map(({ block }) => [block._meta.guid, block._meta.update_hash])
    const before = guids(site)
    const later = open(undefined, () => Date.now() + 3_600_000)
    expect(guids(later)).toEqual(before)
    const [first, moved] = [site, later].map((one) => all<Block>(one, 'blueprintactions')[0]!._meta.updated) as [
      number,
      number,
    ]
    expect(moved - first).toBeGreaterThan(3_500)
    later.reset()
    expect(guids(later)).toEqual(before)
    later.end()
  })
})

it('has saves with every kind of change, and the one that began the trouble of last night', () => {
  const saves = all<Change>(site, 'blueprintchanges')
  expect(new Set(saves.flatMap((save) => save.noticeable_changes.map(({ type }) => type)))).toEqual(
    new Set([
      'changed_in_pins',
      'changed_out_pins',
      'changed_fields',
      'changed_storages',
      'changed_scopes',
      'changed_value',
      'changed_array',
      'changed_field_type',
      'active_state',
      'removed_action',
      'added_page',
      'removed_validation',
      'renamed',
    ]),
  )
  const cause = saves.findLast(({ blueprint_title }) => blueprint_title === INCIDENT.blueprint)!
  expect(cause).toMatchObject({
    _meta: { created: incidentStart(site.cluster.store) },
    created_by: { user: { username: INCIDENT.savedBy } },
    noticeable_changes: [
      { type: 'removed_action' },
      { type: 'changed_in_pins', action_type: 'condition_higher' },
      { type: 'changed_out_pins' },
      { type: 'changed_fields' },
    ],
  })
})

it('gives the second cluster the three flows that work for the shop', () => {
  const second = open(PROFILES[1])
  expect(all<Blueprint>(second, 'blueprints').map(({ title }) => title)).toEqual([
    'Shared functions',
    'Order intake',
    'Invoice mail',
  ])
  second.end()
})
