import { createAddBlock, type AddBlockOptions } from './add-block/add-block'
import type { Fields } from './block-change'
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
    /** What was typed into the form of a validation and not saved, by its guid. Whoever opens it again goes on there. */
    typedRules: new Map<string, Fields>(),
    /** Tips keep away from it. */
    isChoosing: (): boolean => popups.open.size > 0 || addBlock.flow.value !== null,
    dispose(): void {
      addBlock.dispose()
      triggers.dispose()
    },
  }
}

export type Pickers = ReturnType<typeof createPickers>
