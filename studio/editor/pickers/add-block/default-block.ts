import type { PinEnd } from '../../model/records'

const DEFAULTS: Readonly<Record<string, string>> = {
  'object in': 'object_new_fields',
  'object out': 'object_update_fields',
  'state in': 'state_text',
  'file in': 'file_custom',
  'number in': 'number_default',
  'float in': 'float_default',
  'date in': 'date_currentdate',
  'value in': 'value_default',
  'uicomponent in': 'component_translate_key',
  'uiclass in': 'uiclass_custom',
  'uistyle in': 'uistyle_custom',
  'fielddefinitions in': 'fielddefinitions_get_multiple',
  'array in': 'array_values_default',
  'storage in': 'storage',
  'user in': 'user_current',
  'flow out': 'function_custom_execute',
  'execute_function out': 'function_custom_execute_from_trigger',
  'condition in': 'condition_is_true',
  'inpinfunction in': 'inpinfunction_select',
  'mutations in': 'mutations_set_bp_field_multiple',
}

const ARRAYS: Readonly<Record<string, string>> = {
  number: 'array_values_numbers',
  date: 'array_of_dates',
  object: 'array_of_objects',
  array: 'array_with_arrays',
}

/** The type of block that a wire dragged with the right button gets at once, without a picker. */
export function defaultBlockFor({ action, pin, method }: PinEnd): string | undefined {
  const usual = DEFAULTS[`${pin.type} ${method}`]
  if (usual === 'value_default' && pin.id === 'icon') return 'value_default_icon'
  if (usual === 'array_values_default') return ARRAYS[action.bp_field_type ?? ''] ?? usual
  return usual
}
