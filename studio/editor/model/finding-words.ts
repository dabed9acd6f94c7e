import type { ValidationFinding } from './findings'
import {
  blockRef,
  codeWord,
  parsePinPath,
  pinEntryAt,
  pinList,
  say,
  settingName,
  type ValidationContext,
  type Words,
} from './words'

export interface FindingWords {
  readonly title: Words
  readonly detail: Words | null
}

type Sentences = readonly [title: Words, detail?: Words]
type Wording = (finding: ValidationFinding, context?: ValidationContext) => Sentences

const CONFLICT = new RegExp(
  'FIELD_MAPPING_CONFLICT: (\\S+) is mapped as (\\w+) in storage "([^"]*)", ' +
    'but the document has (.+?) at (\\S+?)\\.(?=\\s|$)',
  's',
)

/** Reads the cluster's message about a field whose type differs between the block and the storage. */
export function parseFieldMappingConflict(message: string | null) {
  const [, field, mappedAs, storage, got, at] = CONFLICT.exec(message ?? '') ?? []
  return at ? { field: field!, mappedAs: mappedAs!, storage: storage!, got: got!, at } : null
}

const withCurrentName = (title: Words, name: string | null): Sentences =>
  name ? [title, say`Its current name is ${codeWord(name)}.`] : [title]

const orphan =
  (lead: string): Wording =>
  ({ target }, context) => [
    say`${lead}${blockRef(target, context)} is stored on this block only.`,
    say`Connect it again, or remove it.`,
  ]

const NOT_STORED = 'Kelm could not store this block.'

/** The sentences for findings, by code. Other findings are told in the cluster's own words. */
const FINDING_WORDS: Readonly<Record<string, string | Wording>> = {
  missing_type: 'This block has no type.',
  unknown_type: ({ path, message, didYouMean }) =>
    path === 'type' && didYouMean && message?.includes('alias of')
      ? withCurrentName(say`This block uses an old name for its type.`, didYouMean)
      : [["This block's type does not exist on this cluster."]],
  deprecated_type: 'This block type is no longer supported.',
  unknown_field({ path, didYouMean }) {
    const pin = parsePinPath(path)
    const lead = pin ? 'One of its wires' : 'This block'
    const key = codeWord(pin?.key ?? path ?? 'settings')
    return withCurrentName(say`${lead} carries an old setting, ${key}, that Kelm no longer uses.`, didYouMean)
  },
  invalid_field_type: ({ path }) => [say`The setting ${codeWord(settingName(path))} holds the wrong kind of value.`],
  unknown_pin(finding, context) {
    const { path, didYouMean, message, allowed } = finding
    const { pin, entry } = pinEntryAt(finding, context)
    const shown = codeWord(entry[pin?.key ?? ''] || path || '')
    if (didYouMean && message?.includes('display state'))
      return [say`A wire uses the pin name ${shown} where the pin's id is ${codeWord(didYouMean)}.`]
    const title = say`A wire points at a pin ${shown} this block does not have.`
    return allowed?.length ? [title, say`Its pins are ${pinList(allowed)}.`] : [title]
  },
  invalid_pin: "One of this block's wires is incomplete.",
  missing_selector: ({ path }) => [say`This block still needs its ${codeWord(settingName(path))} picked.`],
  missing_title: 'The blueprint needs a title.',
  whitespace_id(finding, context) {
    const { pin, entry } = pinEntryAt(finding, context)
    const id = entry[pin?.key ?? ''] || entry.id
    const title = id ? say`The pin id ${codeWord(id)} contains a space.` : say`A pin id contains a space.`
    return finding.didYouMean ? [title, say`Without it: ${codeWord(finding.didYouMean)}.`] : [title]
  },
  duplicate_in_pin(finding, context) {
    const id = pinEntryAt(finding, context).entry.in_id
    const pin = id ? say`Pin ${codeWord(id)}` : 'A pin'
    return [say`${pin} has two wires feeding it. Only one is used.`, say`Remove the one you no longer want.`]
  },
  duplicate_wire(finding, context) {
    const { pin, entry } = pinEntryAt(finding, context)
    const other = blockRef(entry.action_guid, context)
    if (pin?.side !== 'out_pins') return [say`The wire from ${other} is stored twice.`]
    const runs = isFlow(entry.type) ? say`, so ${other} runs twice` : ''
    return [say`The wire to ${other} is stored twice${runs}.`]
  },
  dynamic_template_no_type: 'A placeholder in this text has no type.',
  dynamic_template_unbound: 'A placeholder in this text has no matching pin.',
  unknown_storage_event: () => [
    say`This storage event never fires.`,
    say`Pick one of: document created, updated, removed or saved.`,
  ],
  duplicate_guid: 'This block was sent twice in one save.',
  dangling_action_guid: 'A wire points at a block that no longer exists.',
  whitespace_in_pin_id: ({ target }) => [say`The pin id ${codeWord(target ?? '')} contains a space.`],
  orphan_out_pin: orphan('The wire to '),
  orphan_in_pin: orphan('The wire from '),
  value_guid_output_into_guid_seed: 'A generated id feeds a seed that is hashed again.',
  setting_equal_without_empty_guard: 'This comparison passes while the setting is still empty.',
  FIELD_MAPPING_CONFLICT({ message }) {
    const found = parseFieldMappingConflict(message)
    if (!found) return [[NOT_STORED]]
    const { at, got, mappedAs } = found
    return [say`Kelm could not store this block: ${codeWord(at)} holds ${got} where ${mappedAs} is expected.`]
  },
  NOT_STORED,
  DOCUMENT_HASH_MISMATCH: 'This block was changed elsewhere before your change arrived.',
  HELD_WITH: ({ target }, context) => [
    say`Waiting for ${blockRef(target, context)}, so the wire between them is saved whole.`,
    say`It is saved as soon as that block is fixed.`,
  ],
}

const refused: Wording = ({ path }) => [say`Kelm refused this block's ${codeWord(settingName(path))}.`]

/** Whether a wire carries the run itself: with a second one the block runs twice. */
export const isFlow = (type: unknown): boolean => type === 'flow' || type === 'execute_function'

export function findingWords(finding: ValidationFinding, context?: ValidationContext): FindingWords {
  const wording = Object.hasOwn(FINDING_WORDS, finding.code) ? FINDING_WORDS[finding.code]! : refused
  const [title, detail = null] = typeof wording === 'string' ? [[wording]] : wording(finding, context)
  return { title, detail }
}
