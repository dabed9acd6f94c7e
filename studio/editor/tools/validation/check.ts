import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { findingsFromValidateResult, type ValidationFinding } from '../../model/findings'
import { markChecked, type ValidationState } from '../../edits/drafts/validation-state'
import { cleanForWrite } from '../../model/read-block'
import type { Foundation } from '../../ground/foundation'
import { isMissingEndpoint } from '../../ground/refusal-code'
import { isRemoved } from '../layout/records'
import type { ActionRecord } from '../../model/records'

export type CheckOptions = Pick<Foundation, 'blocks'> & {
  cluster: Pick<Foundation['cluster'], 'request'>
  validation: ValidationState
  /** Whether the page is still open, and the operator may change the blueprint. */
  isAllowed(): boolean
}

const BATCH = 200

const log = new Logger('BlueprintView')

/** Whether the cluster is too old for the check. Such clusters tell it in several ways. */
const isMissing = (error: unknown) => isMissingEndpoint(error) || messageOf(error) === 'API_UNKNOWN'

/** Whether a finding is about a new block on which somebody still works. The canvas shows what it lacks. */
const isUnfinished = ({ is_created }: ActionRecord, { code }: ValidationFinding) =>
  is_created === true && code === 'missing_selector'

/** Asks the cluster whether it would accept the blocks today, and marks those that it wouldn't. */
export function createCheck({ blocks, cluster, validation, isAllowed }: CheckOptions) {
  /** Guids of the blocks to check next. Null: all blocks. */
  let waiting: Set<string> | null = new Set()
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Plans a check. Several calls within the delay make one check, after the delay of the last. */
  function scheduleValidationCheck(guids: readonly string[] | null, delay = 0): void {
    waiting = waiting && guids && new Set([...waiting, ...guids])
    clearTimeout(timer)
    timer = setTimeout(() => {
      const taken = waiting
      waiting = new Set()
      void runValidationCheck(taken)
    }, delay)
  }

  async function runValidationCheck(guids: ReadonlySet<string> | null): Promise<void> {
    const isAsked = (block: ActionRecord) => !isRemoved(block) && (!guids || guids.has(block._meta.guid))
    const asked = [...blocks.records.values()].filter(isAsked)
    for (let start = 0; start < asked.length && isAllowed(); start += BATCH) {
      const batch = asked.slice(start, start + BATCH)
      try {
        const path = 'blueprintactions/validate?mode=update'
        const reply = await cluster.request('POST', path, { body: batch.map(cleanForWrite) })
        if (isAllowed()) take(reply, batch)
      } catch (error) {
        if (isMissing(error)) return
        log.warn('The validation check failed for', batch.length, 'block(s):', messageOf(error))
      }
    }
  }

  function take(reply: unknown, batch: readonly ActionRecord[]): void {
    const current = batch.filter((block) => blocks.records.get(block._meta.guid) === block)
    const findings = findingsFromValidateResult(reply, batch).filter((finding) => {
      const block = blocks.records.get(finding.guid ?? '')
      return !block || !isUnfinished(block, finding)
    })
    markChecked(
      validation,
      current.map(({ _meta }) => _meta.guid),
      findings,
    )
    // Blocks that have changed during the check are checked again: the answer is about their earlier state.
    const changed = batch.flatMap(({ _meta: { guid } }, index) =>
      blocks.records.has(guid) && blocks.records.get(guid) !== batch[index] ? guid : [],
    )
    if (changed.length) scheduleValidationCheck(changed, 2000)
  }

  return { scheduleValidationCheck, runValidationCheck, dispose: () => clearTimeout(timer) }
}

export type Check = ReturnType<typeof createCheck>
