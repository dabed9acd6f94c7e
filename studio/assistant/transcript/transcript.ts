/*
 * Folds the events of a conversation into one transcript object, which is changed in place and
 * handed back. applyAssistantEvent works out an event's time and passes it to the function in
 * CHANGES for its type, which edits items, work, questions or the busy state. A turn opens through
 * addUserMessage or begin and closes through rest, which may open the next one at once. Blueprint
 * cards touched by a running turn wait in `cards`: rowsWithCards draws them at its end, and
 * placeCards turns them into items when it is over.
 */
import { CHART_FORMS } from '#libs/assistant/charts'
import type { ChartForm, ChartRecord } from '#libs/assistant/charts'
import type {
  AssistantEvent,
  AssistantEvents,
  AssistantEventType,
  NamedFile,
  StoredEvent,
} from '#libs/assistant/events'
import { isGuid } from '#libs/blueprint-guid'
import { isObject, listOf, recordsIn, textOf } from '#libs/values'
import { countIn, engineIn, itemNameIn, numberIn, textIn, versionIn } from './fields'
import { change } from './items'
import type { Item, NewItem, Transcript } from './items'
import { endLane, lanesItem, publishLanes } from './lanes'
import { endOfShown, endOfTurn, insertAt, insertItem, sendQueued } from './places'
import { makesChange } from './tool-sentences'
import { changeStep, detailIn, endWork, lastPlanned, noteChange, runningWork, workFor } from './work'

export type { Transcript } from './items'

export const newTranscript = (): Transcript => ({
  items: [],
  activity: null,
  busy: false,
  questions: [],
  ended: false,
  cards: [],
  engine: null,
  limit: null,
  turnAt: null,
  lastAt: null,
  nextKey: 0,
})

const MOST_FILES = 8

/**
 * The cut to eight comes last, so entries without a usable name take up no room: ten records of
 * which three drop out give seven files.
 */
const filesIn = (value: unknown): NamedFile[] =>
  recordsIn(value)
    .flatMap(({ name, kind }) => {
      const shown = textIn(name, 80)
      return shown === null ? [] : { name: shown, kind: (textIn(kind, 10) ?? 'text') as NamedFile['kind'] }
    })
    .slice(0, MOST_FILES)

/** Shows a message of the operator's at once, before the host process has taken it. */
export function addUserMessage(
  transcript: Transcript,
  text: string,
  queued = false,
  id: string | null = null,
  attachments: readonly NamedFile[] = [],
  now = Date.now(),
): Transcript {
  insertItem(transcript, { kind: 'user', text, queued, id, sending: true, attachments: filesIn(attachments) })
  transcript.busy = true
  // A queued message leaves turnAt alone, because the turn that is running still counts from its
  // own start. For the same reason `??=` keeps the activity of a tool that is at work.
  if (!queued) transcript.turnAt = now
  transcript.activity ??= thinking(now)
  return transcript
}

const thinking = (since: number) => ({ tool: null, blueprint: null, since })

const findMessage = ({ items }: Transcript, test: (message: Item<'user'>) => boolean): Item<'user'> | undefined =>
  items.findLast((item): item is Item<'user'> => item.kind === 'user' && test(item))

/** The turn of a message begins, one that has waited perhaps. */
function begin(transcript: Transcript, message: Item<'user'> | undefined, { at, now }: Moment): void {
  if (message?.queued) {
    sendQueued(transcript, message)
    change(message, { queued: false })
  }
  // turnAt takes the event's time, since new work starts counting from it, while the activity runs
  // on this page's clock.
  Object.assign(transcript, { busy: true, ended: false, turnAt: at, activity: thinking(now) })
}

/** A turn is over. A message that is on its way to the host process is next, unless others wait there already. */
function rest(transcript: Transcript, now: number, more: Partial<Transcript> = {}): void {
  // `more` has to be applied before begin runs. A turn that ends with turnAt null gets a new
  // turnAt if the next message starts here, and `ended` goes back to false in the same way.
  Object.assign(transcript, { busy: false, activity: null }, more)
  const next = transcript.items.find(
    (item): item is Item<'user'> => item.kind === 'user' && (item.queued || item.sending === true),
  )
  // The first waiting message decides. If it is queued and no longer sending, the host process has
  // it, and its turn begins with a message-started event instead.
  if (next?.sending) begin(transcript, next, { at: now, now })
}

