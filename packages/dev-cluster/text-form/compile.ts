import { isDeepStrictEqual } from 'node:util'
import type { GraphIssue, ShapeError, WrittenBlock } from '../blueprints/validation'
import type { Draft, PinEntry } from '../blueprints/records'
import { digestsOf, isConstant, isSetting, type Lock, type TextBlock } from './export'
import { readStatements, type BlockLine, type Fault, type Place, type WireLine } from './statements'

/** The faults for which a write of these blocks would be refused, and what would be found in them besides. */
export type Check = (copies: readonly WrittenBlock[]) => {
  results: { errors: ShapeError[] }[]
  graph_errors: GraphIssue[]
  findings: { guid: string; path?: string; code: string; message?: string }[]
}

export interface CompileOptions {
  lock: Lock
  /** The blocks as they are now. */
  blocks: readonly TextBlock[]
  defaults: Draft
  /** The type of a wire from this pin. */
  typeOfPin(block: Draft, pin: string): string | undefined
  check: Check
}

export interface Compiled {
  errors: Fault[]
  warnings: string[]
  /** New blocks carry their names for guids, and so do the wires to them. */
  create: TextBlock[]
  update: (TextBlock & { layout_only: boolean })[]
  remove: TextBlock[]
  /** Blocks that the text changes and that somebody else has removed meanwhile. */
  gone: string[]
}

const GUID = /^[a-f0-9]{64}[a-z]\d{2}$/

