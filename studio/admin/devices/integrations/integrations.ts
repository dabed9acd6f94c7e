// The connections of home automation, and the fields that each kind of connection has.

import { listOf, numberOf, recordsIn } from '#components/format/row'
import { isObject } from '#libs/values'

export interface IntegrationField {
  id: string
  label: string
  type: 'host' | 'text' | 'secret' | 'select' | 'bool' | 'number'
  required?: boolean
  placeholder?: string
  help?: string
  section?: string
  /** The options of a "select". */
  options?: string[]
}

export interface IntegrationSection {
  id: string
  label: string
  blurb?: string
}

/** A kind of connection. */
export interface IntegrationDefinition {
  type: string
  label: string
  blurb: string
  icon?: string
  /** "oauth": its provider asks the operator to sign in. */
  auth: 'fields' | 'oauth'
  sections?: IntegrationSection[]
  fields: IntegrationField[]
}

export type FieldValue = string | number | boolean
export type Config = Record<string, FieldValue>

export interface IntegrationRecord {
  id: string
  type: string
  name: string
  /** One of `STATUSES`, or a word of a newer cluster. */
  status: string
  /** The cluster's last error or remark. */
  detail: string
  device_count: number
  /** An integration of the cluster's own configuration file can only be changed there. */
  managed_by: 'ui' | 'config'
  /** The values of the fields. A secret that the cluster holds reads `HELD`. */
  config: Config
}

export const HELD = '__set__'

export const STATUSES: ReadonlyMap<string, { label: string; tone: string }> = new Map([
  ['connected', { label: 'Connected', tone: 'good' }],
  ['error', { label: 'Not working', tone: 'bad' }],
  ['unauthorized', { label: 'Waiting for sign in', tone: 'pending' }],
  ['disabled', { label: 'Disabled', tone: 'off' }],
])

/** Makes a definition that the pages can count on, whatever its record lacks. */
export const definitionFrom = (record: Record<string, unknown>): IntegrationDefinition =>
  ({
    ...record,
    sections: recordsIn(record.sections),
    fields: recordsIn(record.fields).map((field) => ({ ...field, options: listOf(field.options) })),
  }) as unknown as IntegrationDefinition

export const integrationFrom = (record: Record<string, unknown>): IntegrationRecord =>
  ({
    ...record,
    device_count: numberOf(record.device_count),
    config: isObject(record.config) ? record.config : {},
  }) as unknown as IntegrationRecord
