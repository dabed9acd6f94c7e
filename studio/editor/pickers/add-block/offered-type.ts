import { textOf } from '#libs/values'
import type { ActionTypeDefinition, PinEnd } from '../../model/records'

/**
 * A block type as the picker offers it. For a pin that takes fixed values only, one type is offered several times, each
 * time with the fields of a value laid over it.
 */
export type OfferedType = ActionTypeDefinition & { readonly _source?: Readonly<Record<string, unknown>> }

/** The names of a type as the operator reads them. The search goes by them too. */
export function namesOf({ _source: over, ...type }: OfferedType) {
  const read = (field: 'name' | 'group' | 'type') => textOf(over?.[field] || type[field])
  return { name: read('name'), group: read('group'), type: read('type') }
}

/** The texts in a field that may hold one or several, such as aliases. */
export const textsIn = (value: unknown): string[] => [value].flat().map(textOf).filter(Boolean)

/** Parts of a page are offered only where there is a page. */
export const isUiComponent = (type: string): boolean => /^(ui)?component_/.test(type)

/** The pin that the wire comes from. Without one, every type is offered. */
export type Origin = Pick<PinEnd, 'pin' | 'method'> | null
