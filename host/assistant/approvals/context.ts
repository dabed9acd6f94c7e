import type { Approval, ApprovalKind } from '#libs/assistant/approvals'
import type { Plan } from '#libs/assistant/events'
import { recordsIn } from '#libs/values'
import { oneLine } from '../gate/plans'
import { textIn, textsIn, type Names } from './sentences'

const LONGEST = { blueprint: 120, conversation: 200 }

/** What a question's words need to know beside its own facts. */
export interface ApprovalContext {
  cluster: string
  /** The title of the conversation that asks, or the empty text. */
  conversation: string
  /** A helper asks. */
  helper: boolean
  /** The plan that waits for its start. */
  plan: Plan | null
  /** People work with the cluster right now. */
  production: boolean
  names: Names
}

/** What the questions' words are taken from. */
export interface ContextSources {
  planOf(conversation: string): Plan | null
  titleOf(cluster: string, conversation: string): string | null
  /** The conversation that a helper works for. */
  leadOf(cluster: string, conversation: string): string | null
  blueprintTitle(cluster: string, guid: string): Promise<string | null>
  isLive(cluster: string): boolean
}

/** A plan question without a plan is worded as one about a call. */
export const wordedAs = ({ kind }: Approval, { plan }: ApprovalContext): ApprovalKind =>
  kind === 'plan' && !plan ? 'call' : kind

export async function contextFor(
  cluster: string,
  { kind, conversation, facts }: Approval,
  sources: ContextSources,
): Promise<ApprovalContext> {
  // Before anything is waited for: the operator is shown the plan that they were asked about.
  const plan = kind === 'plan' ? sources.planOf(conversation) : null
  const lanes = recordsIn(facts.lanes).flatMap(({ blueprints }) => textsIn(blueprints))
  const drafts = recordsIn(facts.drafts).map(({ blueprint }) => textIn(blueprint))
  const guids = new Set([textIn(facts.blueprint), ...(plan?.blueprints ?? []), ...lanes, ...drafts].filter(Boolean))
  const titles = new Map<string, string>()
  const learn = async (guid: string) =>
    void titles.set(guid, oneLine(await sources.blueprintTitle(cluster, guid), LONGEST.blueprint))
  await Promise.all(Array.from(guids, learn))
  return {
    cluster,
    conversation: oneLine(sources.titleOf(cluster, conversation), LONGEST.conversation),
    helper: sources.leadOf(cluster, conversation) !== null,
    plan,
    production: sources.isLive(cluster),
    names: (guid) => titles.get(guid) || null,
  }
}