/** The host process has not taken a message that is shown already. */
export function refuseUserMessage(transcript: Transcript, id: string, code: string, now = Date.now()): void {
  // The id must belong to a message that is shown already.
  const message = findMessage(transcript, (message) => message.id === id)!
  // Read before the change below clears it. A message refused while queued leaves the running turn
  // busy; any other had opened a turn of its own, which rest closes. By then `sending` is false,
  // so rest can't pick the refused message again.
  const { queued } = message
  change(message, { queued: false, sending: false, cancelled: true })
  applyAssistantEvent(transcript, { type: 'error', code }, now)
  if (!queued) rest(transcript, now)
}

/** A blueprint has one card, below the last turn that has touched it. */
function moveCard({ items, cards }: Transcript, guid: unknown): void {
  // Steps without a blueprint pass null and end here.
  if (!isGuid(guid)) return
  const old = items.findIndex((item) => item.kind === 'blueprint' && item.guid === guid)
  if (old >= 0) items.splice(old, 1)
  if (!cards.includes(guid)) cards.push(guid)
}

const cardOf = (guid: string) => ({ kind: 'blueprint' as const, guid })
/**
 * Drawn rows and placed items share this key, so a card keeps its identity when it moves from
 * `cards` into the items.
 */
const cardKey = (guid: string) => `bp-${guid}`

function placeCards(transcript: Transcript): void {
  for (const guid of transcript.cards) insertItem(transcript, cardOf(guid), cardKey(guid))
  transcript.cards = []
}

/** The rows to draw: the running turn's cards stand at its end already. */
export function rowsWithCards({ items, cards }: Transcript): readonly Item[] {
  if (!cards.length) return items
  const rows = cards.map((guid) => ({ ...cardOf(guid), key: cardKey(guid), revision: 0 }))
  // toSpliced works on a copy, so drawing leaves the transcript itself unchanged.
  return items.toSpliced(endOfShown(items), 0, ...rows)
}

const isForm = (value: unknown): value is ChartForm => (CHART_FORMS as readonly unknown[]).includes(value)

const isChart = (value: unknown): value is ChartRecord =>
  isObject(value) &&
  value.v === 1 &&
  isForm(value.form) &&
  isObject(value.table) &&
  Array.isArray(value.table.columns) &&
  Array.isArray(value.table.rows) &&
  isObject(value.plot)

/**
 * A trimmed chart comes without its record, so its form is taken from the event. Otherwise the
 * record gives the form, and also the title where the event has none. Null means that no row is
 * added.
 */
function chartItem({ form, title, chart, trimmed }: AssistantEvents['chart']): NewItem<'chart'> | null {
  const name = textIn(title, 80) ?? ''
  if (trimmed === true) return isForm(form) ? { kind: 'chart', chart: null, trimmed, title: name, form } : null
  if (!isChart(chart)) return null
  return { kind: 'chart', chart, trimmed: false, title: name || textOf(chart.title), form: chart.form }
}

interface Moment {
  /** The event's own time. */
  at: number
  /** The clock of this page. */
  now: number
}

