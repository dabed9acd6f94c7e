/*
 * Puts into words where the figures of a kept tool answer came from and how they were counted.
 * `systemOf` finds the resource that a result was read from, and the small lookups after it take
 * that name and read one shared table; for a null name they give null, or the default time field.
 * Summaries go through `toolSentence` instead, which picks a writer by tool and tells it which
 * part was drawn. `countedHere` adds what must be said when the studio did the counting. No state
 * is kept between calls.
 */
import { fieldsOf, isObject } from '#libs/values'
import { clockWords, toMs } from './moments'
import type { KeptResult } from './results'
import { counted, countWords, nameWords, plain } from './words'

// What the cluster tells of itself, in the words of the pages that show it.

/** How a row becomes an event of a timeline. */
export interface TimelineMapping {
  /**
   * The field that dates the event. For a system resource `timelineOf` fills it in from the
   * resource's `time`.
   */
  at: string
  text: readonly string[]
  /** Read when the fields of `text` are empty. */
  fallback?: readonly string[]
  detail?: string
  warn?: Warn
  changes?: string
}
/** Flags an event whose field is at least a number, or one of some values. */
export type Warn = { field: string; from: number } | { field: string; in: readonly (string | number | boolean)[] }

interface SystemResource {
  place: string
  /**
   * Used for a count of exactly 1; zero takes `many`.
   */
  one: string
  many: string
  /** The field that dates its records. */
  time: string
  /**
   * Words by field name. A dotted name is one key here, looked up whole, and is written without
   * `.keyword`.
   */
  fields: Readonly<Record<string, string>>
  /**
   * Leaves out `at`, so that the date field is stated once, in `time`, and the two can't disagree.
   */
  timeline: Omit<TimelineMapping, 'at'>
}

const CREATED = '_meta.created'
/**
 * `satisfies` checks each entry but keeps the literal keys, from which `SystemName` is made. A
 * resource added here is at once known to `isSystem` and all the lookups.
 */
const SYSTEM = {
  apihistory: {
    place: 'the API request log',
    one: 'API request',
    many: 'API requests',
    time: CREATED,
    fields: {
      status_code: 'status code',
      uri: 'URL',
      duration: 'duration in ms',
      user_guid: 'user',
      ip_country: 'country',
      is_bot: 'bot',
      is_ai: 'AI client',
      is_mobile: 'mobile',
      request_size: 'request size',
    },
    timeline: { text: ['method', 'uri'], detail: 'status_code', warn: { field: 'status_code', from: 400 } },
  },
  system_logs: {
    place: 'the cluster log',
    one: 'cluster log line',
    many: 'cluster log lines',
    time: 'timestamp',
    fields: { timestamp: 'logged', fn: 'block type', node: 'node', machine: 'machine' },
    // Every line is an error, so none is flagged.
    timeline: { text: ['fn'], detail: 'message' },
  },
  queue: {
    place: 'the queue',
    one: 'queue job',
    many: 'queue jobs',
    time: CREATED,
    fields: {
      'metadata.queue_title': 'title',
      running_time: 'running time',
      run_on: 'run on',
      'payload.blueprint_guid': 'blueprint',
      'payload.function': 'function',
      created_by_host: 'host',
    },
    timeline: {
      text: ['metadata.queue_title'],
      fallback: ['service', 'request'],
      detail: 'state',
      warn: { field: 'state', in: ['failed'] },
    },
  },
  blueprintactivity: {
    place: 'blueprint activity',
    one: 'blueprint activity entry',
    many: 'blueprint activity entries',
    time: CREATED,
    fields: { blueprint_guid: 'blueprint', execution_time: 'execution time', user_guid: 'user' },
    timeline: { text: ['type'], detail: 'blueprint_guid', warn: { field: 'success', in: [false] } },
  },
  blueprintchanges: {
    place: 'the blueprint change history',
    one: 'blueprint change',
    many: 'blueprint changes',
    time: CREATED,
    fields: {
      blueprint_guid: 'blueprint',
      'created_by.user_guid': 'user',
      actions_created: 'blocks added',
      actions_modified: 'blocks changed',
      actions_deleted: 'blocks removed',
    },
    timeline: { text: ['message'], detail: 'created_by.user_guid' },
  },
} satisfies Record<string, SystemResource>

export type SystemName = keyof typeof SYSTEM
/**
 * Widens the entry to `SystemResource`, so that callers can read any field name or optional part
 * without knowing which resource it is.
 */
const resourceOf = (name: SystemName | null): SystemResource | null => (name === null ? null : SYSTEM[name])
/**
 * Own keys only: a name such as "toString" comes from outside and must not pass as a resource.
 */
