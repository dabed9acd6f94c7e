import { createAddBlock, type AddBlockOptions } from './add-block/add-block'
import type { Fields } from './block-change'
import { createPopups, type PopupsOptions } from './popups'
import { createTriggers, type TriggersOptions } from './storage-event/triggers'
import { createTemplateWindow } from './web/template-window'

/** The room of everything in which the operator chooses a new block, or something for a block. */
export function createPickers(options: PopupsOptions & AddBlockOptions & TriggersOptions) {
  const addBlock = createAddBlock(options)
  const popups = createPopups(options)
  const triggers = createTriggers(options)
  return {
    ...popups,
    addBlock,
    template: createTemplateWindow(options),
    /** Unsaved changes in forms of validations, by guid. A form that is opened again goes on with them. */
    typedRules: new Map<string, Fields>(),
    /** Whether the operator chooses something just now. Tips stay away then. */
    isChoosing: (): boolean => popups.open.size > 0 || addBlock.flow.value !== null,
    dispose(): void {
      addBlock.dispose()
      triggers.dispose()
    },
  }
}

export type Pickers = ReturnType<typeof createPickers>
