import { isObject, textOf } from '#libs/values'
import type { ActionRecord } from '../records'
import type { SettingLine } from '../setting-lines'
import { getElementName, listOf } from './line-texts'

/** What a component sets on its elements by itself, and not through pins. */
export function attributeLines({ type, attributes, styling }: ActionRecord): SettingLine[] {
  if (!type.startsWith('component_')) return []
  return [...listOf(attributes), ...listOf(styling)]
    .filter(isObject)
    .filter(({ exposed }) => exposed !== true)
    .map((entry) => ({
      text: textOf(entry.key),
      value: textOf(entry.value) + getElementName(textOf(entry.element)),
      tap: { popup: 'uicomponentsAttributes', payload: entry },
    }))
}