const isSystem = (name: unknown): name is SystemName => typeof name === 'string' && Object.hasOwn(SYSTEM, name)

type Fields = Record<string, unknown>
const isNumber = (value: unknown): value is number => typeof value === 'number'
const hasText = (value: unknown): boolean => typeof value === 'string' && value !== ''

/** What a result was read from; null: a storage, or a resource that has no words here. */
export function systemOf({ tool, answer }: KeptResult, query: Fields): SystemName | null {
  // This tool's answers are log lines whatever the query says, so the name is not looked for.
  if (tool === 'engine_errors') return 'system_logs'
  if (tool !== 'system_query' && tool !== 'cluster_query') return null
  // The query's own resource wins, and the answer's is read only when the query names none. A name
  // in the query that isn't in the table gives null, even if the answer holds a known one.
  const name = typeof query.resource === 'string' ? query.resource : fieldsOf(answer).resource
  return isSystem(name) ? name : null
}
export const placeOf = (name: SystemName | null): string | null => resourceOf(name)?.place ?? null
export const nounOf = (name: SystemName | null, count: number): string | null =>
  resourceOf(name)?.[count === 1 ? 'one' : 'many'] ?? null
export const timeFieldOf = (name: SystemName | null): string => resourceOf(name)?.time ?? CREATED
/**
 * The words for a field, or null when the table has none, which leaves the wording to the caller.
 * For `apihistory`, "uri.keyword" is looked up as "uri" and gives "URL".
 */
export function systemFieldWords(name: SystemName | null, field: string): string | null {
  const words = resourceOf(name)?.fields ?? {}
  const plainField = field.replace(/\.keyword$/, '')
  return Object.hasOwn(words, plainField) ? words[plainField]! : null
}
/**
 * Builds a complete mapping from the table entry. Null means that the table can't say how such
 * rows become events.
 */
export function timelineOf(name: SystemName | null): TimelineMapping | null {
  const resource = resourceOf(name)
  return resource && { at: resource.time, ...resource.timeline }
}

const NAME_CHARS = 60
/** " in the last 6 hours", when it is known. */
const within = (count: unknown, one: string, many: string): string =>
  isNumber(count) ? ` in the last ${counted(count, one, many)}` : ''

