import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { dismissDropped, heldGuids, settleWritten } from './validation-state'
import type { ValidationState } from './validation-state'
import type { LostTexts } from './lost-texts'
import type { Writes } from './writes'

export type HeldBlocksOptions = Pick<Foundation, 'blocks' | 'cluster'> & {
  validation: ValidationState
  lostTexts: Pick<LostTexts, 'forgetIn'>
  writes: Pick<Writes, 'bulkUpdateAction' | 'isOnItsWay' | 'sendBulkUpdate' | 'writeOf'>
}

const log = new Logger('BlueprintView')

/** Whether the cluster says that the block is gone. */
export const isGone = (error: unknown): boolean =>
  isObject(error) && (error.error === 'DOCUMENT_NOT_FOUND' || error.error === 'NOT_FOUND')

/** What can be done with blocks that the cluster refused: write them again, or show what the cluster has. */
export function createHeldBlocks(options: HeldBlocksOptions) {
  const { blocks, cluster, lostTexts, validation, writes } = options

  /**
   * Reads the cluster's copy, a draft where there is one. Null where it can't be read; fails where the block is gone.
   */
  const readCoreVersion = async (guid: string): Promise<ActionRecord | null> =>
    readBlock(await cluster.request('GET', `blueprintactions/unsaved/${encodeURIComponent(guid)}`))

  /** Shows what the cluster has in place of what it refused. */
  function showCoreVersions(versions: readonly ActionRecord[]): void {
    lostTexts.forgetIn(versions.map(({ _meta }) => _meta.guid))
    blocks.put(versions)
    settleWritten(validation, versions, [])
  }

  /** Puts the cluster's copy on the canvas, unless the block was edited meanwhile. One that can't be read stays. */
  async function restoreFromCore(shown: ActionRecord): Promise<void> {
    const { guid } = shown._meta
    const write = writes.writeOf(guid)
    let version: ActionRecord | null = null
    try {
      version = await readCoreVersion(guid)
      if (!version) return
    } catch (error) {
      if (!isGone(error)) return log.warn("Could not read the cluster's copy of", guid, messageOf(error))
    }
    if (writes.isOnItsWay(guid) || writes.writeOf(guid) !== write) return
    if (version) return showCoreVersions([version])
    blocks.remove([guid])
    settleWritten(validation, [shown], [])
  }

  return {
    readCoreVersion,
    showCoreVersions,

    async retryHeldWrites(): Promise<void> {
      writes.bulkUpdateAction(heldGuids(validation))
      await writes.sendBulkUpdate()
    },

    async resetHeldBlocks(isMeant = (_guid: string) => true): Promise<void> {
      for (const guid of heldGuids(validation).filter(isMeant)) {
        const block = blocks.records.get(guid)
        if (block) await restoreFromCore(block)
      }
    },

    dismissValidationNote: (guid: string): void => dismissDropped(validation, guid),
  }
}

export type HeldBlocks = ReturnType<typeof createHeldBlocks>
