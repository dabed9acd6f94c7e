// What the cluster finds wrong with blocks that a page writes: first each block by itself, then the wires between them.

import type { BlockFields, BlockType, PinEntry } from './records'

/** One fault in the fields of one block. */
export interface ShapeError {
  path: string
  code: string
  did_you_mean?: string
  allowed?: string[]
  /** For a duplicate, the path of the other one. */
  conflict?: string
  message?: string
}

/** One fault in the wiring. Only errors carry a severity: pages leave out what is called a warning. */
export interface GraphIssue {
  guid: string
  index: number
  reason: string
  pin: string
  target: string
  wire: PinEntry
  severity?: 'error'
}

export type Types = (type: string) => BlockType | undefined
export type WrittenBlock = BlockFields & { _meta?: { guid?: string; update_hash?: string } }

const SIDES = ['in_pins', 'out_pins'] as const
const CUSTOM = ['custom_pins', 'custom_in_pins', 'custom_out_pins']

export const guidOf = (block: WrittenBlock): string => block._meta?.guid ?? ''

export function shapeErrors(block: BlockFields, types: Types): ShapeError[] {
  return [...typeErrors(block.type, types), ...SIDES.flatMap((side) => wireErrors(block, side)), ...idErrors(block)]
}

function typeErrors(type: string | undefined, types: Types): ShapeError[] {
  if (!type) return [{ path: 'type', code: 'missing_type' }]
  const known = types(type)
  if (known && !known.alias_of) return []
  const alias = known?.alias_of
  const message = alias ? `${type} is an alias of ${alias}` : `${type} is no block type of this cluster`
  return [{ path: 'type', code: 'unknown_type', did_you_mean: alias, message }]
}

function wireErrors(block: BlockFields, side: (typeof SIDES)[number]): ShapeError[] {
  const seen = new Map<string, string>()
  return wiresOf(block, side).flatMap(({ wire, path }) => {
    const missing = (['in_id', 'out_id'] as const).find((key) => !wire[key])
    if (missing) return [{ path: `${path}.${missing}`, code: 'invalid_pin' }]
    const same = seen.get(keyOf(wire))
    const taken = side === 'in_pins' ? seen.get(wire.in_id!) : undefined
    if (same) return [{ path, code: 'duplicate_wire', conflict: same }]
    if (taken) return [{ path, code: 'duplicate_in_pin', conflict: taken }]
    seen.set(keyOf(wire), path).set(wire.in_id!, path)
    return []
  })
}

const keyOf = ({ action_guid, out_id, in_id }: PinEntry) => `${action_guid}\n${out_id}\n${in_id}`

const idErrors = (block: BlockFields): ShapeError[] =>
  CUSTOM.flatMap((list) =>
    listIn<{ id?: unknown }>(block[list]).flatMap((pin, index) => {
      const id = String(pin?.id ?? '')
      if (!/\s/.test(id)) return []
      return [{ path: `${list}[${index}].id`, code: 'whitespace_id', did_you_mean: id.trim().replace(/\s+/g, '_') }]
    }),
  )

/** The blocks after the first that carry the guid of an earlier one. */
export function duplicates(blocks: readonly WrittenBlock[]): Set<WrittenBlock> {
  const guids = new Set<string>()
  return new Set(blocks.filter((block) => guids.size === guids.add(guidOf(block)).size))
}

/** Wires to blocks that exist nowhere. */
export function danglingWires(blocks: readonly WrittenBlock[], exists: (guid: string) => boolean): GraphIssue[] {
  return blocks.flatMap((block, index) =>
    SIDES.flatMap((pin) =>
      wiresOf(block, pin)
        .filter(({ wire }) => !exists(wire.action_guid!))
        .map(({ wire }) => ({
          guid: guidOf(block),
          index,
          reason: 'dangling_action_guid',
          pin,
          target: wire.action_guid!,
          wire,
          severity: 'error' as const,
        })),
    ),
  )
}

const OTHER_END = {
  in_pins: { side: 'out_pins', reason: 'orphan_in_pin', id: 'in_id' },
  out_pins: { side: 'in_pins', reason: 'orphan_out_pin', id: 'out_id' },
} as const

/** Wires that the block at their other end does not know of. */
export function orphanWires(
  blocks: readonly WrittenBlock[],
  find: (guid: string) => BlockFields | undefined,
): GraphIssue[] {
  function isKnown({ action_guid, ...wire }: PinEntry, guid: string, side: (typeof SIDES)[number]): boolean {
    const key = keyOf({ ...wire, action_guid: guid })
    return wiresOf(find(action_guid!) ?? {}, side).some((entry) => keyOf(entry.wire) === key)
  }
  return blocks.flatMap((block, index) =>
    SIDES.flatMap((from) => {
      const { side, reason, id } = OTHER_END[from]
      const guid = guidOf(block)
      const orphans = wiresOf(block, from).filter(({ wire }) => !isKnown(wire, guid, side))
      return orphans.map(({ wire }) => ({ guid, index, reason, pin: wire[id]!, target: wire.action_guid!, wire }))
    }),
  )
}

const wiresOf = (block: BlockFields, side: (typeof SIDES)[number]) =>
  listIn<PinEntry>(block[side]).flatMap((wire, index) =>
    wire?.action_guid ? [{ wire, path: `${side}[${index}]` }] : [],
  )

const listIn = <T>(value: unknown): T[] => (Array.isArray(value) ? value : [])
