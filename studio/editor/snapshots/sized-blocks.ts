import { createBlocks } from '../blocks'
import type { TextWidth } from '../model/block-shape'
import type { ActionRecord, ActionTypeDefinition } from '../model/records'
import { createShapes } from '../shapes'

/** The blocks with the sizes that a canvas gives them: the cluster doesn't know those of all. */
export function sizedBlocks(
  records: readonly ActionRecord[],
  types: Readonly<Record<string, ActionTypeDefinition>>,
  textWidth: TextWidth,
): ActionRecord[] {
  const blocks = createBlocks()
  const typeOf = (type: string) => types[type]
  const shapes = createShapes({ blocks, typeOf, textWidth, coreVersion: () => 0, isAlone: () => false })
  blocks.put(records)
  return records.map((block) => {
    if (block.type === 'group' || block.placeholder_height) return block
    const { width, height } = shapes.of(block._meta.guid)
    return { ...block, placeholder_width: width, placeholder_height: height }
  })
}