export function compile(source: string, options: CompileOptions): Compiled {
  const { lock, defaults, typeOfPin, check } = options
  const { blocks: lines, wires: all, errors } = readStatements(source)
  const now = new Map(options.blocks.map((one) => [one.guid, one]))
  const byName = new Map<string, BlockLine>()
  const say = (pos: Place, msg: string) => void errors.push({ pos, msg })
  for (const line of lines) {
    if (byName.has(line.name)) say(line.pos, `${line.name} stands here twice`)
    byName.set(line.name, line)
  }
  const locked = new Map(Object.entries(lock))
  const guidOf = (name: string) => locked.get(name)?.[0] ?? name
  const isKnown = (name: string) => byName.has(name) || GUID.test(name)
  const wires = all.filter(({ from, to, pos }) => {
    const missing = [...('name' in from ? [from.name] : []), to.name].find((name) => !isKnown(name))
    if (missing !== undefined) say(pos, `No block is called ${missing}`)
    return missing === undefined
  })

  const digests = digestsOf(lines, wires)
  const touched = [...byName.values()].filter(({ name }) => locked.get(name)?.[1] !== digests.get(name))
  const places = new Map<unknown, Place>()
  const written = touched.map((line) => {
    const guid = guidOf(line.name)
    const before = now.get(guid)
    const block = blockFrom(line, before?.block)
    places.set(guid, line.pos)
    return { guid, before, block, isNew: !locked.has(line.name) }
  })

  function blockFrom(line: BlockLine, before: Draft = {}): Draft {
    const kept = Object.entries(before).filter(([key, value]) => !isSetting(key) || value === undefined)
    const silent = Object.entries(defaults).filter(([key]) => !Object.hasOwn(line.settings, key))
    const own = wires.filter(({ from, to }) => to.name === line.name || ('name' in from && from.name === line.name))
    return {
      ...Object.fromEntries(kept),
      type: line.type,
      ...Object.fromEntries(silent),
      ...line.settings,
      ...(line.xy && { position: [line.xy[1], line.xy[0]] }),
      in_pins: pinsFrom(
        own.filter(({ to, only }) => to.name === line.name && only !== 'outonly'),
        'in_pins',
        before,
      ),
      out_pins: pinsFrom(
        own.filter(({ from, only }) => 'name' in from && from.name === line.name && only !== 'inonly'),
        ...(['out_pins', before] as const),
      ),
    }
  }

  /** The entries for these wires. Those that were there stay as they were, with all that they carry and in order. */
  function pinsFrom(own: readonly WireLine[], side: 'in_pins' | 'out_pins', before: Draft): PinEntry[] {
    const wanted = own.map((line) => ({ line, entry: entryFrom(line, side) }))
    const kept = (before[side] ?? []).flatMap((old) => {
      if (!old.action_guid && !isConstant(old)) return [old]
      const at = wanted.findIndex(({ entry }) => isSame(entry, old))
      if (at < 0) return []
      places.set(old, wanted[at]!.line.pos)
      wanted.splice(at, 1)
      return [old]
    })
    for (const { entry, line } of wanted) places.set(entry, line.pos)
    return [...kept, ...wanted.map(({ entry }) => entry)]
  }

  function entryFrom({ from, to }: WireLine, side: 'in_pins' | 'out_pins'): PinEntry {
    if ('value' in from) return { in_id: to.pin, value: from.value }
    const source = byName.get(from.name)
    const type = source && typeOfPin({ ...source.settings, type: source.type }, from.pin)
    const action_guid = guidOf(side === 'in_pins' ? from.name : to.name)
    return { action_guid, type: type ?? 'value', out_id: from.pin, in_id: to.pin }
  }

  const isSaid = (block: Draft, before: Draft) => isDeepStrictEqual(contentOf(block), contentOf(before))
  const changed = written.filter(({ before, block }) => !before || !isSaid(block, before.block))
  const gone = changed.filter(({ before, isNew }) => !before && !isNew).map(({ guid }) => guid)
  const copies = changed.map(({ guid, block }) => ({ ...block, _meta: { guid } }))
  const found = check(copies)
  const placeOf = (copy: (typeof copies)[number], path = '') => {
    const [, side, index] = /^(in_pins|out_pins)\[(\d+)\]/.exec(path) ?? []
    const entry = side && copy[side as 'in_pins']?.[Number(index)]
    return places.get(entry) ?? places.get(copy._meta.guid)!
  }
  for (const [i, copy] of copies.entries()) {
    for (const { path, code, did_you_mean } of found.results[i]!.errors) {
      say(placeOf(copy, path), `${WORDS[code] ?? code.replaceAll('_', ' ')}${did_you_mean ? `: ${did_you_mean}?` : ''}`)
    }
  }
  for (const { guid, reason, wire } of found.graph_errors) {
    say(places.get(wire) ?? places.get(guid)!, WORDS[reason] ?? reason.replaceAll('_', ' '))
  }
  const warnings = found.findings.map(({ guid, path, code, message }) => {
    const { line, col } = placeOf(
      copies.find(({ _meta }) => _meta.guid === guid)!,
      path,
    )
    return `${line}:${col}: warning: ${message ?? WORDS[code] ?? code.replaceAll('_', ' ')}`
  })

  return {
    errors: errors.toSorted((a, b) => a.pos.line - b.pos.line || a.pos.col - b.pos.col),
    warnings,
    create: changed.filter(({ isNew }) => isNew).map(({ guid, block }) => ({ guid, block })),
    update: changed.flatMap(({ guid, block, before }) => {
      if (!before) return []
      const layout_only = isDeepStrictEqual({ ...block, position: 0 }, { ...before.block, position: 0 })
      return [{ guid, block, layout_only }]
    }),
    remove: [...locked].flatMap(([name, [guid]]) => (byName.has(name) ? [] : (now.get(guid) ?? []))),
    gone,
  }
}

const contentOf = (block: Draft) => ({ ...block, in_pins: block.in_pins ?? [], out_pins: block.out_pins ?? [] })

const isSame = (a: PinEntry, b: PinEntry): boolean =>
  (a.action_guid ?? '') === (b.action_guid ?? '') &&
  String(a.in_id ?? '') === String(b.in_id ?? '') &&
  (a.action_guid ? String(a.out_id ?? '') === String(b.out_id ?? '') : isDeepStrictEqual(a.value, b.value))

const WORDS: Record<string, string> = {
  unknown_type: 'This cluster has no such block type',
  invalid_pin: 'A wire needs a pin at both ends',
  duplicate_in_pin: 'Another wire leads to this pin already',
  duplicate_wire: 'This wire stands here twice',
  whitespace_id: 'The id of a pin has a blank in it',
  dangling_action_guid: 'This wire leads to a block that no longer exists',
  orphan_in_pin: 'Only one of the two blocks knows of this wire',
  orphan_out_pin: 'Only one of the two blocks knows of this wire',
}