/** How each event changes a transcript. */
const CHANGES: {
  /**
   * The mapped type demands a function for every event type, so a new type without one doesn't
   * compile.
   */
  [Type in AssistantEventType]: (transcript: Transcript, event: AssistantEvents[Type], moment: Moment) => void
} = {
  'user-message'(transcript, event, moment) {
    const queued = event.queued === true
    const hidden = countIn(event.hidden)
    const text = textOf(event.text)
    // A message that addUserMessage has shown already is found by its id and updated, so that it
    // doesn't appear twice.
    const known = typeof event.id === 'string' && findMessage(transcript, ({ id }) => id === event.id)
    if (known) {
      // Has to come before the change below, because begin looks at the message's own `queued` to
      // see whether it was waiting.
      if (known.queued && !queued) begin(transcript, known, moment)
      change(known, { queued, sending: false, ...(hidden && { hidden, text }) })
    } else {
      addUserMessage(transcript, text, queued, textIn(event.id, 40), event.attachments, moment.now)
      const { by } = event
      const more = { ...(hidden && { hidden }), ...((by === 'operator' || by === 'assistant') && { by }) }
      // Relies on insertItem having put the new message last.
      Object.assign(transcript.items.at(-1)!, { sending: false, ...more })
    }
    // Replaces the page time that addUserMessage has set by the time of the event.
    if (!queued) transcript.turnAt = moment.at
  },
  'message-started'(transcript, { id }, moment) {
    // An id of null means the longest waiting message. If none is found, the turn begins all the
    // same.
    const message = transcript.items.find(
      (item): item is Item<'user'> => item.kind === 'user' && item.queued && (id === null || item.id === id),
    )
    begin(transcript, message, moment)
  },
  'queue-cleared'(transcript, event) {
    const ids = new Set(listOf(event.ids))
    cancelQueued(transcript, ({ id }) => ids.has(id))
  },
  text(transcript, event) {
    const { lanesAt, answer } = endOfTurn(transcript.items)
    const text = textOf(event.text)
    // Text arrives in pieces: "Hel" and then "lo" grow one answer. Without an open answer a new
    // one is inserted, at lanesAt if the turn has lanes there.
    if (answer) change(answer, { text: answer.text + text })
    else if (lanesAt === null) insertItem(transcript, { kind: 'assistant', text })
    else insertAt(transcript, lanesAt, { kind: 'assistant', text })
    Object.assign(transcript, { busy: true, activity: null })
  },
  'tool-started'(transcript, event, { at, now }) {
    const { id, tool, blueprint = null } = event
    const work = workFor(transcript, at)
    // These defaults come before detailIn, which leaves out what the event lacks, so a new step
    // has a value for each of these fields.
    const empty = { subject: null, input: null, output: null, diff: null, trimmed: false }
    work.log.push({
      type: 'step',
      id,
      tool,
      blueprint,
      outcome: null,
      ...empty,
      ...detailIn(event),
      open: false,
    })
    change(work)
    Object.assign(transcript, { busy: true, activity: { tool, blueprint, since: now } })
    moveCard(transcript, blueprint)
  },
  'tool-input'(transcript, event) {
    changeStep(transcript, event.id, detailIn(event))
  },
  'tool-finished'(transcript, event, { now }) {
    // Anything but an explicit false counts as success.
    const ok = event.ok !== false
    const unchecked = event.unchecked === true && { unchecked: true as const }
    const work = changeStep(transcript, event.id, { outcome: ok ? 'done' : 'failed', ...unchecked, ...detailIn(event) })
    if (work && makesChange(event.tool)) noteChange(work, ok)
    // If another tool has started meanwhile, its activity stays.
    if (transcript.activity?.tool === event.tool) transcript.activity = thinking(now)
  },
  'plan-ready'(transcript, { plan, autoStarted }, { at }) {
    const work = workFor(transcript, at)
    // A proposal clears the answer and the progress of an earlier plan. An approved plan keeps
    // both.
    const isProposed = isObject(plan) && !plan.approved
    const changes = isObject(plan) ? [plan.blueprints, plan.create, plan.storages].flatMap(listOf) : []
    change(work, {
      plan: isObject(plan) ? plan : null,
      autoStarted: autoStarted === true,
      // Until the first of its changes was made.
      missedAt: changes.length ? 0 : null,
      ...(isProposed && { planStep: -1, declined: false, unanswered: false }),
    })
  },
  'plan-step'(transcript, { index }) {
    const work = runningWork(transcript) ?? lastPlanned(transcript)
    const steps = listOf(work?.plan?.steps)
    // Progress doesn't go back: after step 2, a late report of step 1 changes nothing. With three
    // steps, index 3 is ignored.
    if (work && index in steps) change(work, { planStep: Math.max(work.planStep, index) })
  },
  'approval-needed'(transcript, { approval }) {
    if (!isObject(approval)) return
    const { id, kind, facts } = approval
    transcript.questions.push({ id, kind, blueprint: facts?.blueprint })
    transcript.activity = null
  },
  'approval-settled'(transcript, { id, decision }) {
    // Looked up before the question is removed. An unknown id leaves `kind` undefined, so the
    // branches below that ask for a kind are skipped.
    const { kind, blueprint } = transcript.questions.find((question) => question.id === id) ?? {}
    transcript.questions = transcript.questions.filter((question) => question.id !== id)
    if (kind === 'publish' && decision !== 'approved') {
      // Its card tells how the blueprint stands, whatever the assistant says of it.
      moveCard(transcript, blueprint)
      // Between turns no end of a turn is due that would place the card.
      if (!transcript.busy) placeCards(transcript)
    }
    const work = lastPlanned(transcript)
    if (!work || decision === 'approved') return
    // A newer plan takes back the question about the one before.
    const isReplaced = transcript.questions.some((question) => question.kind === 'plan')
    if (kind === 'plan' && !isReplaced && !work.plan!.approved)
      change(work, { declined: true, unanswered: decision === 'cancelled' })
    // Notes the step at which a change was missed. At planStep 2 missedAt becomes 2, and if the
    // turn then ends as done, endWork marks the work as failed at that step.
    if (kind === 'call' || kind === 'publish') noteChange(work, false)
  },
  engine(transcript, { engine, model, effort }) {
    transcript.engine = {
      engine: engineIn(engine),
      model: textIn(model, 40) ?? 'Claude',
      effort: textIn(effort, 12),
      used: 0,
      window: 0,
    }
  },
  context({ engine }, { used, window }) {
    // Needs an engine event first. A null window is dropped too, since null > 0 is false.
    if (!engine || numberIn(used) === null || !(numberIn(window)! > 0)) return
    Object.assign(engine, { used: Math.max(0, used), window })
  },
  limit(transcript, { percent, resetsAt, windowMins }) {
    if (numberIn(percent) === null) return
    transcript.limit = {
      percent: Math.min(100, Math.max(0, Math.round(percent))),
      resetsAt: numberIn(resetsAt),
      windowMins: numberIn(windowMins),
    }
  },
  chart(transcript, event) {
    const item = chartItem(event)
    if (item) insertItem(transcript, item)
  },
  error(transcript, { code, resetsAt, version, item, soon }) {
    insertItem(transcript, {
      kind: 'error',
      code,
      engine: transcript.engine?.engine ?? null,
      resetsAt: numberIn(resetsAt),
      version: versionIn(version),
      item: itemNameIn(item),
      soon: soon === true,
    })
  },
  'new-features'(transcript, { count, version, state }) {
    const whole = countIn(count)
    if (state === 'kept' || state === 'dismissed') {
      const notice = transcript.items.findLast((item): item is Item<'new-features'> => item.kind === 'new-features')
      if (notice) change(notice, { state, kept: state === 'kept' ? whole : 0 })
    } else if (whole) {
      const engine = transcript.engine?.engine ?? null
      const notice = { count: whole, version: versionIn(version), engine, state: 'off', kept: 0 } as const
      insertItem(transcript, { kind: 'new-features', ...notice })
    }
  },
  'turn-done'(transcript, { ok, stopped }, { at, now }) {
    // `stopped` outranks `ok`, and a missing `ok` counts as done. Work and cards are settled
    // before rest, which may already begin the next turn.
    endWork(transcript, at, stopped === true ? 'stopped' : ok === false ? 'failed' : 'done')
    if (stopped === true) insertItem(transcript, { kind: 'stopped' })
    placeCards(transcript)
    // Its questions stay until they are settled: the operator may be asked about something else than this turn.
    rest(transcript, now, { turnAt: null })
  },
  'helpers-started'(transcript, event) {
    const item = lanesItem(event)
    if (item) insertItem(transcript, item, `lanes-${item.batch}`)
  },
  'lane-ended': endLane,
  'lanes-published': publishLanes,
  'helpers-done'(transcript, { batch, text }) {
    const summary = textIn(text, 2000)
    const item = transcript.items.findLast((other) => other.kind === 'lanes' && other.batch === batch)
    if (item?.kind === 'lanes' && summary !== null) change(item, { summary })
  },
  'studio-run-done'(transcript, _event, { at, now }) {
    endWork(transcript, at, 'done')
    placeCards(transcript)
    rest(transcript, now)
  },
  'conversation-ended'(transcript, _event, { at, now }) {
    placeCards(transcript)
    endWork(transcript, at, 'stopped')
    // Messages still on their way are spared, and rest then begins the first of them, which also
    // sets `ended` back to false. Queued ones must be cancelled before that, or rest would find
    // one of them first and begin nothing.
    cancelQueued(transcript, ({ sending }) => !sending)
    rest(transcript, now, { ended: true, engine: null, questions: [], turnAt: null })
  },
}

function cancelQueued({ items }: Transcript, test: (message: Item<'user'>) => boolean): void {
  for (const item of items)
    if (item.kind === 'user' && item.queued && test(item)) change(item, { queued: false, cancelled: true })
}

/** Changes the transcript in place by what has happened. `now` is this page's clock. */
export function applyAssistantEvent(
  transcript: Transcript,
  event: AssistantEvent | StoredEvent,
  now = Date.now(),
): Transcript {
  // hasOwn keeps a type such as "toString" from reaching an inherited function. Unknown types
  // change nothing.
  if (!isObject(event) || !Object.hasOwn(CHANGES, event.type)) return transcript
  // An event without a time counts as happening at the latest time seen, or now if there is none.
  // lastAt doesn't go back: after 500, an event at 300 is applied with 300 and lastAt stays 500.
  const at = ('at' in event ? numberIn(event.at) : null) ?? transcript.lastAt ?? now
  transcript.lastAt = Math.max(transcript.lastAt ?? 0, at)
  const apply = CHANGES[event.type as AssistantEventType] as (
    transcript: Transcript,
    event: object,
    moment: Moment,
  ) => void
  apply(transcript, event, { at, now })
  return transcript
}
