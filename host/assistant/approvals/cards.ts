/*
 * Words an approval as the model of a card. `cardFor` picks the function for the question's kind
 * from a table, gives it the facts, the context and who asks, and adds the cluster and the tone.
 * The functions build their facts by spreading small lists, so one that doesn't apply is an empty
 * list and leaves no trace. The sentences come from the same module that the message boxes use;
 * only layout, icons and buttons are decided here.
 */
import type { Approval, ApprovalKind } from '#libs/assistant/approvals'
import type { CardFact, CardIcon, CardModel, CardText } from '#libs/assistant/card'
import { recordsIn } from '#libs/values'
import { wordedAs, type ApprovalContext } from './context'
import * as say from './sentences'
import type { Facts } from './sentences'

/**
 * Null or an empty text gives an empty list, to be spread into the others: `fact('why', null)` is
 * `[]`, while `fact('safe', 'No tests.')` is one fact whose text is the list `['No tests.']`.
 */
const fact = (icon: CardIcon, text: CardText | string | null): CardFact[] =>
  text ? [{ icon, text: typeof text === 'string' ? [text] : text }] : []
/**
 * The name is a part of its own, apart from the label. An empty one drops the whole fact, as when
 * `create` is an empty list and joins to nothing.
 */
const named = (icon: CardIcon, label: string, name: string): CardFact[] =>
  name ? fact(icon, [`${label}: `, { name }]) : []
/**
 * Holds both wordings, so the card can change from one to the other with the tick at `grant`. It
 * gives a single fact and no list, so it is not spread.
 */
const untilGranted = (icon: CardIcon, text: string, granted: string): CardFact => ({
  icon,
  text: [text],
  whenGranted: { icon: 'publish', text: [granted] },
})

/**
 * What a kind decides for itself. `cardFor` adds the tone and the cluster, and takes `publishes`
 * out again, as it is no part of the model.
 */
type Words = Omit<CardModel, 'tone' | 'cluster'> & { publishes?: true }

/**
 * The record type asks for an entry for each kind: a new kind of approval doesn't compile until it
 * has its words here.
 */
