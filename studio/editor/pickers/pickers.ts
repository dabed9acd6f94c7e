import { createAddBlock, type AddBlockOptions } from './add-block/add-block'
import { createPopups, type PopupsOptions } from './popups'
import { createTriggers, type TriggersOptions } from './storage-event/triggers'
import { createTemplateWindow } from './web/template-window'

/** The room of everything in which the operator chooses something for a block, or a new block. */
export function createPickers(options: PopupsOptions & AddBlockOptions & TriggersOptions) {
  const addBlock = createAddBlock(options)
  const popups = createPopups(options)
  const triggers = createTriggers(options)
  return {
    ...popups,
    addBlock,
    template: createTemplateWindow(options),
    /** Tips keep away from it. */
    isChoosing: (): boolean => popups.open.size > 0 || addBlock.flow.value !== null,
    dispose(): void {
      addBlock.dispose()
      triggers.dispose()
    },
  }
}

export type Pickers = ReturnType<typeof createPickers>
