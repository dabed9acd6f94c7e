/*
 * Builds the English wording of approval questions from loosely typed facts, as plain strings or
 * as card text whose parts can be marked as names or as strong. Values are narrowed before use:
 * strings, lists and counts by type, known codes through fixed tables, and what an engine reports
 * through patterns. Blueprint titles come from a lookup that the caller passes in, with a stock
 * phrase where it has none. The functions share no changing state and can be called in any order.
 * Where one returns null or an empty result, there is nothing to say on that point.
 */
import type { CardFact, CardIcon, CardText } from '#libs/assistant/card'
import { listOf, recordsIn } from '#libs/values'
import { ELSEWHERE } from '../gate/outbound'

// What the studio says about its questions, on the card and in the message box alike. A fact of the wrong type counts as
// absent.

export type Facts = Readonly<Record<string, unknown>>
/** The title of a blueprint, by its guid; a guid itself is never shown. */
export type Names = (guid: string) => string | null

/**
 * A missing fact and an empty one both come out as '', so callers can drop a line with one
 * truthiness test.
 */
export const textIn = (value: unknown): string => (typeof value === 'string' ? value : '')
/**
 * Order is kept and empty strings stay in: ['web', 7, ''] becomes ['web', '']. Callers that join
 * the result have to drop the empty ones themselves.
 */
export const textsIn = (value: unknown): string[] => listOf(value).filter((entry) => typeof entry === 'string')
/**
 * Zero, negative numbers and NaN all become 0, so a count can be tested for truth before it is
 * worded. Fractions pass: 2.5 stays 2.5.
 */
const countIn = (value: unknown): number => (typeof value === 'number' && value > 0 ? value : 0)

/**
 * Keyed by tool name. A tool without an entry still gets the general headline from headlineOf, so
 * an entry is needed only for more exact words.
 */
const HEADLINES: Readonly<Record<string, string>> = {
  stage_flow: 'Stage a change',
  bp_push: 'Stage a change',
  arrange_canvas: 'Rearrange the canvas',
  discard_staged: 'Discard the staged draft',
  create_blueprint: 'Create a blueprint',
  update_blueprint: "Change a blueprint's settings",
  blueprint_active: 'Switch a blueprint on or off',
  create_storage: 'Create a storage',
  delete_actions: 'Delete blocks',
  apply_flow: 'Change a flow directly, without a draft',
  edit_flow: 'Change a flow directly, without a draft',
  undo_last_apply: 'Undo the last change',
  blueprint_snapshot: 'Create or restore a snapshot',
  blueprint_fields: 'Register a field',
  template_create: 'Create a template',
  template_update: 'Change a template',
  call_endpoint: "Call one of this cluster's endpoints",
  run_production: 'Run a flow for real',
  run_flow_oracle: 'Run checks that call the cluster',
  bp_test: 'Run a test',
  simulate_flow: 'Run a test',
  replay_event: 'Replay a request',
}

/**
 * A code without an entry makes reasonOf return null, so the raw code does not reach the card.
 */
const REASONS: Readonly<Record<string, string>> = {
  'no-plan': 'There is no plan for this yet, so the assistant is asking for this one step.',
  'blueprint-not-in-plan': 'This blueprint is not part of the plan you started.',
  'tests-not-in-plan': 'The plan you started did not include tests.',
  'test-can-reach-outside': 'This test may send mail or call another system for real.',
  'create-not-in-plan': 'Creating this blueprint is not part of the plan you started.',
  'storage-not-in-plan': 'Creating this storage is not part of the plan you started.',
  'live-call': 'This takes effect on the cluster straight away.',
}

const ENGINES: Readonly<Record<string, string>> = { codex: 'Codex', claude: 'Claude Code' }

/**
 * The own-property check matters because the key comes from the facts: 'toString' would otherwise
 * find the inherited function instead of null. It also makes the non-null assertion hold.
 */
const lookUp = (table: Readonly<Record<string, string>>, key: unknown): string | null =>
  typeof key === 'string' && Object.hasOwn(table, key) ? table[key]! : null

