import type { ChartRecord } from '#libs/assistant/charts'
import { fieldsOf, isObject, listOf, recordsIn } from '#libs/values'
import { copyableJson } from '../gate/tool-detail'
import { answerOf, type Aggregation } from './facts'
import { clockWords, knownZone, toMs } from './moments'
import { type Fields } from './reading'
import type { KeptResult } from './results'
import { each, type Steps } from './steps'
import type { ChartSource } from './types'
import { countWords, labelOf, plain, refuse } from './words'

// What the cluster said beside its numbers.

const QUERY_CHARS = 8000
const MAX_WARNINGS = 10

const storageIn = ({ storage }: Fields): string => plain(storage, 60)

/** The parts of an answer that hold documents, or groups of them; the empty path leads to all. */
const OF_DOCUMENTS = [undefined, 'results', 'aggs', 'revisions']
/** Documents that this session can't read would be drawn as empty ones. */
export function refuseMasked(sources: readonly ChartSource[]): void {
  const masked = sources.find(
    ({ record, segments }) => isObject(answerOf(record).masked) && OF_DOCUMENTS.includes(segments[0]),
  )
  if (masked)
    refuse(
      `Storage "${storageIn(answerOf(masked.record))}" is masked: its documents are not readable to this session, so they are not drawn (drawn, they would read as empty). Say in words that it is masked and who can unlock it; its count (path "total") can be shown.`,
    )
}

/** Which records were left out, and when the cluster counted. */
function countingSentence(record: KeptResult, zone: string | null): string {
  const { filters_applied: left, as_of, time_zone } = answerOf(record)
  const what = !Array.isArray(left)
    ? ''
    : left.length === 0
      ? 'Deleted and expired records are counted too'
      : 'Deleted and expired records are left out'
  const own = knownZone(time_zone)
  const read = zone ?? own
  const ms = typeof as_of === 'string' ? toMs(as_of) : (record.at ?? null)
  const where = read === null ? '' : `, ${plain(read, 40)} time`
  const other = own !== null && own !== read ? ` (the cluster's own time zone is ${plain(own, 40)})` : ''
  const when = ms === null ? '' : `${what ? 'counted' : 'Counted'} at ${clockWords(ms, read)}${where}${other}`
  const parts = [what, when].filter(Boolean)
  return parts.length ? `${parts.join('; ')}.` : ''
}

/** `zone` is the one that the query named. */
export function evidenceSentences(record: KeptResult, zone: string | null): string[] {
  const answer = answerOf(record)
  const corrected = recordsIn(answer.auto_corrected)
  return [
    ...corrected.map(({ from, to }) => `Counted on ${plain(to, 80)}, not ${plain(from, 80)} as asked.`),
    isObject(answer.masked)
      ? `The documents of storage "${storageIn(answer)}" are masked: this session may count them but not read them.`
      : '',
    listOf(answer.warnings).length
      ? 'The cluster flagged fields that would answer nothing. No number is shown until the query is fixed.'
      : '',
    countingSentence(record, zone),
  ].filter(Boolean)
}

/** About records that are in no group, as far as that is known; `words` name the field that groups. */
export function* gapSentence(
  answer: Fields,
  { name, kind, params }: Aggregation,
  words: string,
  noun: (count: number) => string,
): Steps<string> {
  const { total, total_at_least, aggs } = answer
  const groups = isObject(aggs) && Object.hasOwn(aggs, name) ? aggs[name] : null
  const isKeyword = typeof params.field === 'string' && params.field.endsWith('.keyword')
  // With such a limit, groups are missing too.
  const isWhole = kind === 'terms' && isKeyword && params.min_doc_count === undefined
  if (!isWhole || typeof total !== 'number' || total_at_least === true) return ''
  if (!isObject(groups) || !Array.isArray(groups.buckets)) return ''
  const countOf = (count: unknown): number => (typeof count === 'number' ? count : 0)
  let gap = total - countOf(groups.sum_other_doc_count)
  yield* each<unknown>(groups.buckets, (bucket) => void (gap -= countOf(isObject(bucket) && bucket.doc_count)))
  if (gap <= 0) return ''
  const [have, are] = gap === 1 ? ['has', 'is'] : ['have', 'are']
  return `At least ${countWords(gap)} ${noun(gap)} ${have} no ${words}, or one longer than 256 characters, and ${are} in no group.`
}

const warningOf = (warning: unknown) => {
  // One of another shape still counts: without it the chart would seem to be empty.
  const { field, problem, suggestion }: Fields = fieldsOf(warning)
  return {
    field: plain(field, 120),
    problem: isObject(warning) ? plain(problem, 40) : labelOf(warning, 120),
    suggestion: typeof suggestion === 'string' ? plain(suggestion, 120) : null,
  }
}

/** What a chart shows of it, from all the results that it read. */
export function chartEvidence(
  sources: readonly ChartSource[],
): Pick<ChartRecord, 'masked' | 'warnings' | 'query' | 'query_cut'> {
  const answers = sources.map(({ record }) => answerOf(record))
  const masked = answers.map((answer) => answer.masked).find(isObject)
  const warnings = [...new Set(answers)].flatMap((answer) => listOf(answer.warnings)).slice(0, MAX_WARNINGS)
  const asked = answers.find((answer) => Object.hasOwn(answer, 'executed_query'))
  const query = asked ? copyableJson(asked.executed_query, QUERY_CHARS) : null
  return {
    ...(masked && { masked: { unlock: plain(masked.unlock, 160) } }),
    ...(warnings.length > 0 && { warnings: warnings.map(warningOf) }),
    ...(query && { query: query.text }),
    ...(query?.cut && { query_cut: true }),
  }
}
