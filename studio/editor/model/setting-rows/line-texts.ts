import { isObject, textOf } from '#libs/values'
import type { ActionRecord, FunctionRef } from '../records'
import type { SettingLine } from '../setting-lines'

// Settings come from the cluster as they were once stored. A value of another type counts as nothing chosen.

type LineText = Pick<SettingLine, 'text' | 'isEmpty' | 'isNeeded'>

/** The entries of a list, without empty ones. */
export const filledEntries = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value.filter(Boolean) : [])
export const fieldOf = (value: unknown, field: string): string => (isObject(value) ? textOf(value[field]) : '')

/** The chosen value, or these words if there is none and none is needed. */
export const chosenOr = (value: unknown, words: string): LineText => {
  const text = value ? textOf(value) : ''
  return text ? { text } : { text: words, isEmpty: true }
}

/** The chosen value, or these words for one that the block needs. */
export const neededOr = (value: unknown, words: string): LineText => {
  const text = value ? textOf(value) : ''
  return text ? { text } : { text: words, isNeeded: true }
}

type Chosen = FunctionRef | null | undefined

export const getSelectionTitle = (chosen: Chosen): string => chosen?.unsaved?.event || chosen?.event || ''

/** Whether the called function or modal stands on the same blueprint. */
export const selectionIsSameBlueprint = ({ blueprint_guid }: ActionRecord, chosen: Chosen): boolean =>
  Boolean(blueprint_guid) && (chosen?.unsaved?.blueprint_guid || chosen?.blueprint_guid) === blueprint_guid

/** The name of an element, to stand behind a setting's value. Empty for the main element. */
export function getElementName(element: string): string {
  if (!element || element === 'main') return ''
  const name = element.replace(/_duplicate_0*/gi, ' ').toLowerCase()
  return ` (${name.charAt(0).toUpperCase()}${name.slice(1)})`
}

/** Whether a page or address is closed to visitors without an account. */
export const isClosed = (scopes: readonly unknown[]): boolean => scopes.length > 0 && !scopes.includes('*public')

/** The names of pressed keys, as they are printed on a keyboard. */
export function keyBindingText(binding: unknown): string {
  const keys = filledEntries(binding).map((key) =>
    textOf(key)
      .replace(/^control$/i, 'ctrl')
      .replace(/^ $/, 'space')
      .replace(/^arrow/i, ''),
  )
  return keys.map((key) => key.charAt(0).toUpperCase() + key.slice(1).toLowerCase()).join(' + ') || 'Empty'
}
