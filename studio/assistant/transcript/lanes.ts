/*
 * Keeps the transcript's record of helpers that work side by side, one lane each. A start event
 * becomes an item whose lanes have no result; later events find their lane by the helper's id and
 * change it in place through changeLane, which also raises the item's revision so that its row is
 * redrawn. Event fields are checked on the way in. The functions at the end derive from `result`
 * and `published` what still waits to be published.
 */
import { isLaneState, type AssistantEvents, type ChangedBlueprint } from '#libs/assistant/events'
import { isGuid } from '#libs/blueprint-guid'
import { listOf, recordsIn, textOf } from '#libs/values'
import { conversationIn, numberIn, textIn } from './fields'
import { change } from './items'
import type { Item, Lane, NewItem, Transcript } from './items'

const MOST_LANES = 5

/** The helpers that have started together; null where the event names none. */
export function lanesItem(event: AssistantEvents['helpers-started']): NewItem<'lanes'> | null {
  // Lanes without a valid conversation id are dropped before the cut to five, so they take no
  // place from valid ones. Later events can reach a lane only by that id.
  const lanes = recordsIn(event.lanes)
    .filter(({ id }) => conversationIn(id))
    .slice(0, MOST_LANES)
    .map(({ id, title, badge, shared, blueprints }): Lane => ({
      id: id as string,
      title: textIn(textOf(title), 120)!,
      badge: textIn(badge, 30) ?? '',
      shared: shared === true,
      blueprints: listOf(blueprints).filter(isGuid),
      result: null,
      published: [],
    }))
  return lanes.length ? { kind: 'lanes', batch: textIn(event.batch, 60) ?? '', lanes, summary: null } : null
}

/**
 * Searches from the newest item back, so if an id occurs in several items the latest one is
 * changed. An unknown id does nothing.
 */
function changeLane({ items }: Transcript, id: unknown, changeIt: (lane: Lane) => void): void {
  const item = items.findLast(
    (other): other is Item<'lanes'> => other.kind === 'lanes' && other.lanes.some((lane) => lane.id === id),
  )
  if (!item) return
  changeIt(item.lanes.find((lane) => lane.id === id)!)
  change(item)
}

const changedIn = (value: unknown): ChangedBlueprint[] =>
  recordsIn(value)
    .filter(({ guid }) => isGuid(guid))
    .map(({ guid, created, updated, removed }) => ({
      guid: guid as string,
      created: numberIn(created) ?? 0,
      updated: numberIn(updated) ?? 0,
      removed: numberIn(removed) ?? 0,
    }))

/** A lane that has changed a blueprint again has not published that yet. */
export function endLane(transcript: Transcript, event: AssistantEvents['lane-ended']): void {
  // An unknown state leaves the lane as it was, still without a result.
  if (!isLaneState(event.state)) return
  const changed = changedIn(event.changed)
  const again = new Set(changed.map(({ guid }) => guid))
  changeLane(transcript, event.helper, (lane) => {
    lane.result = {
      state: event.state,
      changed,
      draftGone: event.draftGone === true,
      tested: event.tested === true,
      answer: textIn(event.answer, 1000) ?? '',
    }
    // Suppose A and B were published, and the event changes B and C and publishes C. B drops out
    // here, C is added next, and `published` ends as A and C, with B waiting again. Adding the
    // event's own publishes last is what lets C count as published.
    const before = lane.published.filter((guid) => !again.has(guid))
    lane.published = [...new Set([...before, ...listOf(event.published).filter(isGuid)])]
    lane.blueprints = [...new Set([...lane.blueprints, ...again])]
  })
}

export function publishLanes(transcript: Transcript, event: AssistantEvents['lanes-published']): void {
  // Results are applied one by one, so a publish that failed or names no valid blueprint doesn't
  // hold up the others.
  for (const result of recordsIn(event.results)) {
    if (result.ok !== true || !isGuid(result.blueprint)) continue
    const { helper, blueprint } = result
    changeLane(transcript, helper, (lane) => (lane.published = [...new Set([...lane.published, blueprint])]))
  }
}

/** The blueprints of the lane's drafts that nobody has published. */
export const laneUnpublished = ({ result, published }: Lane): string[] =>
  (result?.changed ?? []).map(({ guid }) => guid).filter((guid) => !published.includes(guid))

/**
 * The ids of lanes that ended as 'changed' and still have an unpublished draft. `excluded` lets
 * the caller leave out more; without it none are.
 */
export const lanesToPublish = ({ lanes }: Pick<Item<'lanes'>, 'lanes'>, excluded?: (id: string) => boolean): string[] =>
  lanes
    .filter((lane) => lane.result?.state === 'changed' && laneUnpublished(lane).length && !excluded?.(lane.id))
    .map(({ id }) => id)

/**
 * The leading space belongs to the match, so removing the sentence leaves no space at the end. It
 * matches only at the very end of the summary.
 */
const NOT_LIVE = / (Nothing is|The rest is not) live until you publish\.$/

/** What came of the helpers, as the host wrote it when they ended. Its last sentence follows what is live since. */
export function laneSummary({ lanes, summary }: Pick<Item<'lanes'>, 'lanes' | 'summary'>): string {
  const said = summary ?? ''
  // With nothing left to publish, the closing sentence would be untrue and goes.
  if (!lanes.some((lane) => laneUnpublished(lane).length)) return said.replace(NOT_LIVE, '')
  // One published blueprint in one lane is enough to turn 'Nothing is' into 'The rest is not'.
  const isLive = lanes.some(({ published }) => published.length)
  return isLive ? said.replace(NOT_LIVE, ' The rest is not live until you publish.') : said
}
