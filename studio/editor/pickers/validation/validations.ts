import { guidOf } from '#components/format/row'
import type { TypeColors } from '#core/blueprints/block-colors'
import { address } from '#components/format/address'
import { Plus, SquarePen, Trash2 } from '@lucide/vue'
import { meta } from '../../model/read-block'
import { flag, number, record, text } from '../../model/readers'
import type { ActionRecord, PinDef, RecordMeta } from '../../model/records'
import { filledEntries } from '../../model/setting-rows/line-texts'
import { isWire } from '../../model/wires'
import type { Fields } from '../block-change'
import type { Pick } from '../choice/pick'
import { lookOf } from '../fields/data-types'

/** Rules for a typed value. The cluster keeps them under a key, and blocks hold copies. */
export interface Validation {
  readonly _meta?: RecordMeta
  readonly key?: string
  readonly type?: string
  readonly required?: boolean
  readonly pattern?: string
  readonly step?: number
  readonly min?: number
  readonly max?: number
  readonly minlength?: number
  readonly maxlength?: number
  /** Tells the pins of two copies of one validation apart. */
  readonly validation_field?: string
}
export const readValidation = record<Validation>({
  _meta: meta,
  key: text,
  type: text,
  required: flag,
  pattern: text,
  step: number,
  min: number,
  max: number,
  minlength: number,
  maxlength: number,
  validation_field: text,
})

export type RuleName = 'required' | 'pattern' | 'step' | 'min' | 'max' | 'minlength' | 'maxlength'

interface Rule {
  readonly name: RuleName
  readonly label: string
  readonly hint: string
  /** The type of the pin that can supply the rule. */
  readonly pin: 'condition' | 'value' | 'number'
  /** The type of validations that can have the rule; all types if it is missing. */
  readonly of?: 'text' | 'number'
}

const RULES: readonly Rule[] = [
  { name: 'required', label: 'Required', hint: 'Is the input required?', pin: 'condition' },
  {
    name: 'pattern',
    label: 'Pattern',
    pin: 'value',
    hint: 'The pattern the input has to match without flags or starting and ending /',
  },
  {
    name: 'step',
    label: 'Step',
    pin: 'number',
    of: 'number',
    hint: 'A stepping interval to use when adjusting the value',
  },
  { name: 'min', label: 'Min', hint: 'Smallest number that can be entered', pin: 'number', of: 'number' },
  { name: 'max', label: 'Max', hint: 'Highest number that can be entered', pin: 'number', of: 'number' },
  {
    name: 'minlength',
    label: 'Minlength',
    hint: 'Minimum text length that has to be entered',
    pin: 'number',
    of: 'text',
  },
  { name: 'maxlength', label: 'Maxlength', hint: 'Maximum text length that can be entered', pin: 'number', of: 'text' },
]
export const rulesFor = ({ type }: Validation): readonly Rule[] => RULES.filter(({ of = type }) => of === type)

export const VALIDATIONS = '_system/blueprintvalidation'
export const pathOf = ({ _meta }: Validation): string => address`_system/blueprintvalidation/${_meta?.guid}`

const isSet = (value: unknown) => value !== undefined && value !== null && value !== '' && value !== false

/** The validation as it is stored: without rules that are switched off or belong to another type. */
export function cleaned(validation: Validation): Validation {
  const fields = ['_meta', 'type', 'key', ...rulesFor(validation).map(({ name }) => name)] as const
  return Object.fromEntries(fields.flatMap((field) => (isSet(validation[field]) ? [[field, validation[field]]] : [])))
}

/** A pattern without the slashes around it, which come along when it is copied from code. */
export const cleanPattern = (pattern: string): string => /^\/(.*)\/[gimsuy]*$/s.exec(pattern)?.[1] ?? pattern

/** The guids of the validations that the block has chosen. */
export const chosenBy = ({ validation }: ActionRecord): string[] => filledEntries(validation).map(guidOf)

interface Choosing {
  /** Whether the block takes more than one validation. */
  readonly several: boolean
  /** Whether the validation was saved, and the block gets its new version. Otherwise choosing it again removes it. */
  readonly replaces: boolean
}

