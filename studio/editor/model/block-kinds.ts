import type { ActionRecord } from './records'

/** The type of a block that either is told when to run its function, or hands the function on to another block. */
export const FROM_TRIGGER = 'function_custom_execute_from_trigger'

const WITH_FUNCTION = ['function_execute', 'function_execute_from_trigger', 'function_custom_execute', FROM_TRIGGER]
/** Whether the block calls the function that is chosen in it. */
export const callsChosen = ({ type }: Pick<ActionRecord, 'type'>): boolean => WITH_FUNCTION.includes(type)

export const isFunctionReturn = ({ type }: Pick<ActionRecord, 'type'>): boolean =>
  ['function_return', 'uicomponent_foreach_return'].includes(type) || type.startsWith('function_return_alias_')
