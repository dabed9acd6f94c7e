import { isObject, textOf } from '#libs/values'
import type { ActionRecord, FunctionRef } from '../records'
import type { SettingLine } from '../setting-lines'

// Settings come from the cluster as they were once stored: whatever has another form counts as nothing chosen.

type LineText = Pick<SettingLine, 'text' | 'isEmpty' | 'isNeeded'>

/** Its entries, but for empty ones. */
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value.filter(Boolean) : [])
export const fieldOf = (value: unknown, field: string): string => (isObject(value) ? textOf(value[field]) : '')

/** What is chosen, or words for the choice that may stay open. */
export const chosenOr = (value: unknown, words: string): LineText => {
  const text = value ? textOf(value) : ''
  return text ? { text } : { text: words, isEmpty: true }
}

/** What is chosen, or what the block needs. */
export const neededOr = (value: unknown, words: string): LineText => {
  const text = value ? textOf(value) : ''
  return text ? { text } : { text: words, isNeeded: true }
}

type Chosen = FunctionRef | null | undefined

export const getSelectionTitle = (chosen: Chosen): string => chosen?.unsaved?.event || chosen?.event || ''

/** Whether what the block calls stands on the same blueprint. */
export const selectionIsSameBlueprint = ({ blueprint_guid }: ActionRecord, chosen: Chosen): boolean =>
  Boolean(blueprint_guid) && (chosen?.unsaved?.blueprint_guid || chosen?.blueprint_guid) === blueprint_guid

/** The element that a setting belongs to, behind the setting's value. The main element needs no word. */
export function getElementName(element: string): string {
  if (!element || element === 'main') return ''
  const name = element.replace(/_duplicate_0*/gi, ' ').toLowerCase()
  return ` (${name.charAt(0).toUpperCase()}${name.slice(1)})`
}

/** Not even a visitor without an account is let in. */
export const isClosed = (scopes: readonly unknown[]): boolean => scopes.length > 0 && !scopes.includes('*public')

/** The names of pressed keys, as they are printed on a keyboard. */
export function keyBindingText(binding: unknown): string {
  const keys = listOf(binding).map((key) =>
    textOf(key)
      .replace(/^control$/i, 'ctrl')
      .replace(/^ $/, 'space')
      .replace(/^arrow/i, ''),
  )
  return keys.map((key) => key.charAt(0).toUpperCase() + key.slice(1).toLowerCase()).join(' + ') || 'Empty'
}