export function choose(block: ActionRecord, validation: Validation, { several, replaces }: Choosing): Fields {
  const { guid, update_hash } = validation._meta!
  const chosen = { ...cleaned(validation), _meta: { guid, update_hash } }
  const held = filledEntries(block.validation)
  const at = held.findIndex((entry) => guidOf(entry) === guid)
  if (!several) return { validation: at === 0 && !replaces ? [] : [chosen] }
  if (at < 0) return { validation: [...held, chosen] }
  return { validation: replaces ? held.with(at, chosen) : held.toSpliced(at, 1) }
}

/** The id of the pin through which a flow supplies a rule. */
export const rulePin = ({ _meta, validation_field }: Validation, rule: RuleName): string =>
  [rule, _meta?.guid, validation_field].filter(Boolean).join('-')

const hasPin = ({ custom_pins = [] }: ActionRecord, id: string) => custom_pins.some((pin) => pin.id === id)
export const isExposed = (block: ActionRecord, validation: Validation, rule: RuleName): boolean =>
  hasPin(block, rulePin(validation, rule))

export function exposeRule(block: ActionRecord, validation: Validation, { name, pin: type }: Rule): Fields {
  const id = rulePin(validation, name)
  const { custom_pins = [] } = block
  if (hasPin(block, id)) return { custom_pins: custom_pins.filter((pin) => pin.id !== id) }
  const state = block.type === 'uicomponent_validate_object' ? `${validation.key}: ${name}` : name
  return { custom_pins: [...custom_pins, { id, type, state } satisfies PinDef] }
}

/** Reads the value of a rule from the block that is wired to its pin, by the pin's type. */
const SUPPLIED = {
  condition: ({ type }: ActionRecord) => type === 'condition_is_true',
  value: ({ value }: ActionRecord) => value,
  number: ({ default_value }: ActionRecord) => default_value,
} as const

/** The rules as attributes of an input. Those from pins are included as far as the blueprint tells their values. */
export function rulesToTry(
  validation: Validation,
  block: ActionRecord,
  blocks: ReadonlyMap<string, ActionRecord>,
): Readonly<Record<string, unknown>> {
  const valueOf = ({ name, pin }: Rule) => {
    const id = rulePin(validation, name)
    if (!hasPin(block, id)) return validation[name]
    const supplier = blocks.get(block.in_pins.filter(isWire).find(({ in_id }) => in_id === id)?.action_guid ?? '')
    return supplier && SUPPLIED[pin](supplier)
  }
  const rules = rulesFor(validation).map((rule) => [rule.name, valueOf(rule)] as const)
  return Object.fromEntries(rules.filter(([, value]) => isSet(value)))
}

/** What the rows can do. */
export interface ValidationSteps {
  choose(validation: Validation): unknown
  edit(validation: Validation): unknown
  create(key: string): unknown
  remove(validation: Validation): unknown
}

export function validationPicks(
  found: readonly Validation[],
  typed: string,
  { block, colors }: { readonly block: ActionRecord; readonly colors: TypeColors },
  steps: ValidationSteps,
): Pick[] {
  const held = chosenBy(block)
  const isTyped = ({ key = '' }: Validation) => key.toLowerCase() === typed.toLowerCase()
  const offered: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: typed || 'New validation',
    takesEnter: true,
    text: 'Tap here or hit enter to create a new field',
    choose: () => steps.create(typed),
  }
  return [
    ...((typed || !found.length) && !found.some(isTyped) ? [offered] : []),
    ...found.map((validation, index): Pick => {
      const { _meta, key, type = '' } = validation
      const isHeld = held.includes(_meta?.guid ?? '')
      const edit = () => steps.edit(validation)
      return {
        key: _meta?.guid ?? `${index}`,
        ...lookOf(type === 'number' ? type : 'value', colors),
        text: type,
        name: key || 'No validation key given',
        takesEnter: typed !== '' && isTyped(validation),
        choose: () => steps.choose(validation),
        press: edit,
        ...(isHeld && { isChosen: block.type !== 'uicomponent_validate_object', verb: 'clear' }),
        actions: [
          { icon: SquarePen, label: 'Edit', keys: 'Alt+Enter', act: edit },
          { icon: Trash2, label: 'Delete', keys: 'Shift+Delete', act: () => steps.remove(validation) },
        ],
      }
    }),
  ]
}