export const HELPERS_FACTS = [
  'Each helper changes only the blueprints listed for it.',
  'Tests stay inside the cluster.',
  'Nothing goes live until you publish.',
] as const
export const UNREADABLE = 'The studio could not read the draft just now, so it cannot say what is in it.'
export const EARLIER = 'This draft was made in an earlier conversation.'
export const GOES_LIVE = 'This goes live as soon as you publish.'
export const dontAskAgain = (cluster: string): string => `Don't ask next time on ${cluster}`

/**
 * Whole phrases are passed in so that the verb can agree: 1 gives “1 block has”, 2 gives “2 blocks
 * have”. Zero takes the plural.
 */
export const plural = (count: number, one: string, many: string): string => `${count} ${count === 1 ? one : many}`

/** One call. */
export const headlineOf = ({ tool }: Facts): string => lookUp(HEADLINES, tool) ?? 'Change the cluster'
export const reasonOf = ({ reason }: Facts): string | null => lookUp(REASONS, reason)
/**
 * The number is the length of the list, so an entry that cannot be worded still counts:
 * ['function_send_email', 7] reads “2 kinds.” and then “send email, unknown”.
 */
export function outsideLine({ outside }: Facts): CardText | null {
  const kinds = listOf(outside)
  if (!kinds.length) return null
  const count = `${plural(kinds.length, 'kind', 'kinds')}.`
  return ['Blocks that reach outside: ', { strong: count }, ' ', { name: kinds.map(kindWords).join(', ') }]
}
/** "send email" for `function_send_email`. */
function kindWords(type: unknown): string {
  // Only letters, digits and underscores pass, up to 120 of them. Anything else reads “unknown”,
  // so a type cannot bring sentences or punctuation of its own onto the card.
  const known = fitting(type, /^\w{1,120}$/) ?? 'unknown'
  // The ELSEWHERE part has to go first: the next pattern matches `function_` only at the very
  // start.
  const words = known
    .replace(ELSEWHERE, '')
    .replace(/^function_/, '')
    .replaceAll('_', ' ')
  // Tested on the untouched type, because the words have already lost the prefix by now.
  return known.startsWith(ELSEWHERE) ? `${words} (leads to another blueprint)` : words
}

const SNAPSHOTS: Readonly<Record<string, string>> = {
  create: 'Keeps a copy of the blueprint as it is now.',
  restore: 'Puts an earlier copy in the place of all its blocks.',
}

/** What the call makes, removes or asks for: the operator says yes to this and no other. */
export function namedInCall(facts: Facts): CardFact[] {
  // Each fact is read on its own, and a missing one adds no line: { creates: 'Orders', removes: 3
  // } gives “Creates: Orders” and “Removes 3 blocks.”, and empty facts give an empty list.
  const snapshot = lookUp(SNAPSHOTS, facts.snapshot)
  const removed = countIn(facts.removes)
  const discarded = countIn(facts.discards)
  // Built even when nothing is discarded, but put on the card only when the count is above zero.
  const draft = ['Draft: ', { strong: `${plural(discarded, 'block', 'blocks')}.` }, ' ', { name: textIn(facts.blocks) }]
  const lines: [fact: string, icon: CardIcon, label: string][] = [
    ['creates', 'create', 'Creates: '],
    ['storage', 'storage', 'New storages: '],
    ['endpoint', 'blueprint', 'Endpoint: '],
    ['starts', 'blueprint', 'Starts at: '],
  ]
  // The first entry of each row is the key into the facts. Rows whose fact is absent or empty
  // vanish here, so no label stands without a name.
  const named = lines.flatMap(([fact, icon, label]): CardFact[] => {
    const name = textIn(facts[fact])
    return name ? [{ icon, text: [label, { name }] }] : []
  })
  return [
    ...named,
    ...(snapshot ? [{ icon: 'change', text: [snapshot] } as const] : []),
    ...(discarded ? [{ icon: 'draft', text: draft } as const, { icon: 'why', text: [EARLIER] } as const] : []),
    ...(removed ? [{ icon: 'change', text: [`Removes ${plural(removed, 'block', 'blocks')}.`] } as const] : []),
  ]
}

