/** The fields of a block that decide its colour. */
interface ColoredBlock {
  readonly type: string
  readonly is_public?: unknown
  readonly function?: { readonly is_public?: unknown }
}

/** The family of colours that a block or pin type belongs to. `block` decides whether a function is public. */
export function getTypeFromName(type: string, block?: ColoredBlock): string {
  if (type.startsWith('execute_function') || EXECUTING.includes(type))
    return block?.function?.is_public ? 'execute_function' : 'private_function'
  if (type.startsWith('geo_point')) return 'geo_point'
  if (type.endsWith('connection')) return 'connection'
  return (type || '$$REMOVED_ACTION').split('_')[0]!
}

const EXECUTING = ['function_custom_execute', 'function_custom_execute_from_trigger']

export const getTypeFromBlock = (block: ColoredBlock): string =>
  block.type === 'trigger_custom_function' && !block.is_public ? 'private_function' : getTypeFromName(block.type, block)

export type TypeColors = Readonly<Record<string, string>>

/** The colour of a block as red, green and blue: "128, 145, 167". */
export const blockColor = (block: ColoredBlock, colors: TypeColors): string =>
  colors[`${getTypeFromBlock(block)}_main`] ?? colors.function_main ?? '128, 145, 167'
