import { isNoAnswer } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { findingsFromWriteResult } from '../../model/findings'
import { notifyRefusal } from '../drafts/refusal-notice'
import type { Foundation } from '../../ground/foundation'
import { cleanForWrite, readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'

type ElsewhereOptions = Pick<Foundation, 'cluster' | 'notify' | 'username'> & {
  /** The window still works on the cluster that the blocks are of. */
  isAtHome(): boolean
}

interface Errand {
  readonly guid: string
  /** Answers the block itself when there is nothing to change. */
  change(block: ActionRecord): ActionRecord
  /** Told to the operator. */
  readonly refused: string
  /** For the log: there is no such block any more. */
  readonly gone: string
}

const AGAIN_MS = 500

const log = new Logger('BlueprintView')

/** Changes blocks of other blueprints: each from its own newest draft, and none of them comes onto this canvas. */
export function createElsewhere({ cluster, notify, username, isAtHome }: ElsewhereOptions) {
  /** One after another: two changes of a block at the same time would lose the first. */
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
        // No answer: it is written again. Should the first write have arrived, the second changes nothing.
        await new Promise((resolve) => setTimeout(resolve, AGAIN_MS))
      }
    }
  }

  /** Never fails. */
  return (errand: Errand): Promise<void> => (turn = turn.then(() => run(errand)))
}

export type UpdateElsewhere = ReturnType<typeof createElsewhere>
