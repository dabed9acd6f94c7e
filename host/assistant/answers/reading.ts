import type { ChartColumn } from '#libs/assistant/charts'
import { isObject } from '#libs/values'
import { each, type Steps } from './steps'
import type { ChartSource } from './types'
import { LABEL_CHARS, modelText, refuse } from './words'

// How a chart's arguments are read, and the fields that they name in an answer. Only what an answer holds itself is
// found: a path never leads to what every object has.

export type Fields = Record<string, unknown>

export const FIGURE_FORMATS = ['number', 'currency', 'percent', 'duration'] as const
export const COLUMN_FORMATS = ['text', 'date', 'time', ...FIGURE_FORMATS] as const

const SEGMENT = /^[A-Za-z0-9_@-]{1,64}$/
const OF_ALL_OBJECTS = ['__proto__', 'prototype', 'constructor']

/** The keys of a dotted path; none for the whole. */
export function checkPath(value: unknown, name: string): string[] {
  if (value === undefined || value === '') return []
  const segments = typeof value === 'string' ? value.split('.') : ['']
  if (!segments.every((segment) => SEGMENT.test(segment) && !OF_ALL_OBJECTS.includes(segment)))
    refuse(`\`${name}\` is a dotted path such as "aggs.by_category.buckets" or "revisions.0".`)
  return segments
}

export function walk(root: unknown, segments: readonly string[]): unknown {
  let value = root
  for (const segment of segments) {
    if (Array.isArray(value) && /^\d+$/.test(segment)) value = value[Number(segment)]
    else if (isObject(value) && Object.hasOwn(value, segment)) value = value[segment]
    else return undefined
  }
  return value
}

/** A row's field. Some answers hold it flat, under its whole name. */
export const valueAt = (row: unknown, field: string): unknown =>
  isObject(row) && Object.hasOwn(row, field) ? row[field] : walk(row, field.split('.'))

/** Null where the row has none: a missing value is no zero. */
export function numberAt(row: unknown, field: string, name: string, index: number): number | null {
  const value = valueAt(row, field)
  if (value === undefined || value === null) return null
  if (typeof value === 'number') return value
  const kind = Array.isArray(value) ? 'a list' : typeof value
  return refuse(
    `\`${name}.field\` "${field}" is not a number in row ${index + 1} (it is ${kind}). Point it at a count or a metric \`value\`.`,
  )
}

/** By which a map tells categories apart: the names shown may be cut alike. */
export const keyOf = (value: unknown): unknown =>
  typeof value === 'object' || value === undefined ? JSON.stringify(value ?? null) : value

/**
 * From which size on the `count` largest are found, where what is no number has none. To sort all rows of a large answer
 * would hold up every window.
 */
export function* leastOf(sizes: readonly unknown[], count: number): Steps<number> {
  /** Sorted, it has the largest so far in its upper half; the next ones are written over the lower one. */
  const known = new Float64Array(2 * count).fill(-Infinity)
  let next = 0
  yield* each(sizes, (size) => {
    if (typeof size !== 'number' || size <= known[count]!) return
    known[next++] = size
    if (next < count) return
    known.sort()
    next = 0
  })
  return known.sort()[count]!
}

export function checkKeys(record: Fields, allowed: readonly string[], name: string): void {
  const stray = Object.keys(record).find((key) => !allowed.includes(key))
  if (stray !== undefined) refuse(`\`${stray}\` is not taken by ${name}. It takes: ${allowed.join(', ')}.`)
}

export interface Axis {
  field: string
  /** The model's words for it, or the empty text. */
  label: string
}
export function axis(value: unknown, name: string, form: string): Axis {
  if (!isObject(value) || typeof value.field !== 'string')
    return refuse(`\`${name}\` is { "field": "...", "label": "..." } for a ${form}.`)
  checkKeys(value, ['field', 'label'], `\`${name}\``)
  checkPath(value.field, `${name}.field`)
  return { field: value.field, label: ownLabel(value, name) }
}
export const axisIfGiven = (value: unknown, name: string, form: string): Axis | null =>
  value === undefined ? null : axis(value, name, form)

/** The label that a record may carry; the empty text when it has none. */
export function ownLabel({ label }: Fields, name: string): string {
  if (label === undefined) return ''
  if (typeof label !== 'string') return refuse(`\`${name}.label\` is text.`)
  return label.trim() && modelText(label, `${name}.label`, LABEL_CHARS)
}

export function rowsOf({ value, path, id }: ChartSource): Fields[] {
  if (!Array.isArray(value) || !value.every(isObject))
    return refuse(
      `"${path}" in ${id} is not a list of rows. Point \`from.path\` at a list, such as "aggs.<name>.buckets", "results" or "revisions".`,
    )
  if (value.length === 0)
    refuse(`"${path}" in ${id} has no rows, so there is nothing to draw. Say so in words instead.`)
  return value
}

export interface Shown {
  format: (typeof FIGURE_FORMATS)[number]
  currency: string | null
}
export function formatOf({ format = 'number', currency }: Fields): Shown {
  const known = FIGURE_FORMATS.find((one) => one === format)
  if (!known) return refuse('`format` is one of: number, currency, percent, duration.')
  if (currency !== undefined && !/^[A-Z]{3}$/.test(typeof currency === 'string' ? currency : ''))
    refuse('`currency` is a three-letter code such as "EUR".')
  if (currency !== undefined && known !== 'currency') refuse('`currency` goes with "format": "currency".')
  return { format: known, currency: known === 'currency' ? ((currency as string | undefined) ?? 'EUR') : null }
}

/** How many the model wants to see; null: it doesn't say. */
export function topOf({ top }: Fields, most: number): number | null {
  if (top === undefined) return null
  if (!Number.isInteger(top) || (top as number) < 1 || (top as number) > most)
    refuse(`\`top\` is a whole number from 1 to ${most}.`)
  return top as number
}

export const textColumn = (label: string): ChartColumn => ({ label, format: 'text' })
export const valueColumn = (label: string, { format, currency }: Shown): ChartColumn => ({
  label,
  format,
  currency,
  align: 'end',
})
