import { getTypeFromName, type TypeColors } from '#core/blueprints/block-colors'

/** The colour of a pin. All pins that lead to functions have the same, whoever may call the function. */
export function pinColor(type: string, colors: TypeColors): string {
  const key = type.startsWith('execute_function') ? 'execute_function' : getTypeFromName(type)
  return colors[`${key}_main`] ?? FLOW
}

/** Neutral, since flow pins only tell the order of execution: the colours are for data. */
const FLOW = '138, 144, 153'

const GRAY = '128, 145, 167'

/**
 * The fill of a frame; empty for one without a colour. A frame names one of the colours of blocks. Older ones name any
 * colour, in which "var(--color-rgb-value_main)" stands for a block's.
 */
export function frameFill(color: unknown, colors: TypeColors): string {
  if (typeof color !== 'string' || !color) return ''
  const kind = color === 'gray' ? GRAY : colors[`${color}_main`]
  if (kind) return `rgba(${kind}, 0.2)`
  return color.replace(/var\(--color-rgb-([^)]*)\)/g, (reference, key: string) => colors[key] ?? reference)
}
