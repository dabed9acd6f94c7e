// The form of one integration: its fields in groups, their values, and the part of these that is sent.

import { HELD, type Config, type FieldValue, type IntegrationDefinition, type IntegrationField } from './integrations'

export interface Typed {
  values: Config
  /** The secrets that the cluster keeps: they are neither shown nor sent. */
  held: ReadonlySet<string>
}

const emptyValue = ({ type }: IntegrationField): FieldValue => (type === 'bool' ? false : '')

/** The values at the beginning: those of a stored integration, or empty ones for a new one. */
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

/** The fields in groups: those without a section, then each section, then those of sections that aren't described. */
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

/** The values to send. A field that is left empty stays as the cluster has it. */
export const payloadOf = ({ fields }: IntegrationDefinition, { values, held }: Typed): Config =>
  Object.fromEntries(fields.flatMap(({ id }) => (held.has(id) || !isFilled(values[id]) ? [] : [[id, values[id]!]])))
