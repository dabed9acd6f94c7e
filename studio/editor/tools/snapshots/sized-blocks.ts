import { createBlocks } from '../../ground/blocks'
import type { TextWidth } from '../../model/block-shape'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import { createShapes } from '../../ground/shapes'

/** The blocks with the sizes that a canvas gives them. Those in their records may be missing, outdated or wrong. */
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
    const { width, height } = shapes.of(block._meta.guid)
    return { ...block, width, height }
  })
}
