import { createHash } from 'node:crypto'
import type { Shown } from '../blueprints/canvas'
import type { Draft, PinEntry } from '../blueprints/records'
import { blockText, wireText, type BlockLine, type WireLine } from './statements'

/** A block that the text shows, or that its change touches. */
export type TextBlock = Pick<Shown, 'guid' | 'block'>

/**
 * For each name in an exported text the guid of its block, and a digest of all that the text said of it. A block whose
 * lines nobody changed is left alone, whatever became of it meanwhile.
 */
export type Lock = Record<string, [guid: string, digest: string]>

export interface ExportOptions {
  title: string
  /** The fields that the blocks of this blueprint have where the text says nothing else. */
  defaults: Draft
  positions: boolean
}

/** Fields that are no settings in the text: it has them elsewhere, or they are measured or follow from it. */
const NO_SETTING = new Set([
  '_meta',
  'unsaved',
  'searchresults',
  'type',
  'position',
  'in_pins',
  'out_pins',
  'blueprint_guid',
  'blueprint_title',
  'is_created',
  'is_removed',
  'placeholder_width',
  'placeholder_height',
  'min_width',
])
export const isSetting = (key: string): boolean => !NO_SETTING.has(key) && !/^(?:_|modified_)/.test(key)

export const isConstant = (entry: PinEntry): boolean =>
  !entry.action_guid && !entry.dragging && entry.value !== undefined

type Line = { block: Omit<BlockLine, 'pos'>; wires: Omit<WireLine, 'pos'>[] }

export function exportText(blocks: readonly TextBlock[], { title, defaults, positions }: ExportOptions) {
  const names = namesOf(blocks)
  const nameOf = (guid: string) => names.get(guid) ?? guid
  const known = { in_pins: wiresAt(blocks, 'in_pins'), out_pins: wiresAt(blocks, 'out_pins') }

  const lines = blocks.map(({ guid, block }): Line => {
    const settings = Object.entries(block).filter(
      ([key, value]) => isSetting(key) && value !== undefined && value !== defaults[key],
    )
    const [top, left] = block.position ?? []
    const here = nameOf(guid)
    const ins = (block.in_pins ?? []).flatMap((entry): Line['wires'] => {
      const to = { name: here, pin: String(entry.in_id ?? '') }
      if (isConstant(entry)) return [{ from: { value: entry.value }, to }]
      if (!entry.action_guid) return []
      const from = { name: nameOf(entry.action_guid), pin: String(entry.out_id ?? '') }
      return [{ from, to, ...(!known.out_pins.has(keyOf(entry.action_guid, entry, guid)) && { only: 'inonly' }) }]
    })
    const outs = (block.out_pins ?? []).flatMap((entry): Line['wires'] => {
      if (!entry.action_guid || known.in_pins.has(keyOf(guid, entry, entry.action_guid))) return []
      const from = { name: here, pin: String(entry.out_id ?? '') }
      return [{ from, to: { name: nameOf(entry.action_guid), pin: String(entry.in_id ?? '') }, only: 'outonly' }]
    })
    return {
      block: {
        name: here,
        type: String(block.type),
        settings: Object.fromEntries(settings),
        ...(positions && top !== undefined && left !== undefined && { xy: [left, top] }),
      },
      wires: [...ins, ...outs],
    }
  })

  const digests = digestsOf(
    lines.map(({ block }) => block),
    lines.flatMap(({ wires }) => wires),
  )
  const lock: Lock = Object.fromEntries(blocks.map(({ guid }) => [nameOf(guid), [guid, digests.get(nameOf(guid))!]]))
  const texts = lines.map(({ block, wires }) => [blockText(block), ...wires.map(wireText)].join('\n'))
  return { source: `${[`// ${title.replace(/\s+/g, ' ')}`, ...texts].join('\n\n')}\n`, lock }
}

/** A digest for each block of all that the lines say of it, its wires in any order. */
export function digestsOf(blocks: readonly Omit<BlockLine, 'pos'>[], wires: readonly Omit<WireLine, 'pos'>[]) {
  const touching = new Map<string, string[]>(blocks.map(({ name }) => [name, []]))
  for (const wire of wires) {
    const ends = new Set(['name' in wire.from ? wire.from.name : wire.to.name, wire.to.name])
    for (const name of ends) touching.get(name)?.push(wireText(wire))
  }
  return new Map(
    blocks.map((block) => {
      const all = [blockText(block), ...touching.get(block.name)!.toSorted()].join('\n')
      return [block.name, createHash('md5').update(all).digest('base64url')]
    }),
  )
}

function namesOf(blocks: readonly TextBlock[]): Map<string, string> {
  const taken = new Set<string>()
  return new Map(
    blocks.map(({ guid, block }) => {
      const words = [block.label, block.type, 'block'].map((text) => String(text ?? '').replace(/\W+/g, '_'))
      const word = words.map((text) => text.replace(/^_+|_+$/g, '')).find(Boolean)!
      let digits = 4
      const name = () => `${/^\d/.test(word) ? '_' : ''}${word}_${guid.slice(0, digits)}`
      while (taken.has(name())) digits++
      taken.add(name())
      return [guid, name()]
    }),
  )
}

const keyOf = (from: string, { out_id, in_id }: PinEntry, to: string) => [from, out_id, in_id, to].join('\n')

const wiresAt = (blocks: readonly TextBlock[], side: 'in_pins' | 'out_pins') =>
  new Set(
    blocks.flatMap(({ guid, block }) =>
      (block[side] ?? []).flatMap((entry) => {
        if (!entry.action_guid) return []
        const [from, to] = side === 'in_pins' ? [entry.action_guid, guid] : [guid, entry.action_guid]
        return [keyOf(from, entry, to)]
      }),
    ),
  )
