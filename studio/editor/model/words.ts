import type { ValidationFinding } from './findings'
import type { ActionRecord } from './records'

/** A part of a sentence: plain text, a value from a record, or the name of a block. */
export type WordSegment = string | { readonly code: string } | { readonly name: string }
export type Words = readonly WordSegment[]

/** What the sentences about findings can ask about the canvas. */
export interface ValidationContext {
  block(guid: string): ActionRecord | undefined
  typeName(type: string): string | null
}

const KNOWS_NOTHING: ValidationContext = { block: () => undefined, typeName: () => null }

export const codeWord = (value: unknown): WordSegment => ({ code: String(value) })
export const nameWord = (value: unknown): WordSegment => ({ name: String(value) })

/** Writes a sentence as a template with segments in it. */
export function say(texts: TemplateStringsArray, ...segments: (WordSegment | Words)[]): WordSegment[] {
  return texts
    .flatMap((text, index) => [text, ...[segments[index] ?? ''].flat()])
    .filter((segment) => segment !== '') as WordSegment[]
}

export const wordsToText = (segments: Words): string =>
  segments.map((part) => (typeof part === 'string' ? part : 'code' in part ? part.code : part.name)).join('')

export function blockLabel(guid: string | null | undefined, context = KNOWS_NOTHING): string | null {
  const block = guid ? context.block(guid) : undefined
  return block ? String(block.label ?? '').trim() || context.typeName(block.type) || block.type : null
}

export function blockRef(guid: unknown, context?: ValidationContext): WordSegment {
  const label = typeof guid === 'string' ? blockLabel(guid, context) : null
  return label === null ? 'another block' : nameWord(label)
}

export type PinSide = 'in_pins' | 'out_pins' | 'custom_pins' | 'custom_in_pins'

export interface PinPath {
  readonly side: PinSide
  readonly index: number
  readonly key: string | null
}

/** Reads a path such as "in_pins[2].in_id". */
export function parsePinPath(path: string | null): PinPath | null {
  const parts = /^(in_pins|out_pins|custom_pins|custom_in_pins)\[(\d+)\](?:\.(\w+))?$/.exec(path ?? '')
  return parts && { side: parts[1] as PinSide, index: Number(parts[2]), key: parts[3] ?? null }
}

/** The place of a finding among its block's pins, and the entry that stands there now. */
export function pinEntryAt({ guid, path }: ValidationFinding, context = KNOWS_NOTHING) {
  const pin = parsePinPath(path)
  const entries: unknown = pin && guid ? context.block(guid)?.[pin.side] : undefined
  const entry: unknown = pin && Array.isArray(entries) ? entries[pin.index] : undefined
  return { pin, entry: (entry ?? {}) as Readonly<Record<string, unknown>> }
}

export const settingName = (path: string | null): string => /^[^.[]*/.exec(path ?? '')![0] || 'settings'

const LISTED = 8

export function pinList(ids: readonly string[]): WordSegment[] {
  const left = ids.length - LISTED
  const between = (index: number) => (index === ids.length - 1 ? ' and ' : ', ')
  const listed = ids.slice(0, LISTED).flatMap((id, index) => (index ? [between(index), codeWord(id)] : codeWord(id)))
  return left > 0 ? [...listed, ` and ${left} more`] : listed
}