/** Blueprints. */
export function blueprintLine({ blueprint }: Facts, names: Names): CardText | null {
  // No blueprint in the facts means no line at all, while a guid without a title still gets a line
  // that admits it, so the operator knows that a blueprint is involved.
  if (typeof blueprint !== 'string') return null
  const name = names(blueprint)
  return name ? ['Blueprint: ', { name }] : ['Blueprint: one the studio could not name']
}
/**
 * Each guid keeps its place in the list, with the stock phrase for an empty or missing title, so
 * unnamed blueprints are not silently left out. The result is '' only when there are no guids, and
 * laneChanges relies on that.
 */
export const titlesOf = (guids: unknown, names: Names): string =>
  textsIn(guids)
    .map((guid) => names(guid) || 'a blueprint the studio could not name')
    .join(', ')

/** Drafts. */
export function draftParts({ created, updated, removed }: Facts): string {
  // Returns a list of one or none so that spreading it drops zero counts: 2 created, 0 updated and
  // 1 removed read “2 new blocks, 1 removed block”.
  const part = (count: unknown, kind: string) =>
    countIn(count) ? [plural(countIn(count), `${kind} block`, `${kind} blocks`)] : []
  const parts = [...part(created, 'new'), ...part(updated, 'changed'), ...part(removed, 'removed')]
  return parts.join(', ') || 'no changes found'
}
/** Blocks that somebody else has changed, and that stay as they are. */
export function othersLine(drafts: readonly Facts[], draft = 'these drafts'): string | null {
  // Sums over all drafts, with absent or mistyped counts as 0. The default wording speaks of
  // several drafts; a caller with just one can pass its own.
  const blocks = drafts.reduce((sum, { byOthers }) => sum + countIn(byOthers), 0)
  if (!blocks) return null
  return `${plural(blocks, 'block has', 'blocks have')} unsaved changes that are not part of ${draft}. Those are not published.`
}
/**
 * The cluster is named only for production; other publishes leave it out of the title.
 */
export function publishTitle(count: number, cluster: string, production: boolean): string {
  if (count === 1) return production ? `Publish to ${cluster}?` : 'Publish this draft?'
  return production ? `Publish ${count} drafts to ${cluster}?` : `Publish ${count} drafts?`
}

/** Helpers. */
export const helpersTitle = (count: number): string =>
  count === 1 ? 'Start a helper?' : `Start ${plural(count, 'helper', 'helpers')}?`
export function laneChanges({ blueprints }: Facts, names: Names): CardText {
  const titles = titlesOf(blueprints, names)
  return titles ? ['Changes: ', { name: titles }] : ['Changes nothing: it looks into this.']
}
export function laneDraftLine(draft: Facts, names: Names): CardText {
  const name = names(textIn(draft.blueprint))
  // Only an explicit false means unreadable. With the flag missing, the counts speak, and without
  // counts that reads “no changes found”.
  const what = draft.readable === false ? 'the studio could not read this draft just now' : draftParts(draft)
  return [
    name ? { name } : 'A blueprint the studio could not name',
    ': ',
    { strong: what },
    '. From the helper on “',
    { name: textIn(draft.title) },
    '”.',
  ]
}
export function alsoAllowedLine({ alsoAllowed }: Facts): string | null {
  // Empty strings would leave stray commas in the joined list, and a list of nothing else would
  // give a sentence without content.
  const allowed = textsIn(alsoAllowed).filter(Boolean)
  return allowed.length ? `Also allowed here, as in this conversation: ${allowed.join(', ')}.` : null
}
/**
 * The integer test comes on top of countIn, which would let a fraction or Infinity through.
 */
export const hiddenLine = ({ hidden }: Facts): string =>
  Number.isInteger(hidden) && countIn(hidden)
    ? `${plural(countIn(hidden), 'hidden character was', 'hidden characters were')} removed from this job.`
    : ''

/** Engines. What they report of themselves is shown only in the form that it should have. */
const fitting = (value: unknown, form: RegExp): string | null =>
  typeof value === 'string' && form.test(value) ? value : null

