import type { SettingContext } from '../model/setting-lines'
import { filledEntries } from '../model/setting-rows/line-texts'
import { isEndpoint, isNamedFunction } from '../model/setting-rows/type-groups'

const TRANSLATED = /^((component|state|value)_translate_key|component_(paragraph|span|heading_h[1-6])_translation)$/

/** Popups that every new block of a type opens. */
const OF_TYPE: Readonly<Record<string, string>> = {
  state_page: 'scopes',
  web_page: 'url',
  web_action: 'webActionName',
  array_values_default: 'addValueModal',
  fieldvalidation_get_single: 'fieldvalidation',
  fieldvalidation_get_multiple: 'fieldvalidation',
}

/** Popups for what a new block may lack, in the order in which they open. */
const FIRST_POPUPS: readonly (readonly [popup: string, isNeeded: (context: SettingContext) => unknown])[] = [
  ['referenceAdd', ({ block }) => block.type.endsWith('define_reference') && !block.event],
  ['referenceSelector', ({ block }) => block.type.endsWith('use_reference') && !block.event],
  ['storageEventType', ({ block }) => block.type === 'storage_event' && !block.event],
  ['variables', ({ block }) => block.type.endsWith('_variable') && !block.label],
  ['function', ({ block, definition }) => definition.choose_function && !block.function],
  ['state_function', ({ block, definition }) => definition.choose_state_function && !block.function],
  ['type', ({ block, definition }) => definition.type_selector && !block.bp_field_type],
  ['uicomponentsStyles', ({ block }) => block.type === 'uistyle_custom' && !filledEntries(block.styling).length],
  ['uicomponentsClassFontawesome', ({ block }) => block.type === 'uiclass_fontawesome' && !block.value],
  ['template', ({ block }) => block.type === 'template_document' && !block.template_name],
  ['translationHelp', ({ block }) => TRANSLATED.test(block.type) && !block.value],
  ['functionname', ({ block }) => isNamedFunction(block) && !block.event],
  ['url', ({ block }) => isEndpoint(block) && !block.event && !block.in_pins.some(({ in_id }) => in_id === 'uri')],
  ['storages', ({ block, definition }) => definition.require_storage_selector && !block.storages?.length],
  ['bpfields', ({ block, definition }) => definition.field_selector && !block.bp_field && !OF_TYPE[block.type]],
]

/** The popups with which a new block asks for what it can't do without. */
export function firstPopups(context: SettingContext): string[] {
  const needed = FIRST_POPUPS.filter(([, isNeeded]) => isNeeded(context)).map(([popup]) => popup)
  const own = OF_TYPE[context.block.type]
  return own ? [...needed, own] : needed
}
