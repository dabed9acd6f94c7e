import type { ActionRecord } from './records'

/** The family of colours that a block or pin type belongs to. `block` decides whether a function is public. */
export function getTypeFromName(type: string, block?: ActionRecord): string {
  if (type.startsWith('execute_function') || EXECUTING.includes(type))
    return block?.function?.is_public ? 'execute_function' : 'private_function'
  if (type.startsWith('geo_point')) return 'geo_point'
  if (type.endsWith('connection')) return 'connection'
  return (type || '$$REMOVED_ACTION').split('_')[0]!
}

const EXECUTING = ['function_custom_execute', 'function_custom_execute_from_trigger']

export const getTypeFromBlock = (block: ActionRecord): string =>
  block.type === 'trigger_custom_function' && !block.is_public ? 'private_function' : getTypeFromName(block.type, block)

export type TypeColors = Readonly<Record<string, string>>

export const blockColor = (block: ActionRecord, colors: TypeColors): string =>
  colors[`${getTypeFromBlock(block)}_main`] ?? colors.function_main ?? '128, 145, 167'

/** A pin that leads to a function has one colour, whoever may call the function. */
export function pinColor(type: string, colors: TypeColors): string {
  const key = type.startsWith('execute_function') ? 'execute_function' : getTypeFromName(type)
  return colors[`${key}_main`] ?? FLOW
}

/** The order of execution is neutral, so that data keeps the colours. */
const FLOW = '138, 144, 153'

const GRAY = '128, 145, 167'

/**
 * What a frame is filled with: one of the colours of blocks, or whatever colour an older frame names, in which
 * "var(--color-rgb-value_main)" stands for a block's. The empty text for a frame without a colour.
 */
export function frameFill(color: unknown, colors: TypeColors): string {
  if (typeof color !== 'string' || !color) return ''
  const kind = color === 'gray' ? GRAY : colors[`${color}_main`]
  if (kind) return `rgba(${kind}, 0.2)`
  return color.replace(/var\(--color-rgb-([^)]*)\)/g, (reference, key: string) => colors[key] ?? reference)
}
