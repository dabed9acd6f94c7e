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

export const isGone = (error: unknown): boolean =>
  isObject(error) && (error.error === 'DOCUMENT_NOT_FOUND' || error.error === 'NOT_FOUND')

/** Blocks that the cluster refused: written again, or put back to what the cluster has. */
export function createHeldBlocks(options: HeldBlocksOptions) {
  const { blocks, cluster, validation, writes } = options

  /** The cluster's copy: the draft where there is one. Null when it sent none; a block that is gone fails. */
  const readCoreVersion = async (guid: string): Promise<ActionRecord | null> =>
    readBlock(await cluster.request('GET', `blueprintactions/unsaved/${encodeURIComponent(guid)}`))

  /** Puts the cluster's copy on the canvas. What has been edited meanwhile stays, and the answer is false. */
  async function restoreFromCore(guid: string): Promise<boolean> {
    const write = writes.writeOf(guid)
    let version: ActionRecord | null = null
    try {
      version = await readCoreVersion(guid)
      if (!version) return false
    } catch (error) {
      if (!isGone(error)) {
        log.warn("Could not read core's version of", guid, messageOf(error))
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

    async resetHeldBlocks(): Promise<void> {
      for (const guid of heldGuids(validation)) {
        const block = blocks.records.get(guid)
        if (block && (await restoreFromCore(guid))) settleWritten(validation, [block], [])
      }
    },

    dismissValidationNote: (guid: string): void => dismissDropped(validation, guid),
  }
}

export type HeldBlocks = ReturnType<typeof createHeldBlocks>
