import type { ActionRecord } from '../../studio/editor/model/records'

export type Picture = ReturnType<typeof pictureOf>

/** Blocks as far as an operator can tell them apart. */
export function pictureOf(blocks: Iterable<ActionRecord | null>) {
  const standing = [...blocks].filter((block) => block && !block.is_removed) as ActionRecord[]
  const sorted = (pins: readonly object[]) =>
    pins.map((pin) => JSON.stringify(pin, Object.keys(pin).toSorted())).toSorted()
  return Object.fromEntries(
    standing.map(({ _meta, type, label, position, in_pins, out_pins }) => [
      _meta.guid,
      { type, label, position, in_pins: sorted(in_pins), out_pins: sorted(out_pins) },
    ]),
  )
}

/** The blocks that differ: two whole canvases would say nothing to whoever reads the failure. */
export function differences(expected: Picture, found: Picture) {
  const guids = new Set([...Object.keys(expected), ...Object.keys(found)])
  const differing = [...guids].filter((guid) => JSON.stringify(expected[guid]) !== JSON.stringify(found[guid]))
  return Object.fromEntries(differing.map((guid) => [guid, { expected: expected[guid], found: found[guid] }]))
}

/** Wires that stand on one of their blocks only. */
export function brokenWires(blocks: readonly ActionRecord[]): string[] {
  const standing = blocks.filter(({ is_removed }) => !is_removed)
  const wires = (side: 'in_pins' | 'out_pins') =>
    standing.flatMap((block) =>
      block[side].flatMap(({ action_guid: other, out_id, in_id }) => {
        if (!other) return []
        const [from, to] = side === 'out_pins' ? [block._meta.guid, other] : [other, block._meta.guid]
        return `${from} ${out_id} -> ${to} ${in_id}`
      }),
    )
  const [ins, outs] = [new Set(wires('in_pins')), new Set(wires('out_pins'))]
  return [...[...ins].filter((wire) => !outs.has(wire)), ...[...outs].filter((wire) => !ins.has(wire))]
}