export const engineName = ({ engine }: Facts): string => lookUp(ENGINES, engine) ?? "The assistant's engine"
function engineWithVersion(facts: Facts): string {
  // Exactly three numbers with dots: “1.2.3” is shown, while “1.2.3-beta” is dropped and the
  // engine's name stands alone.
  const version = fitting(facts.version, /^\d+\.\d+\.\d+$/)
  return version ? `${engineName(facts)} ${version}` : engineName(facts)
}
/** Where an engine's question comes from, if it is a helper. */
export function askedIn(helper: boolean, title: string): string | null {
  if (!helper) return null
  // Double quotes are removed because the title is set between quotes below and could close them
  // early. A title of nothing but quotes and spaces ends up as “in a helper”.
  const job = title.replace(/[“”"]/g, '').trim().slice(0, 80)
  return job ? `in the helper on “${job}”` : 'in a helper'
}

export interface FeatureLine {
  name: string
  line: string
}
export const featuresOf = ({ features }: Facts): FeatureLine[] =>
  recordsIn(features).flatMap(({ name, label, description }) => {
    // The name is what identifies a feature, so an entry without a fitting one is dropped,
    // whatever its label says. The limit of 80 matches the longest name that the surface accepts
    // back as a tick.
    const known = fitting(name, /^[\w.-]{1,80}$/)
    // The label wins over the name, and an empty part takes its colon with it: name 'web' with
    // only the description 'Finds pages' gives “web: Finds pages”.
    const line = [textIn(label) || known, textIn(description)].filter(Boolean).join(': ')
    return known ? [{ name: known, line }] : []
  })
export const featureHeadline = (facts: Facts, where: string | null): string =>
  `Use new ${engineName(facts)} features ${where ?? 'here'}?`
export function featureSentence(facts: Facts): string {
  // Counts what featuresOf lets through, not the raw list, so the number agrees with the lines
  // shown.
  const count = featuresOf(facts).length
  const checked = count === 1 ? 'it off until it is checked' : 'them off until they are checked'
  return `${engineWithVersion(facts)} brought ${plural(count, 'new feature', 'new features')}. Kelm Studio switched ${checked}.`
}

/**
 * Starts with a letter and has at most 61 characters. Otherwise null, and each sentence puts in
 * its own general words.
 */
const itemIn = ({ item }: Facts): string | null => fitting(item, /^[a-z]\w{0,60}$/i)
export const itemHeadline = (facts: Facts, where: string | null): string =>
  `Allow ${itemIn(facts) ?? 'a new tool'} ${where ?? 'in this conversation'}?`
export const itemSentence = (facts: Facts): string =>
  `${engineWithVersion(facts)} started ${itemIn(facts) ?? 'a tool'}, which Kelm Studio has not checked yet, so the answer was stopped.`
/**
 * Here `where` only chooses between the two sentences; its text is not shown.
 */
export const itemAllowed = (where: string | null): string =>
  where
    ? 'Allowed, it runs in this helper from its next turn.'
    : 'Allowed, it runs in this conversation from your next message.'

export const requestHeadline = (facts: Facts): string => `Allow a new ${engineName(facts)} request?`
export function requestSentence(facts: Facts): string {
  // Slashes are allowed because request methods contain them, as the keys of REQUESTS do.
  const method = fitting(facts.method, /^[a-z][\w/]{0,80}$/i) ?? 'a request'
  return `The assistant wants to use ${method}, a new ${engineName(facts)} request Kelm Studio has not checked yet.`
}
/** What comes of a yes, by the request's method. */
const REQUESTS: Readonly<Record<string, string>> = {
  'item/fileChange/requestApproval':
    'changes blueprint files in its own folder on this computer, this once. The cluster stays as it is.',
  'mcpServer/elicitation/request':
    'uses one of the tools that Kelm Studio gives it, this once. What needs your yes there is asked about as always.',
}
export function requestOutcome(facts: Facts): string | null {
  // Needs an exact match in the table, unlike the sentence above, which shows any method of the
  // right form. For other methods null passes through, so no outcome is promised that is not
  // known.
  const outcome = lookUp(REQUESTS, facts.method)
  return outcome && `With your yes, ${engineName(facts)} ${outcome}`
}
export const ALLOWED_ONCE = 'Allowed once, it is still only what Kelm Studio permits.'
