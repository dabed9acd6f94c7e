import { callsChosen } from './block-kinds'
import type { SettingContext } from './setting-lines'
import { filledEntries } from './setting-rows/line-texts'

const EVENTS = ['clickevent', 'generalevent', 'inputevent']
const USES_STORAGE = [
  'function_create_document_from_mutations',
  'function_search',
  'function_update_document_mutations',
  'function_update_documents',
  'function_remove_document',
  'function_remove_documents',
]

const hasStorage = ({ block }: SettingContext) => filledEntries(block.storages).length > 0

function lacksField({ block, definition }: SettingContext): boolean {
  if (definition.field_selector !== true || definition.bp_field_required === false) return false
  const isChosen = definition.field_allow_multiple === true ? block.bp_fields?.length : block.bp_field
  const isWired = block.in_pins.some(
    ({ type, connected }) => type === 'fielddefinitions' || (type === 'object' && connected !== false),
  )
  return !isChosen && !isWired
}

const RULES: readonly (readonly [holds: (context: SettingContext) => unknown, message: string])[] = [
  [({ block }) => block.outlet_fallback && block.outlet, 'Outlet fallback can not be combined with an outlet'],
  [({ block, definition }) => definition.event === true && !block.event, 'Select an event'],
  [({ block }) => callsChosen(block) && !block.function, 'Select a function'],
  [lacksField, 'Select a field'],
  [
    ({ block, definition }) => definition.validation_selector === true && !filledEntries(block.validation).length,
    'Add a validation',
  ],
  [
    ({ block, definition }) =>
      EVENTS.includes(block.type.split('_')[0]!) && definition.choose_function === true && !block.function,
    'Select a function',
  ],
  [
    ({ block, definition }) => definition.variable_selector === true && block.label?.startsWith('form_'),
    'Invalid form variable',
  ],
  [(context) => context.block.type === 'storage_event' && !hasStorage(context), 'Select a storage'],
  [
    (context) =>
      USES_STORAGE.includes(context.block.type) &&
      !hasStorage(context) &&
      !context.block.in_pins.some(({ type }) => type === 'storage'),
    'Select a storage',
  ],
]

/** Tells what a block still needs before it can run. The first rule that applies counts. */
export const invalidReason = (context: SettingContext): string => RULES.find(([holds]) => holds(context))?.[1] ?? ''
