import type { Plan, TestReach } from '#libs/assistant/events'
import { isGuid } from '#libs/blueprint-guid'
import { isObject, listOf } from '#libs/values'
import { LIVE, READ, STAGE, TEST } from '../../agents/tools/tool-classes'
import { scrubHidden } from './hidden-text'

/** How long a plan's publish grant stands after its start. */
export const PUBLISH_GRANT_MS = 60 * 60_000
const MAX_STEPS = 20
/** So many blueprints, new blueprints and new storages a plan may name, each. */
const MAX_NAMED = 20
const LONGEST = { summary: 300, step: 160, name: 120, quoted: 80 }

/** A plan as it was proposed: what the model wrote, checked field by field. */
export type ProposedPlan = Omit<Plan, 'approved' | 'created' | 'publishGranted'>

export type AskReason =
  | 'no-plan'
  | 'blueprint-not-in-plan'
  | 'tests-not-in-plan'
  | 'test-can-reach-outside'
  | 'create-not-in-plan'
  | 'storage-not-in-plan'
  | 'live-call'
  | 'unclassified'

/** allow: runs; ask: waits for a yes to this call; publish: waits for the publish question, which no plan skips. */
export type PlanVerdict = { verdict: 'allow' } | { verdict: 'publish' } | { verdict: 'ask'; reason: AskReason }

export interface JudgedCall {
  name: string
  cls: string
  blueprintGuid?: string | null
  args?: Record<string, unknown>
  /** A test that can reach outside the cluster, or of which nobody knows. */
  outbound?: boolean
}

/** What the operator takes away from a plan at its start, and whether it may publish by itself. */
export interface PlanEdits {
  publish?: unknown
  tests?: unknown
  blueprints?: unknown
  publishWhenReady?: unknown
}

const textIn = (value: unknown): string => (typeof value === 'string' ? value : '')
/** They would break a card's line in two. */
// oxlint-disable-next-line no-control-regex
const BREAKS = /[\u0000-\u001f\u007f\u2028\u2029]+/g
/** What a model wrote, as one line that a card can show. */
export const oneLine = (value: unknown, longest: number): string =>
  scrubHidden(value).text.replace(BREAKS, ' ').trim().slice(0, longest)

const distinct = <T>(values: readonly T[]): T[] => [...new Set(values)]
const isRecordOrList = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null
const namesIn = (value: unknown): string[] =>
  distinct(
    listOf(value)
      .map((entry) => oneLine(isRecordOrList(entry) ? entry.title || entry.name : entry, LONGEST.name))
      .filter(Boolean),
  )

/** The plan that a model proposes, or one sentence that tells it what is wrong. */
export function normalisePlan(raw: unknown): { ok: true; plan: ProposedPlan } | { ok: false; error: string } {
  const refused = (error: string) => ({ ok: false, error }) as const
  if (!isObject(raw)) return refused('A plan is an object with a summary and steps.')
  const summary = oneLine(raw.summary, LONGEST.summary)
  if (!summary) return refused('The plan needs a one-sentence summary of what will change.')

  const steps = listOf(raw.steps)
    .map((step) => ({ title: oneLine(isRecordOrList(step) ? step.title : step, LONGEST.step) }))
    .filter(({ title }) => title)
  if (!steps.length) return refused('The plan needs at least one step.')
  if (steps.length > MAX_STEPS)
    return refused(`The plan has more than ${MAX_STEPS} steps. Split the work, and propose the first part.`)

  const blueprints = distinct(listOf(raw.blueprints))
  const odd = blueprints.findIndex((entry) => !isGuid(entry))
  if (odd >= 0) {
    const quoted = oneLine(textOfAny(blueprints[odd]), LONGEST.quoted)
    return refused(`\`blueprints\` lists blueprint guids. "${quoted}" is not one. Look the blueprint up first.`)
  }
  const [create, storages] = [namesIn(raw.create), namesIn(raw.storages)]
  if ([blueprints, create, storages].some(({ length }) => length > MAX_NAMED))
    return refused('The plan names too many things at once. Split the work, and propose the first part.')

  const tests = (['none', 'safe', 'outbound'] as const).find((reach) => reach === raw.tests) ?? 'safe'
  return {
    ok: true,
    plan: {
      summary,
      steps,
      blueprints: blueprints as string[],
      create,
      storages,
      tests,
      publish: raw.publish === true,
    },
  }
}

/** A record without a prototype can't be made text. */
function textOfAny(value: unknown): string {
  try {
    return String(value)
  } catch {
    return ''
  }
}

interface Entry {
  plan: ProposedPlan
  approved: boolean
  created: Set<string>
  /** Positions in `create` whose blueprint was made. */
  usedCreates: Set<number>
  grant: { until: number; used: Set<string> } | null
}

const isSameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase()