const WORDS: Record<ApprovalKind, (facts: Facts, context: ApprovalContext, where: string | null) => Words> = {
  plan(_, { plan, cluster, names }) {
    // There is a plan here, since `wordedAs` sends a plan question without one to `call`.
    const { summary, steps, blueprints, create, storages, tests, publish } = plan!
    // Keyed by the type of `tests`, so a further value there needs a line here as well.
    const reach: Record<typeof tests, CardFact[]> = {
      none: fact('safe', 'No tests.'),
      safe: fact('safe', 'Tests stay inside the cluster.'),
      outbound: fact('warning', 'A test may send mail or call another system for real.'),
    }
    // `as const` keeps the icons as literal types; as a plain `string` they would be too wide for
    // `untilGranted`.
    const [icon, end] = publish
      ? (['publish', 'The assistant will ask to publish when it is done.'] as const)
      : (['draft', 'Nothing goes live until you publish.'] as const)
    return {
      title: 'Start this plan?',
      words: { summary, steps: steps.map(({ title }) => title) },
      facts: [
        ...named('change', 'Changes', say.titlesOf(blueprints, names)),
        ...named('create', 'Creates', create.join(', ')),
        ...named('storage', 'New storages', storages.join(', ')),
        ...reach[tests],
        untilGranted(icon, end, 'It goes live as soon as it is ready.'),
      ],
      grant: 'Publish when it is ready, without asking again',
      checkbox: say.dontAskAgain(cluster),
      decline: 'Not now',
      approve: 'Start',
    }
  },

  // Only an explicit false counts as unreadable, and then one warning takes the place of all that
  // would be said about the draft's content. `othersLine` takes a list of drafts, hence the list
  // of one.
  publish: (facts, { cluster, production, names }) => ({
    title: say.publishTitle(1, cluster, production),
    facts: [
      ...fact('blueprint', say.blueprintLine(facts, names)),
      ...(facts.readable === false
        ? fact('warning', say.UNREADABLE)
        : [
            ...fact('draft', ['Draft: ', { strong: `${say.draftParts(facts)}.` }]),
            ...fact('why', facts.earlier === true ? say.EARLIER : null),
            ...fact('others', say.othersLine([facts], 'this draft')),
          ]),
    ],
    note: say.GOES_LIVE,
    decline: 'Cancel',
    approve: 'Publish',
    publishes: true,
  }),

  helpers(facts, { cluster, names }) {
    const lanes = recordsIn(facts.lanes)
    // Taken by position: the third is the one that gives way when the operator ticks `grant`, so
    // the order in `HELPERS_FACTS` matters here.
    const [own, inside, draft] = say.HELPERS_FACTS
    return {
      title: say.helpersTitle(lanes.length),
      lanes: lanes.map((lane) => ({
        badge: say.textIn(lane.badge),
        title: say.textIn(lane.title),
        shared: lane.shared === true,
        changes: say.laneChanges(lane, names),
        brief: say.textIn(lane.brief),
        hidden: say.hiddenLine(lane),
        files: say.textsIn(lane.attachments),
      })),
      facts: [
        ...fact('change', own),
        ...fact('safe', inside),
        untilGranted('draft', draft, "Each helper's change goes live as soon as that helper has finished it."),
        ...fact('why', say.alsoAllowedLine(facts)),
      ],
      grant: "Publish each helper's change when it is ready, without asking again",
      checkbox: say.dontAskAgain(cluster),
      decline: 'Not now',
      approve: 'Start',
    }
  },

  'publish-lanes'(facts, { cluster, production, names }) {
    const drafts = recordsIn(facts.drafts)
    // Anything but exactly one draft gets the plural words.
    const isOne = drafts.length === 1
    return {
      title: say.publishTitle(drafts.length, cluster, production),
      facts: [
        ...drafts.flatMap((draft) =>
          fact(draft.readable === false ? 'warning' : 'draft', say.laneDraftLine(draft, names)),
        ),
        ...fact('others', say.othersLine(drafts)),
      ],
      note: isOne ? say.GOES_LIVE : 'These go live as soon as you publish.',
      decline: 'Cancel',
      approve: isOne ? 'Publish' : 'Publish all',
      publishes: true,
    }
  },

  // Also words a plan question whose plan is gone, so it may meet facts that were not written for
  // a call.
  call: (facts, { names }) => ({
    title: `${say.headlineOf(facts)}?`,
    facts: [
      ...fact('blueprint', say.blueprintLine(facts, names)),
      ...say.namedInCall(facts),
      ...fact('why', say.reasonOf(facts)),
      ...fact('warning', say.outsideLine(facts)),
    ],
    decline: "Don't allow",
    approve: 'Allow',
  }),

  'engine-feature': (facts, _, where) => ({
    title: say.featureHeadline(facts, where),
    facts: [
      ...fact('warning', say.featureSentence(facts)),
      ...fact(
        'why',
        `Tick the ones to use in this ${where ? 'helper' : 'conversation'}. Its engine starts again with them.`,
      ),
    ],
    choices: say.featuresOf(facts).map(({ name, line }) => ({ name, text: line })),
    decline: 'Not now',
    approve: where ? 'Use them in this helper' : 'Use them here',
  }),

  'engine-item': (facts, _, where) => ({
    title: say.itemHeadline(facts, where),
    facts: [...fact('warning', say.itemSentence(facts)), ...fact('why', say.itemAllowed(where))],
    decline: 'Not now',
    approve: where ? 'Allow in this helper' : 'Allow in this conversation',
  }),

  'engine-request': (facts) => ({
    title: say.requestHeadline(facts),
    facts: [
      ...fact('warning', say.requestSentence(facts)),
      ...fact('change', say.requestOutcome(facts)),
      ...fact('why', say.ALLOWED_ONCE),
    ],
    decline: 'Not now',
    approve: 'Allow once',
  }),
}

/** The question as a card. */
export function cardFor(approval: Approval, context: ApprovalContext): CardModel {
  const { cluster, conversation, helper, production } = context
  // The engine kinds read this as a yes or no too: with a text they speak of a helper, without one
  // of the conversation.
  const where = say.askedIn(helper, conversation)
  const { publishes, ...words } = WORDS[wordedAs(approval, context)](approval.facts, context, where)
  // Danger takes both: publishing to a live cluster. Starting helpers on a live cluster, or
  // publishing where nobody works, stays at the default.
  return { tone: publishes && production ? 'danger' : 'default', cluster, ...words }
}
