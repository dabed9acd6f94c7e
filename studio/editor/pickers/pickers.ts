import { createAddBlock, type AddBlockOptions } from './add-block/add-block'
import type { Foundation } from '../foundation'
import { createPopups, type PopupsOptions } from './popups'
import { createTemplateWindow } from './web/template-window'

/** The room of everything in which the operator chooses something for a block, or a new block. */
export function createPickers(options: PopupsOptions & AddBlockOptions & Pick<Foundation, 'panels'>) {
  const addBlock = createAddBlock(options)
  const popups = createPopups(options)
  return {
    ...popups,
    addBlock,
    template: createTemplateWindow(options),
    /** Tips keep away from it. */
    isChoosing: (): boolean => popups.open.size > 0 || addBlock.flow.value !== null,
    dispose: addBlock.dispose,
  }
}

export type Pickers = ReturnType<typeof createPickers>
