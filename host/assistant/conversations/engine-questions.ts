import type { NewEvent } from '#libs/assistant/events'
import { isObject } from '#libs/values'
import { digestOf, type Approvals } from '../approvals/ledger'
import type { Engine, OperatorAnswer, EngineFeature, EngineQuestion } from '../engines/contract'
import { NO_ANSWER, type Runner } from './runner'

/** New features that stay on, and kinds of steps that may run. */
export interface Allowed {
  keepFeatures: readonly string[]
  allowItems: readonly string[]
}

/** What the operator allowed an engine, by conversation, until the studio ends. */
export function createEngineQuestions({
  approvals,
  runner,
  emit,
  freshNext,
}: {
  approvals: Approvals
  runner(): Pick<Runner, 'isLive' | 'busy' | 'stop'>
  emit(cluster: string, conversation: string, event: NewEvent): void
  /** Its next message goes to a new process. */
  freshNext: Set<string>
}) {
  const keptFeatures = new Map<string, string[]>()
  const allowedItems = new Map<string, string[]>()
  /** What was ticked on a card, by the question's id, until whoever asked has it. */
  const ticked = new Map<string, string[]>()
  const reviewing = new Set<string>()

  const add = (to: Map<string, string[]>, conversation: string, names: readonly string[]) =>
    to.set(conversation, [...new Set([...(to.get(conversation) ?? []), ...names])])

  /** On the same card as every other question of the conversation. */
  async function ask(cluster: string, conversation: string, question: EngineQuestion): Promise<OperatorAnswer> {
    const { kind, key } = question
    const facts: Record<string, unknown> = question.facts
    const digest = digestOf({ name: kind, args: key })
    const { approval, decision, joined } = approvals.request({ conversation, digest, kind, facts })
    if (!approval) return NO_ANSWER
    if (!joined) emit(cluster, conversation, { type: 'approval-needed', approval })
    const outcome = await decision
    if (!joined) emit(cluster, conversation, { type: 'approval-settled', id: approval.id, decision: outcome })
    const features = ticked.get(approval.id) ?? null
    ticked.delete(approval.id)
    const approved = outcome === 'approved'
    if (approved && kind === 'engine-item') add(allowedItems, conversation, [question.facts.item])
    return { approved, declined: outcome === 'declined', features: approved ? features : null }
  }

  async function review(cluster: string, conversation: string, engine: Engine, offered: EngineFeature[]) {
    const names = offered.map(({ name }) => name)
    const answer = await ask(cluster, conversation, {
      kind: 'engine-feature',
      facts: { engine: engine.id, version: null, features: offered },
      key: { review: names },
    })
    if (answer.declined) {
      engine.dismissFeatures?.(names)
      emit(cluster, conversation, { type: 'new-features', state: 'dismissed' })
    }
    const chosen = answer.approved ? (answer.features ?? names) : []
    if (!chosen.length) return
    add(keptFeatures, conversation, chosen)
    emit(cluster, conversation, { type: 'new-features', state: 'kept', count: chosen.length })
    if (runner().isLive(conversation) && !runner().busy(conversation)) runner().stop(conversation)
    else freshNext.add(conversation)
  }

  return {
    ask,
    /** For each engine that the conversation starts. */
    allowedIn: (conversation: string): Allowed => ({
      keepFeatures: keptFeatures.get(conversation) ?? [],
      allowItems: allowedItems.get(conversation) ?? [],
    }),
    /** A helper may do what its lead may. */
    inherit(helper: string, { keepFeatures, allowItems }: Allowed): void {
      add(keptFeatures, helper, keepFeatures)
      add(allowedItems, helper, allowItems)
    },
    offeredIn: (conversation: string, { newFeatures }: Engine): EngineFeature[] =>
      (newFeatures?.() ?? []).filter(({ name }) => !keptFeatures.get(conversation)?.includes(name)),

    /** The operator looks over new features that the conversation runs without: one card at a time. */
    async review(cluster: string, conversation: string, engine: Engine, offered: EngineFeature[]): Promise<void> {
      if (reviewing.has(conversation)) return
      reviewing.add(conversation)
      await review(cluster, conversation, engine, offered).finally(() => reviewing.delete(conversation))
    },

    /** Before the question is settled. Only features that it asked about can be ticked. */
    noteTicks(id: string, edits: unknown): void {
      const offered = approvals.get(id)?.facts.features
      const wanted = isObject(edits) ? edits.features : null
      if (!Array.isArray(offered) || !Array.isArray(wanted)) return
      const names = (offered as EngineFeature[]).map(({ name }) => name)
      ticked.set(
        id,
        names.filter((name) => wanted.includes(name)),
      )
    },
    forgetTicks: (id: string): void => void ticked.delete(id),
  }
}

export type EngineQuestions = ReturnType<typeof createEngineQuestions>
