// Edits in a model's words, worked out into whole blocks.

import { GUID } from '#libs/blueprint-guid'
import { fieldsOf, guidOf, isWire, namesOf, present, type Fields, type Row, type Wire } from './cluster/blocks'
import { Refusal } from './refusals'
import type { Copy } from './staging'

type Edit = Record<string, unknown>

/** The types of out-pins, by block type and pin. */
export type PinTypes = (type: string, pin: string) => string | undefined

const FORMS =
  'An edit is one of {"add": name, "type": ..., "set": {...}}, {"set": {...}, "block": ...}, {"wire": "a.out -> b.in"}, {"wire": "5 -> b.in"}, {"unwire": "a.out -> b.in"} and {"remove": block}.'

const WIRE = /^\s*(.+?)\s*->\s*(\w+)\.(\S+)\s*$/s

export function applyEdits(rows: readonly Row[], edits: readonly Edit[], typeOfPin: PinTypes): Copy[] {
  const shown = present(rows)
  const names = namesOf(shown)
  const byName = new Map(shown.map((row) => [names.get(guidOf(row))!, guidOf(row)]))
  const blocks = new Map<string, Copy>(
    shown.map((row) => [
      guidOf(row),
      { ...fieldsOf(row), _meta: { guid: guidOf(row), update_hash: row._meta.update_hash } },
    ]),
  )
  const changed = new Set<string>()

  function keyOf(name: unknown): string {
    const key = byName.get(String(name)) ?? String(name)
    if (!blocks.has(key))
      throw new Refusal(`This blueprint has no block ${key.slice(0, 200)}. \`get_flow\` names them.`)
    return key
  }

  function change(key: string, fields: Fields): void {
    blocks.set(key, { ...blocks.get(key)!, ...fields })
    changed.add(key)
  }

  function changePins(key: string, side: 'in_pins' | 'out_pins', how: (pins: Wire[]) => Wire[]): void {
    change(key, { [side]: how(blocks.get(key)![side] ?? []) })
  }

  function endsOf(
    text: unknown,
  ): { from: string; out_id: string; to: string; in_id: string } | { value: unknown; to: string; in_id: string } {
    const [, source = '', target, in_id = ''] = WIRE.exec(String(text)) ?? []
    if (!target) throw new Refusal(`"${String(text).slice(0, 200)}" is no wire. ${FORMS}`)
    const to = keyOf(target)
    const [, from, out_id] = /^(\w+)\.(\S+)$/.exec(source) ?? []
    if (from && out_id && Number.isNaN(Number(source))) return { from: keyOf(from), out_id, to, in_id }
    try {
      return { value: JSON.parse(source), to, in_id }
    } catch {
      throw new Refusal(`${source.slice(0, 200)} is neither a pin of a block nor a JSON value. ${FORMS}`)
    }
  }

  function unwire(text: unknown): void {
    const ends = endsOf(text)
    const isIt = (pin: Wire, other: string, out_id: string) =>
      pin.action_guid === other && pin.out_id === out_id && pin.in_id === ends.in_id
    if ('value' in ends)
      return changePins(ends.to, 'in_pins', (pins) => pins.filter((pin) => isWire(pin) || pin.in_id !== ends.in_id))
    const { from, to, out_id } = ends
    changePins(to, 'in_pins', (pins) => pins.filter((pin) => !isIt(pin, from, out_id)))
    changePins(from, 'out_pins', (pins) => pins.filter((pin) => !isIt(pin, to, out_id)))
  }

  function wire(text: unknown): void {
    const ends = endsOf(text)
    const { to, in_id } = ends
    // A pin takes one wire or one constant, so whatever was there goes, at its other end, too.
    for (const old of (blocks.get(to)!.in_pins ?? []).filter((pin) => pin.in_id === in_id && isWire(pin))) {
      if (!blocks.has(old.action_guid!)) continue
      changePins(old.action_guid!, 'out_pins', (pins) =>
        pins.filter((pin) => !(pin.action_guid === to && pin.in_id === in_id && pin.out_id === old.out_id)),
      )
    }
    const free = (pins: Wire[]) => pins.filter((pin) => pin.in_id !== in_id)
    if ('value' in ends) return changePins(to, 'in_pins', (pins) => [...free(pins), { in_id, value: ends.value }])
    const { from, out_id } = ends
    const source = blocks.get(from)!
    const type = typeOfOut(source, out_id) ?? typeOfPin(String(source.type), out_id) ?? 'value'
    const entry = { type, out_id, in_id }
    changePins(to, 'in_pins', (pins) => [...free(pins), { action_guid: from, ...entry }])
    changePins(from, 'out_pins', (pins) => [...pins, { action_guid: to, ...entry }])
  }

  function remove(name: unknown): void {
    const key = keyOf(name)
    for (const [other, block] of blocks) {
      for (const side of ['in_pins', 'out_pins'] as const) {
        if (other !== key && block[side]?.some((pin) => pin.action_guid === key))
          changePins(other, side, (pins) => pins.filter((pin) => pin.action_guid !== key))
      }
    }
    if (GUID.test(key)) return change(key, { is_removed: true, in_pins: [], out_pins: [] })
    blocks.delete(key)
    changed.delete(key)
  }

  function add(name: string, type: unknown, set: Fields = {}): void {
    if (!/^[A-Za-z_]\w*$/.test(name) || byName.has(name) || blocks.has(name)) {
      throw new Refusal(
        `"${name.slice(0, 200)}" can't be the name of a new block: letters, digits and "_" that no other block has.`,
      )
    }
    if (typeof type !== 'string')
      throw new Refusal(`The new block ${name} needs a \`type\`. \`search_blocks\` finds them.`)
    blocks.set(name, { ...set, type, in_pins: [], out_pins: [], _meta: { guid: name } })
    changed.add(name)
  }

  for (const edit of edits) {
    if (typeof edit.add === 'string') add(edit.add, edit.type, edit.set as Fields | undefined)
    else if (edit.wire !== undefined) wire(edit.wire)
    else if (edit.unwire !== undefined) unwire(edit.unwire)
    else if (edit.remove !== undefined) remove(edit.remove)
    else if (typeof edit.set === 'object' && edit.set && edit.block) change(keyOf(edit.block), edit.set as Fields)
    else throw new Refusal(FORMS)
  }
  return [...changed].map((key) => blocks.get(key)!)
}

/** Pins that a block has beside those of its type, and those that are wired already, say their own type. */
function typeOfOut(block: Copy, out_id: string): string | undefined {
  const lists = [
    block.custom_out_pins,
    block.pre_custom_out_pins,
    (block.function as Fields | undefined)?.function_return_pins,
  ]
  const own = lists.flatMap((list) => (Array.isArray(list) ? (list as { id?: string; type?: string }[]) : []))
  const field = (Array.isArray(block.bp_fields) ? (block.bp_fields as { field?: string; type?: string }[]) : []).find(
    (one) => one?.field === out_id,
  )
  const wired = (block.out_pins ?? []).find((pin) => pin.out_id === out_id)
  return (
    own.find((pin) => pin?.id === out_id)?.type ??
    field?.type ??
    wired?.type ??
    (out_id.startsWith('flow') ? 'flow' : undefined)
  )
}
