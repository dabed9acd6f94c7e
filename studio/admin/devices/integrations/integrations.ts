// What home automation is connected to, and what each kind of connection asks for.

import { listOf, numberOf, recordsIn } from '#components/format/row'
import { isObject } from '#libs/values'

export interface IntegrationField {
  id: string
  label: string
  type: 'host' | 'text' | 'secret' | 'select' | 'bool' | 'number'
  required?: boolean
  placeholder?: string
  help?: string
  /** The section that it belongs to. */
  section?: string
  /** Of a "select". */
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
  /** What the cluster's own file defines can only be changed there. */
  managed_by: 'ui' | 'config'
  /** A secret that the cluster holds reads `HELD`. */
  config: Config
}

export const HELD = '__set__'

export const STATUSES: ReadonlyMap<string, { label: string; tone: string }> = new Map([
  ['connected', { label: 'Connected', tone: 'good' }],
  ['error', { label: 'Not working', tone: 'bad' }],
  ['unauthorized', { label: 'Waiting for sign in', tone: 'pending' }],
  ['disabled', { label: 'Disabled', tone: 'off' }],
])

/** A kind as the pages count on it, whatever its record lacks. */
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
