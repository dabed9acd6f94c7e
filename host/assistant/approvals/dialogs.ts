/*
 * Words an approval as the options of a message box, in plain text. As with the cards, a table
 * holds one function for each kind, and the sentences are shared with them. Each function gives
 * lines in which null means "leave out" and the empty text means "a blank line", a difference that
 * every helper here has to keep. `dialogFor` puts the cluster and the conversation on top, joins
 * the lines and sets the icon, the cancel button and the checkbox. It opens nothing itself.
 */
import type { Approval, ApprovalKind } from '#libs/assistant/approvals'
import { plainText } from '#libs/assistant/card'
import { recordsIn } from '#libs/values'
import type { BoxOptions } from '#runtime/types'
import { wordedAs, type ApprovalContext } from './context'
import * as say from './sentences'
import type { Facts } from './sentences'

/** The button that says yes. The other one is the answer of Enter and Escape. */
export const APPROVE_BUTTON = 1

interface Words {
  title: string
  /**
   * The question itself; `title` only names its subject.
   */
  message: string
  /** The body after the line that names the cluster; what doesn't apply is null. */
  lines: (string | null)[]
  /**
   * The order carries the meaning, since the box answers with a button's index. Decline has to
   * stay at 0, which is `cancelId`, and approve at 1, which is `APPROVE_BUTTON`. The other way
   * round, closing the box with Escape would be a yes.
   */
  buttons: [decline: string, approve: string]
  /** Publishing: on a live cluster a warning. */
  publishes?: true
  /** Offers to start such work without a question from now on. */
  repeats?: true
}

/**
 * Null passes through, for `dialogFor` to drop the line.
 */
const plainOrNull = (text: Parameters<typeof plainText>[0] | null): string | null => text && plainText(text)
/**
 * Null and not the empty text when there are no names, or a blank line would stand in the box.
 * `listed('Creates', 'A, B')` is "Creates: A, B".
 */
const listed = (label: string, names: string): string | null => (names ? `${label}: ${names}` : null)

const TESTS = {
  none: 'Tests: none.',
  safe: 'Tests: yes, only ones that stay inside the cluster.',
  outbound: 'Tests: yes, and a test may send mail or call another system for real.',
}