/** The plan that each conversation works under. No plan covers a publish, nor anything that it doesn't name. */
export function createPlans({ now = Date.now } = {}) {
  const entries = new Map<string, Entry>()
  const covers = ({ plan, created }: Entry, guid: string | null | undefined): guid is string =>
    Boolean(guid) && (plan.blueprints.includes(guid!) || created.has(guid!))

  const ask = (reason: AskReason): PlanVerdict => ({ verdict: 'ask', reason })
  const allowIf = (isAllowed: boolean, reason: AskReason): PlanVerdict =>
    isAllowed ? { verdict: 'allow' } : ask(reason)

  /** A name in the plan stands for one new blueprint: it is used up here, whether or not that is made. */
  function useCreate({ plan, usedCreates }: Entry, title: string): boolean {
    const position = plan.create.findIndex((name, at) => !usedCreates.has(at) && isSameName(name, title))
    if (position >= 0) usedCreates.add(position)
    return position >= 0
  }

  function judgeLive(entry: Entry, name: string, args: Record<string, unknown>): PlanVerdict {
    if (name === 'create_blueprint') return allowIf(useCreate(entry, textIn(args.title)), 'create-not-in-plan')
    if (name !== 'create_storage') return ask('live-call')
    const wanted = textIn(args.name)
    return allowIf(
      entry.plan.storages.some((storage) => isSameName(storage, wanted)),
      'storage-not-in-plan',
    )
  }

  function judgeTest(entry: Entry, outbound: boolean, guid: string | null | undefined): PlanVerdict {
    const { tests } = entry.plan
    if (tests === 'none') return ask('tests-not-in-plan')
    return allowIf(!outbound || (tests === 'outbound' && covers(entry, guid)), 'test-can-reach-outside')
  }

  const standingGrant = ({ approved, grant }: Entry) => (approved && grant && now() < grant.until ? grant : null)

  return {
    /** Takes the place of whatever plan there was, started or not. */
    propose(conversation: string, plan: ProposedPlan): void {
      entries.set(conversation, { plan, approved: false, created: new Set(), usedCreates: new Set(), grant: null })
    },

    /** The operator starts the plan. What they edit can only take away. */
    approve(conversation: string, edits: PlanEdits | null = null): boolean {
      const entry = entries.get(conversation)
      if (!entry) return false
      const { plan } = entry
      const kept = edits?.blueprints
      const reach: TestReach[] = ['none', 'safe', 'outbound']
      const wanted = reach.indexOf(edits?.tests as TestReach)
      const tests = wanted < 0 ? plan.tests : reach[Math.min(wanted, reach.indexOf(plan.tests))]!
      const blueprints = Array.isArray(kept) ? plan.blueprints.filter((guid) => kept.includes(guid)) : plan.blueprints
      entries.set(conversation, {
        ...entry,
        plan: {
          ...plan,
          blueprints,
          tests,
          publish: plan.publish && edits?.publish !== false,
        },
        approved: true,
        grant: edits?.publishWhenReady === true ? { until: now() + PUBLISH_GRANT_MS, used: new Set() } : null,
      })
      return true
    },

    /** True once for each blueprint of a plan that was started with the grant. */
    usePublishGrant(conversation: string, guid: string | null): boolean {
      const entry = entries.get(conversation)
      const grant = entry && standingGrant(entry)
      if (!grant || !covers(entry, guid) || grant.used.has(guid)) return false
      grant.used.add(guid)
      return true
    },

    withdrawPublishGrant(conversation: string): boolean {
      const entry = entries.get(conversation)
      if (!entry?.grant) return false
      entry.grant = null
      return true
    },

    /** Takes this very plan away, as long as it waits for its start. */
    decline(conversation: string, plan: ProposedPlan): void {
      const entry = entries.get(conversation)
      if (entry?.plan === plan && !entry.approved) entries.delete(conversation)
    },
    end: (conversation: string): void => void entries.delete(conversation),

    current(conversation: string): Plan | null {
      const entry = entries.get(conversation)
      if (!entry) return null
      const { plan, approved, created } = entry
      return {
        ...structuredClone(plan),
        approved,
        created: [...created],
        publishGranted: standingGrant(entry) !== null,
      }
    },

    /** From now on the plan covers it too. */
    noteCreated(conversation: string, guid: unknown): void {
      const entry = entries.get(conversation)
      if (entry?.approved && isGuid(guid)) entry.created.add(guid)
    },

    check(conversation: string, call: JudgedCall): PlanVerdict {
      const { name, cls, blueprintGuid = null, args = {}, outbound = true } = call
      if (cls === READ) return { verdict: 'allow' }
      if (name === 'publish_staged') return { verdict: 'publish' }
      const entry = entries.get(conversation)
      if (!entry?.approved) return ask('no-plan')
      if (cls === STAGE) return allowIf(covers(entry, blueprintGuid), 'blueprint-not-in-plan')
      if (cls === TEST) return judgeTest(entry, outbound, blueprintGuid)
      return cls === LIVE ? judgeLive(entry, name, args) : ask('unclassified')
    },
  }
}

export type Plans = ReturnType<typeof createPlans>
