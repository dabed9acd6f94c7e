import type { SettingContext } from '../../model/setting-lines'
import { listOf } from '../../model/setting-rows/line-texts'
import { isNamedFunction } from '../../model/setting-rows/type-groups'

const TRANSLATED = /^((component|state|value)_translate_key|component_(paragraph|span|heading_h[1-6])_translation)$/

const SETUPS: readonly (readonly [popup: string, isNeeded: (context: SettingContext) => unknown])[] = [
  ['referenceAdd', ({ block }) => block.type.endsWith('define_reference') && !block.event],
  ['referenceSelector', ({ block }) => block.type.endsWith('use_reference') && !block.event],
  ['storageEventType', ({ block }) => block.type === 'storage_event' && !block.event],
  ['variables', ({ block }) => block.type.endsWith('_variable') && !block.label],
  ['function', ({ block, definition }) => definition.choose_function && !block.function],
  ['state_function', ({ block, definition }) => definition.choose_state_function && !block.function],
  ['type', ({ block, definition }) => definition.type_selector && !block.bp_field_type],
  ['uicomponentsStyles', ({ block }) => block.type === 'uistyle_custom' && !listOf(block.styling).length],
  ['translationHelp', ({ block }) => TRANSLATED.test(block.type) && !block.value],
  ['functionname', ({ block }) => isNamedFunction(block) && !block.event],
]

/** What a new block asks for at once. */
export const setupPopups = (context: SettingContext): string[] =>
  SETUPS.filter(([, isNeeded]) => isNeeded(context)).map(([popup]) => popup)
