import { getTypeFromName, type TypeColors } from '#core/blueprints/block-colors'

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
