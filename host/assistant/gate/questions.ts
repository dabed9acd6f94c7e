import type { ApprovalKind } from '#libs/assistant/approvals'
import type { NewEvent } from '#libs/assistant/events'
import { fieldsOf } from '#libs/values'
import type { ToolResult } from '../../agents/process/types'
import type { ApprovalQuestion, Approvals, Settlement } from '../approvals/ledger'
import type { Grant } from './grants'
import type { PlanEdits, Plans } from './plans'
import { STOPPED } from './runs'

const REFUSALS = {
  declined:
    'The operator declined this step, so it did not run. Do not try it again. Ask what they would like instead.',
  expired:
    'Nobody answered in time, so this step did not run. Tell the operator it is waiting for them, and ask whether to try again.',
  cancelled: STOPPED,
}

/** The operator's yes, with what they ticked; or what came of the very same call before. */
export type Yes = { edits: PlanEdits; stored: null } | { edits: null; stored: ToolResult }

export type Question = Omit<ApprovalQuestion, 'conversation'>

/** Asks the operator, and takes the answer from the studio's own card or box alone. */
export function createQuestions({
  approvals,
  plans,
  emit,
}: {
  approvals: Approvals
  plans: Plans
  emit(conversation: string, event: NewEvent): void
}) {
  /** What was ticked with a yes, by the question's id, until whoever asked has it. */
  const ticked = new Map<string, PlanEdits>()
  const hasTicks = (kind: ApprovalKind | undefined) => kind === 'plan' || kind === 'helpers'

  return {
    /** Fails with a sentence for the model, unless the operator says yes. */
    async ask({ conversation }: Grant, question: Question): Promise<Yes> {
      const { approval, decision, stored, joined } = approvals.request({ conversation, ...question })
      if (!approval) return { edits: null, stored: stored!.result }
      if (!joined) emit(conversation, { type: 'approval-needed', approval })
      const outcome = await decision
      if (!joined) emit(conversation, { type: 'approval-settled', id: approval.id, decision: outcome })
      if (outcome !== 'approved') throw new Error(REFUSALS[outcome])
      const edits = ticked.get(approval.id) ?? {}
      ticked.delete(approval.id)
      return { edits, stored: null }
    },

    /** The digest is that of what was shown: for anything else the answer counts for nothing. */
    answer(id: string, digest: string, approve: unknown, edits: unknown = null): Settlement {
      const question = approvals.get(id)
      const settlement = approvals.settle(id, digest, approve)
      if (!settlement.ok || approve !== true || !question || !hasTicks(question.kind)) return settlement
      const ticks: PlanEdits = fieldsOf(edits)
      // At once: whoever else waits for the same plan must not start it again, nor another one by this yes.
      if (question.kind === 'plan') plans.approve(question.conversation, ticks)
      else ticked.set(id, ticks)
      return settlement
    },
  }
}

export type Questions = ReturnType<typeof createQuestions>
