import type { Store } from '../store'
import { isTombstone } from './drafts'
import type { Block, Blueprint, PinEntry } from './records'

/** Makes a blueprint with exactly so many blocks: those of another one, again and again below each other. */
export function cloneBlueprint(store: Store, from: string, count: number) {
  const blueprints = store.collection<Blueprint>('blueprints')
  const blocks = store.collection<Block>('blueprintactions')
  const { _meta, ...blueprint } = blueprints.get(from)
  const originals = blocks.all().filter((block) => block.blueprint_guid === from && !isTombstone(block))
  if (originals.length === 0) throw new Error('A blueprint without blocks cannot be cloned')
  const random = store.random(`clone ${blueprints.all().length}`)
  const title = `${blueprint.title}, ${count} blocks`
  const clone = blueprints.seed({ ...blueprint, title, short_id: random.hex(8) }, { guid: random.guid() })

  const tops = originals.map((block) => block.position?.[0] ?? 0)
  const bottoms = originals.map((block, i) => tops[i]! + Number(block.height ?? block.placeholder_height ?? 0))
  const tall = Math.max(...bottoms) - Math.min(...tops) + 96
  for (let first = 0; first < count; first += originals.length) {
    const round = originals.slice(0, count - first)
    const guids = new Map(round.map((block) => [block._meta.guid, random.guid()]))
    const wired = (pins: PinEntry[] = []) =>
      pins.flatMap((pin) => {
        const other = pin.action_guid && guids.get(pin.action_guid)
        return pin.action_guid && !other ? [] : [{ ...pin, ...(other && { action_guid: other }) }]
      })
    for (const { _meta, unsaved: _, ...block } of round) {
      const [top, left] = block.position ?? [0, 0]
      const moved: [number, number] = [top + (first / originals.length) * tall, left]
      const pins = { in_pins: wired(block.in_pins), out_pins: wired(block.out_pins) }
      const own = { blueprint_guid: clone._meta.guid, blueprint_title: title, position: moved }
      blocks.seed({ ...block, ...pins, ...own }, { guid: guids.get(_meta.guid) })
    }
  }
  return clone
}
