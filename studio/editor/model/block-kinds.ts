import type { ActionRecord } from './records'

export const isFunctionReturn = ({ type }: Pick<ActionRecord, 'type'>): boolean =>
  ['function_return', 'uicomponent_foreach_return'].includes(type) || type.startsWith('function_return_alias_')
