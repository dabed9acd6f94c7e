// What the dialog asks for one integration: its fields in their groups, what they hold, and what of it is sent.

import { HELD, type Config, type FieldValue, type IntegrationDefinition, type IntegrationField } from './integrations'

export interface Typed {
  values: Config
  /** The secrets that the cluster keeps: they are neither shown nor sent. */
  held: ReadonlySet<string>
}

const emptyValue = ({ type }: IntegrationField): FieldValue => (type === 'bool' ? false : '')

/** With the settings of a stored integration, or none for a new one. */
export function typedFrom({ fields }: IntegrationDefinition, config: Config = {}): Typed {
  const isHeld = ({ id, type }: IntegrationField) => type === 'secret' && config[id] === HELD
  const valueOf = (field: IntegrationField) => (isHeld(field) ? '' : (config[field.id] ?? emptyValue(field)))
  return {
    values: Object.fromEntries(fields.map((field) => [field.id, valueOf(field)])),
    held: new Set(fields.filter(isHeld).map(({ id }) => id)),
  }
}

export interface FieldGroup {
  label?: string
  blurb?: string
  isOptional: boolean
  fields: IntegrationField[]
}

/** First the fields without a section, then each section, then the fields of sections that the cluster doesn't describe. */
export function fieldSections({ fields, sections = [] }: IntegrationDefinition): FieldGroup[] {
  const known = new Set(sections.map(({ id }) => id))
  const groups = [
    { fields: fields.filter(({ section }) => !section) },
    ...sections.map(({ id, label, blurb }) => ({
      label,
      blurb,
      fields: fields.filter(({ section }) => section === id),
    })),
    { fields: fields.filter(({ section }) => section && !known.has(section)) },
  ]
  return groups
    .filter((group) => group.fields.length > 0)
    .map((group) => ({ ...group, isOptional: !group.fields.some(({ required }) => required) }))
}

const isFilled = (value: FieldValue | undefined) => String(value ?? '').trim() !== ''

export const isComplete = ({ fields }: IntegrationDefinition, { values, held }: Typed): boolean =>
  fields.every(({ id, required }) => !required || held.has(id) || isFilled(values[id]))

/** What is left empty stays as the cluster has it. */
export const payloadOf = ({ fields }: IntegrationDefinition, { values, held }: Typed): Config =>
  Object.fromEntries(fields.flatMap(({ id }) => (held.has(id) || !isFilled(values[id]) ? [] : [[id, values[id]!]])))
