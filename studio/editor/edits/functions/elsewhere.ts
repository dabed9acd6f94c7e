import { isNoAnswer } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { findingsFromWriteResult } from '../../model/findings'
import { notifyRefusal } from '../drafts/refusal-notice'
import type { Foundation } from '../../ground/foundation'
import { cleanForWrite, readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'

type ElsewhereOptions = Pick<Foundation, 'cluster' | 'notify' | 'username'> & {
  /** Whether the window still works on the cluster to which the blocks belong. */
  isAtHome(): boolean
}

interface Errand {
  readonly guid: string
  /** Answers the changed block, or the block itself if there is nothing to change. */
  change(block: ActionRecord): ActionRecord
  /** Tells the operator that the change was refused. */
  readonly refused: string
  /** For the log, if the block no longer exists. */
  readonly gone: string
}

const AGAIN_MS = 500

const log = new Logger('BlueprintView')

/** Changes blocks of other blueprints, each from its newest draft. None of them comes onto this canvas. */
export function createElsewhere({ cluster, notify, username, isAtHome }: ElsewhereOptions) {
  /** Changes run one after another: of two changes of one block at the same time the first would be lost. */
  let turn = Promise.resolve()

  async function write({ guid, change }: Errand): Promise<void> {
    const stored = readBlock(await cluster.request('GET', `blueprintactions/unsaved/${encodeURIComponent(guid)}`))
    const changed = stored && change(stored)
    if (!changed || changed === stored) return
    const copy = { ...changed, modified_user: username() }
    const result = await cluster.request('PUT', 'blueprintactions/bulkunsaved', { body: [cleanForWrite(copy)] })
    const fault = findingsFromWriteResult(result, [copy]).find(({ grade }) => grade === 'stored')
    if (fault) throw new Error(fault.message ?? fault.code)
  }

  async function run(errand: Errand): Promise<void> {
    while (isAtHome()) {
      try {
        return await write(errand)
      } catch (error) {
        if (messageOf(error) === 'DOCUMENT_NOT_FOUND') return log.warn(errand.gone)
        if (!isNoAnswer(error)) return notifyRefusal(notify, error, errand.refused)
        // Without an answer the block is written again. If the first write did arrive, the second changes nothing.
        await new Promise((resolve) => setTimeout(resolve, AGAIN_MS))
      }
    }
  }

  /** Queues a change. The promise never fails. */
  return (errand: Errand): Promise<void> => (turn = turn.then(() => run(errand)))
}

export type UpdateElsewhere = ReturnType<typeof createElsewhere>