const WORDS: Record<ApprovalKind, (facts: Facts, context: ApprovalContext, where: string | null) => Words> = {
  // The box has no counterpart to the card's `grant`: its one checkbox is about starting without a
  // question. So a plan that publishes is said to need a second confirmation.
  plan(_, { plan, names }) {
    // `wordedAs` sends a plan question without a plan to `call`, so there is one here.
    const { summary, steps, blueprints, create, storages, tests, publish } = plan!
    return {
      title: 'Start this plan',
      message: "Start the assistant's plan?",
      lines: [
        listed('Changes', say.titlesOf(blueprints, names)),
        listed('Creates', create.join(', ')),
        listed('New storages', storages.join(', ')),
        TESTS[tests],
        publish
          ? 'Publishing: the assistant will ask to publish when it is done. You confirm that separately.'
          : 'Publishing: not part of this plan. Nothing goes live until you publish.',
        '',
        "In the assistant's words:",
        summary,
        ...steps.map((step, at) => `${at + 1}. ${step.title}`),
      ],
      buttons: ['Not Now', 'Start'],
      repeats: true,
    }
  },

  // An unreadable draft has one line in place of three. Of those three, the ones that don't apply
  // are null and drop out.
  publish: (facts, { cluster, production, names }) => ({
    title: 'Publish',
    message: say.publishTitle(1, cluster, production),
    lines: [
      plainOrNull(say.blueprintLine(facts, names)),
      ...(facts.readable === false
        ? [say.UNREADABLE]
        : [
            `Draft: ${say.draftParts(facts)}.`,
            facts.earlier === true ? say.EARLIER : null,
            say.othersLine([facts], 'this draft'),
          ]),
      '',
      say.GOES_LIVE,
    ],
    buttons: ['Cancel', 'Publish'],
    publishes: true,
  }),

  helpers(facts, { names }) {
    const lanes = recordsIn(facts.lanes)
    return {
      title: 'Start helpers',
      message: say.helpersTitle(lanes.length),
      lines: [
        ...say.HELPERS_FACTS,
        say.alsoAllowedLine(facts),
        '',
        "In the assistant's words, one helper each:",
        ...lanes.flatMap((lane) => {
          // The fallback keeps the brackets below from standing empty: a helper with the badge A,
          // the title "Check mails" and no blueprints reads "A. Check mails (changes nothing)".
          const changes = say.titlesOf(lane.blueprints, names) || 'changes nothing'
          const job = `${say.textIn(lane.badge)}. ${say.textIn(lane.title)} (${changes})`
          // The empty text sets each helper apart from the one before. An empty `hiddenLine` has
          // to become null, or it would add a second gap.
          return ['', job, say.textIn(lane.brief), say.hiddenLine(lane) || null]
        }),
      ],
      buttons: ['Not Now', 'Start'],
      repeats: true,
    }
  },

  'publish-lanes'(facts, { cluster, production, names }) {
    const drafts = recordsIn(facts.drafts)
    return {
      title: 'Publish',
      message: say.publishTitle(drafts.length, cluster, production),
      lines: [
        ...drafts.map((draft) => plainText(say.laneDraftLine(draft, names))),
        say.othersLine(drafts),
        '',
        'These go live as soon as you publish.',
      ],
      buttons: ['Cancel', 'Publish'],
      publishes: true,
    }
  },

  call(facts, { names }) {
    // Read ahead because a blank line comes with it: without a reason, both are left out.
    const reason = say.reasonOf(facts)
    return {
      title: say.headlineOf(facts),
      message: `${say.headlineOf(facts)}?`,
      lines: [
        plainOrNull(say.blueprintLine(facts, names)),
        ...say.namedInCall(facts).map(({ text }) => plainText(text)),
        ...(reason ? ['', reason] : []),
        plainOrNull(say.outsideLine(facts)),
      ],
      buttons: ["Don't Allow", 'Allow'],
    }
  },

  'engine-feature': (facts, _, where) => ({
    title: `New ${say.engineName(facts)} features`,
    message: say.featureHeadline(facts, where),
    lines: [
      say.featureSentence(facts),
      '',
      ...say.featuresOf(facts).map(({ line }) => line),
      '',
      `Using them starts this ${where ? "helper's" : "conversation's"} engine again with them on.`,
    ],
    buttons: ['Not Now', 'Use Them Here'],
  }),

  'engine-item': (facts, _, where) => ({
    title: `New ${say.engineName(facts)} tool`,
    message: say.itemHeadline(facts, where),
    lines: [say.itemSentence(facts), '', say.itemAllowed(where)],
    buttons: ['Not Now', 'Allow Here'],
  }),

  'engine-request': (facts) => ({
    title: `New ${say.engineName(facts)} request`,
    message: say.requestHeadline(facts),
    lines: [say.requestSentence(facts), say.requestOutcome(facts), '', say.ALLOWED_ONCE],
    buttons: ['Not Now', 'Allow Once'],
  }),
}

/** The question as a message box of the system. */
export function dialogFor(approval: Approval, context: ApprovalContext): BoxOptions {
  const { cluster, conversation, helper, production } = context
  // Null or a text for who asks; the engine kinds take a text to mean a helper.
  const where = say.askedIn(helper, conversation)
  const { title, message, lines, buttons, publishes, repeats } = WORDS[wordedAs(approval, context)](
    approval.facts,
    context,
    where,
  )
  // The cluster is named in every box, the conversation only if it has a title. The filter below
  // tests for null alone: testing for truth would also remove the blank lines that part the body.
  // For a call with a reason and no title, that leaves the cluster, what is known of the call, a
  // gap and the reason.
  const body = [`Cluster: ${cluster}`, conversation ? `Conversation: ${conversation}` : null, ...lines]
  return {
    kind: publishes && production ? 'warning' : 'question',
    title,
    message,
    detail: body.filter((line) => line !== null).join('\n'),
    buttons,
    cancelId: 0,
    ...(repeats ? { checkbox: say.dontAskAgain(cluster) } : {}),
  }
}
