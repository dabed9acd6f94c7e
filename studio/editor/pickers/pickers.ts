import { createAddBlock, type AddBlockOptions } from './add-block/add-block'
import { createPopups, type PopupsOptions } from './popups'

/** The room of everything in which the operator chooses something for a block, or a new block. */
export function createPickers(options: PopupsOptions & AddBlockOptions) {
  const addBlock = createAddBlock(options)
  const popups = createPopups(options)
  return {
    ...popups,
    addBlock,
    /** Tips keep away from it. */
    isChoosing: (): boolean => popups.open.size > 0 || addBlock.flow.value !== null,
    dispose: addBlock.dispose,
  }
}

export type Pickers = ReturnType<typeof createPickers>
