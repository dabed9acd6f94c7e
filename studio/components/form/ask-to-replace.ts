import { ask } from '#core/dialogs/question'
import { textOf } from '#libs/values'
import type { Row } from '../format/row'
import { Refused } from './refusal'

export interface NewerValue {
  label: string
  /** The newer value as the form shows it: left out for a secret or what is no text, empty if it was removed. */
  value?: string
  /** The record was saved, with the same value or another: the cluster doesn't tell which. */
  isUnsure?: boolean
}

const LONGEST = 60

/** The changed fields that somebody else has set to yet another value since they were read as `before`. */
export const contestedFields = (stored: Row, before: Row, changed: Row): string[] =>
  Object.keys(changed).filter((name) => {
    const value = textOf(stored[name])
    return value !== textOf(before[name]) && value !== textOf(changed[name])
  })

/** Refuses to replace long texts of a colleague until the operator saves again, and shows them to compare. */
export function refuseToReplace(theirs: Row, names: readonly string[], message: string): never {
  const lines = names.map((name) => `Their ${name}:\n${textOf(theirs[name]) || '(empty)'}`)
  throw new Refused(message, undefined, undefined, lines)
}

/** A value as forms show it, unless they have names for it. */
export function shownValue(value: unknown): string | undefined {
  if (typeof value === 'boolean') return value ? 'Yes' : 'No'
  return typeof value === 'object' && value !== null ? undefined : textOf(value)
}

type Texts = Readonly<Record<string, string>>

/**
 * The newer values that the operator is asked about. Only fields with a label count, since others are merged. `names`
 * has the names of the values that a field offers.
 */
export function newerValues(
  labels: Texts,
  stored: object,
  before: object,
  changed: object,
  names: Readonly<Record<string, Texts>> = {},
): NewerValue[] {
  const now: Row = { ...stored }
  return contestedFields(now, { ...before }, { ...changed }).flatMap((name) => {
    const value = names[name]?.[textOf(now[name])] ?? shownValue(now[name])
    return Object.hasOwn(labels, name) ? { label: labels[name]!, value } : []
  })
}

/**
 * Reads the record until the operator has agreed to replace all that others have set. `newerIn` finds those values;
 * `seen` is the record that the operator was last asked about.
 */
export async function readToReplace<Stored>(
  read: () => Promise<Stored>,
  newerIn: (stored: Stored, seen?: Stored) => readonly NewerValue[],
): Promise<Stored> {
  let seen: Stored | undefined
  for (;;) {
    const stored = await read()
    const newer = newerIn(stored, seen)
    if (newer.length === 0) return stored
    await askToReplace(newer)
    seen = stored // Others may have saved on while the question was open.
  }
}

/** Asks the operator before values are replaced that somebody else has set since the page was opened. */
export async function askToReplace(newer: readonly NewerValue[]): Promise<void> {
  if (newer.length === 0) return
  const deeds = newer.map(({ label, value, isUnsure }) => {
    if (isUnsure) return `perhaps set ${label} to another value`
    if (value === '') return `emptied ${label}`
    const isPlain = value && value.length <= LONGEST
    return `set ${label} to ${isPlain ? `"${value}"` : 'another value'}`
  })
  const isMeant = await ask({
    title: 'Replace a newer value?',
    text: `Since you opened this page, somebody else has ${deeds.join(' and ')}. What you typed will replace it.`,
    yes: 'Replace',
  })
  if (!isMeant) throw new Refused('Nothing was saved: somebody else has changed the same value.')
}
