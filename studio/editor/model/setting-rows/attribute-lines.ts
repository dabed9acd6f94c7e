import { recordsIn } from '#components/format/row'
import { textOf } from '#libs/values'
import type { ActionRecord } from '../records'
import type { SettingLine } from '../setting-lines'
import { getElementName } from './line-texts'

/** Lines for the attributes and styles that a component sets itself, not through pins. */
export function attributeLines({ type, attributes, styling }: ActionRecord): SettingLine[] {
  if (!type.startsWith('component_')) return []
  return [...recordsIn(attributes), ...recordsIn(styling)]
    .filter(({ exposed }) => exposed !== true)
    .map((entry) => ({
      text: textOf(entry.key),
      value: textOf(entry.value) + getElementName(textOf(entry.element)),
      tap: { popup: 'uicomponentsAttributes', payload: entry },
    }))
}