/** The sentences of tools that answer a summary; `first` is the part of it that was drawn. */
const SUMMARIES: Record<string, (answer: Fields, first: string | undefined, args: Fields) => string[]> = {
  // The name in the answer goes before the one that was asked for, which stands in when the answer
  // has none.
  storage_info({ name }, _, args) {
    const storage = plain(hasText(name) ? name : args.name, NAME_CHARS)
    return [`Records in storage "${storage}", as the cluster counts them: every record, with no filter.`]
  },

  // The sentence must fit the part that was drawn, as each part is counted differently. Where that
  // part lacks its main figure, the general sentence at the end is used.
  flow_health({ title, activity, execution }, first) {
    const flow = hasText(title) ? `the flow "${plain(title, NAME_CHARS)}"` : 'the flow'
    const { total_triggers, window_hours } = fieldsOf(activity)
    if (first === 'activity' && isNumber(total_triggers)) {
      const runs = counted(total_triggers, 'flow run', 'flow runs')
      return [`From the trigger counter of ${flow}: ${runs}${within(window_hours, 'hour', 'hours')}, per hour.`]
    }
    // These stats count runs of blocks, not of flows, hence another noun and a window in days
    // rather than hours.
    const { total_runs, total_errors, window_days } = fieldsOf(execution)
    if (first === 'execution' && isNumber(total_runs)) {
      const runs = counted(total_runs, 'block run', 'block runs')
      const errors = counted(isNumber(total_errors) ? total_errors : 0, 'error', 'errors')
      return [`From the execution stats of ${flow}: ${runs} and ${errors}${within(window_days, 'day', 'days')}.`]
    }
    if (first === 'engine_errors')
      return ['From the cluster log, for the whole cluster rather than this flow: repeats grouped by Kelm Studio.']
    return [`From the health of ${flow} on the cluster.`]
  },

  blueprints_activity(answer, first) {
    const { blueprints, failures_unread: unread, failures_window_days, with_traffic, window_hours, busiest } = answer
    const flows = isNumber(blueprints) ? counted(blueprints, 'flow', 'flows') : 'the flows'
    if (first === 'failures') {
      // Flows that could not be read are told, or a reader would take their absence from the chart
      // for no errors.
      const missing = Array.isArray(unread) ? unread.length : 0
      return [
        `From the execution stats of ${flows}: block errors per flow${within(failures_window_days, 'day', 'days')}.`,
        'One run can count several, so these are not failed runs.',
        missing === 0
          ? ''
          : `${counted(missing, 'flow', 'flows')} could not be read and ${missing === 1 ? 'is' : 'are'} not in this chart.`,
      ]
    }
    // Ends in a comma and a space because the measure follows directly; without a figure it is
    // empty and the sentence still reads well.
    const withRuns = isNumber(with_traffic)
      ? `${countWords(with_traffic)} with flow runs${within(window_hours, 'hour', 'hours')}, `
      : ''
    const measure = first === 'per_hour' ? 'flow runs per hour summed over them' : 'flow runs per flow'
    // Only the list of busiest flows can be cut. With 25 flows with traffic and 10 in the list,
    // the second sentence tells that 10 of 25 are drawn.
    const isCut =
      first === 'busiest' && Array.isArray(busiest) && isNumber(with_traffic) && busiest.length < with_traffic
    return [
      `From the trigger counters of ${flows}: ${withRuns}${measure}.`,
      isCut ? `Drawn from the ${countWords(busiest.length)} busiest of ${countWords(with_traffic)}.` : '',
    ]
  },

  engine_errors({ total, read, filter_ignored }, first, { hours, fn, query, blueprintGuid, actionGuid }) {
    // Worded as what was asked for, not as what the lines match: the answer may report in
    // `filter_ignored` that this filter was dropped.
    const asked = [
      hasText(blueprintGuid) ? `blueprint ${plain(blueprintGuid, NAME_CHARS)}` : '',
      hasText(actionGuid) ? `block ${plain(actionGuid, NAME_CHARS)}` : '',
    ].filter(Boolean)
    // Each part is empty when its figure or argument is missing, and empty ones are removed before
    // joining, so no stray commas appear. A total of 500 with 200 read adds that only the newest
    // 200 were read.
    const parts = [
      isNumber(total) ? counted(total, 'cluster log line', 'cluster log lines') + within(hours, 'hour', 'hours') : '',
      hasText(fn) ? `block type ${nameWords(fn, NAME_CHARS)}` : '',
      hasText(query) ? `matching "${plain(query, NAME_CHARS)}"` : '',
      asked.length ? `asked for ${asked.join(' and ')}` : '',
      isNumber(read) && isNumber(total) && read < total ? `the newest ${countWords(read)} read` : '',
      first === 'groups' ? 'repeats grouped by Kelm Studio' : '',
    ].filter(Boolean)
    return [
      parts.length ? `From the cluster log: ${parts.join(', ')}.` : 'From the cluster log.',
      filter_ignored === undefined || filter_ignored === null
        ? ''
        : 'The log does not record which flow or block a line came from, so that part of the question was dropped: these are the lines of every flow.',
    ]
  },
}

/** All that is said of how a summary was counted; null: the tool answers none. */
export function toolSentence({ tool, args, answer }: KeptResult, first: string | undefined): string[] | null {
  // An own-key check, so that a tool without a writer gives null instead of something inherited.
  // Writers may return empty texts for what doesn't apply; these are filtered out below.
  const sentences = Object.hasOwn(SUMMARIES, tool) ? SUMMARIES[tool]!(fieldsOf(answer), first, fieldsOf(args)) : null
  return sentences && sentences.filter(Boolean)
}

/** What the studio counted itself, where the cluster gave only records; the empty text when it did the counting. */
export function countedHere(
  { counted_here: here, total_at_least }: Fields,
  noun: (count: number) => string,
  interval: string | null,
  zone: string | null,
): string {
  // Without a number of records there was no counting by the studio, and nothing is to be said.
  if (!isObject(here) || !isNumber(here.records)) return ''
  const { records, of, from, capped, partial_dropped } = here
  // A start that can't be read as a moment is left out of the sentence.
  const start = toMs(from)
  const since = start === null ? '' : `, from ${clockWords(start, zone)}`
  const part =
    partial_dropped === true ? ` The oldest ${interval ?? 'period'}, counted only in part, is not drawn.` : ''
  // The total is then a lower bound, so more records exist than were counted even if `capped`
  // isn't set.
  const isFloor = total_at_least === true
  const begin = 'The cluster did not count these, so Kelm Studio counted'
  // With 1000 records of 5000 and `capped`, the text speaks of the 1000 newest of 5000; with a
  // lower bound, of at least 5000. The noun follows the total here, but the records counted in the
  // last line.
  if ((capped === true || isFloor) && isNumber(of)) {
    const all = `${isFloor ? 'at least ' : ''}${countWords(of)} ${noun(of)}`
    return `${begin} the ${countWords(records)} newest of ${all}${since}: older ones are not in this chart.${part}`
  }
  return `${begin} all ${countWords(records)} ${noun(records)}${since}.${part}`
}
