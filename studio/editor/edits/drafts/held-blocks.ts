import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { dismissDropped, heldGuids, settleWritten } from './validation-state'
import type { ValidationState } from './validation-state'
import type { Writes } from './writes'

export type HeldBlocksOptions = Pick<Foundation, 'blocks' | 'cluster'> & {
  validation: ValidationState
  writes: Pick<Writes, 'bulkUpdateAction' | 'isOnItsWay' | 'sendBulkUpdate' | 'writeOf'>
}

const log = new Logger('BlueprintView')

/** Whether the cluster says that the block is gone. */
export const isGone = (error: unknown): boolean =>
  isObject(error) && (error.error === 'DOCUMENT_NOT_FOUND' || error.error === 'NOT_FOUND')

/** What can be done with blocks that the cluster refused: write them again, or show what the cluster has. */
export function createHeldBlocks(options: HeldBlocksOptions) {
  const { blocks, cluster, validation, writes } = options

  /**
   * Reads the cluster's copy, a draft where there is one. Null where it can't be read; fails where the block is gone.
   */
  const readCoreVersion = async (guid: string): Promise<ActionRecord | null> =>
    readBlock(await cluster.request('GET', `blueprintactions/unsaved/${encodeURIComponent(guid)}`))

  /** Puts the cluster's copy on the canvas. False where the block was edited meanwhile, or can't be read. */
  async function restoreFromCore(guid: string): Promise<boolean> {
    const write = writes.writeOf(guid)
    let version: ActionRecord | null = null
    try {
      version = await readCoreVersion(guid)
      if (!version) return false
    } catch (error) {
      if (!isGone(error)) {
        log.warn("Could not read the cluster's copy of", guid, messageOf(error))
        return false
      }
    }
    if (writes.isOnItsWay(guid) || writes.writeOf(guid) !== write) return false
    if (version) blocks.put([version])
    else blocks.remove([guid])
    return true
  }

  return {
    readCoreVersion,

    async retryHeldWrites(): Promise<void> {
      writes.bulkUpdateAction(heldGuids(validation))
      await writes.sendBulkUpdate()
    },

    async resetHeldBlocks(isMeant = (_guid: string) => true): Promise<void> {
      for (const guid of heldGuids(validation).filter(isMeant)) {
        const block = blocks.records.get(guid)
        if (block && (await restoreFromCore(guid))) settleWritten(validation, [block], [])
      }
    },

    dismissValidationNote: (guid: string): void => dismissDropped(validation, guid),
  }
}

export type HeldBlocks = ReturnType<typeof createHeldBlocks>
