import { guidOf, numberOf, recordsIn, type Row } from '#components/format/row'
import { deleting, reasonOf } from '#components/form/refusal'
import { findField, type SearchConfig } from '#components/search/query'
import { tokenizeSearch } from '#components/search/tokenize'
import { address } from '#components/format/address'
import { isNoAnswer } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { isObject, messageOf, textOf } from '#libs/values'

// What agents have learned about the blueprints of a cluster. Agents wrote it, perhaps after they read a hostile page:
// it is shown as text, and any of it may be missing or of another kind.

export interface Learning {
  guid: string
  title: string
  body: string
  kind: string
  confidence: string
  tags: readonly string[]
  blueprintGuids: readonly string[]
  /** Places in files, as "orders.bp:148" */
  sourceRefs: readonly string[]
  evidenceCount: number
  /** Unix seconds, 0 if nobody knows */
  observedAt: number
  recordedBy: string
}

const KINDS = ['pattern', 'invariant', 'domain_rule', 'incident', 'workaround', 'decision']
const MOST = 50

/** The search language of the library. Each field fills the list of its name. */
export const LEARNING_FIELDS = {
  fields: [
    { name: 'kind', label: 'Kind', operators: ['='], values: KINDS },
    {
      name: 'confidence',
      alias: 'conf',
      label: 'Confidence',
      operators: ['='],
      values: ['verified', 'observed', 'inferred'],
    },
    { name: 'tag', alias: 'tags', label: 'Tag', operators: ['='] },
    { name: 'blueprint', alias: 'guid', label: 'Blueprint', operators: ['='] },
  ],
} as const satisfies SearchConfig

export type LearningFilters = Record<(typeof LEARNING_FIELDS.fields)[number]['name'], readonly string[]> & {
  words: string
}

/** The texts of a list, or of one text with commas, each once. */
function textsIn(value: unknown): string[] {
  const texts = Array.isArray(value) ? value.map(textOf) : textOf(value).split(',')
  return [...new Set(texts.map((text) => text.trim()).filter(Boolean))]
}

/** What a search text asks for. A filter that the cluster doesn't know is searched for as it was typed. */
export function readFilters(text: string): LearningFilters {
  const tokens = tokenizeSearch(text, LEARNING_FIELDS).map(({ field, op, value, text }) => {
    const name = (op || '=') === '=' && value ? findField(LEARNING_FIELDS, field)?.name : undefined
    return { name, text: name ? value : text }
  })
  const valuesOf = (field: string) =>
    textsIn(tokens.filter(({ name }) => name === field).flatMap(({ text }) => textsIn(text)))
  return {
    words: tokens.flatMap(({ name, text }) => (name ? [] : [text])).join(' '),
    kind: valuesOf('kind'),
    confidence: valuesOf('confidence'),
    tag: valuesOf('tag'),
    blueprint: valuesOf('blueprint'),
  }
}

/** The body of a search. The cluster wants a condition, and has none on how sure a learning is. */
export function searchBody({ words, kind, tag, blueprint }: LearningFilters): object {
  const asked = Object.entries({ query: words, kinds: kind, tags: tag, blueprint_guids: blueprint })
  const conditions = asked.filter(([, value]) => value.length > 0)
  return { limit: MOST, ...(conditions.length ? Object.fromEntries(conditions) : { kinds: KINDS }) }
}

export function learningIn(row: Row): Learning {
  const text = (name: string, missing = '') => textOf(row[name] || '') || missing
  const blueprintGuids = textsIn(row.blueprint_guids)
  const sourceRefs = textsIn(row.source_refs)
  return {
    guid: guidOf(row) || text('guid'),
    title: text('title', 'Untitled learning'),
    body: text('body'),
    kind: text('kind', 'unknown'),
    confidence: text('confidence', 'observed'),
    tags: textsIn(row.tags),
    blueprintGuids,
    sourceRefs,
    evidenceCount: blueprintGuids.length + sourceRefs.length,
    observedAt: numberOf(row.observed_at),
    recordedBy: text('recorded_by') || text('recorded_by_guid', 'Unknown'),
  }
}

/** Newest first. */
export const learningsIn = (rows: unknown): readonly Learning[] =>
  recordsIn(rows)
    .map(learningIn)
    .toSorted((a, b) => b.observedAt - a.observedAt || a.title.localeCompare(b.title))

export const kindText = (kind: string): string => kind.replaceAll('_', ' ')

const DATES = {
  day: new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' }),
  minute: new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' }),
}

/** When that was, as the operator writes dates; empty if nobody knows. */
export function observedText(seconds: number, precision: keyof typeof DATES): string {
  const date = new Date(seconds * 1000)
  return seconds && Number.isFinite(date.valueOf()) ? DATES[precision].format(date) : ''
}

const UNREACHABLE = 'Could not reach this cluster. Check the node and network, then try again.'
const SENTENCES: readonly [RegExp, string][] = [
  [/INTEL_NOT_INITIALIZED/i, 'AI intel has not been initialized for this entity yet.'],
  [
    /not[ _]found|404|METHOD_NOT_ALLOWED/i,
    'This cluster does not expose AI intel yet. Update kelm-core and try again.',
  ],
  [/failed to fetch|network ?error|load failed/i, UNREACHABLE],
]

export function intelFailure(error: unknown, what: 'see' | 'change' = 'see'): string {
  if (isNoAnswer(error)) return UNREACHABLE
  const known = SENTENCES.find(([pattern]) => pattern.test(messageOf(error)))
  return known?.[1] ?? (reasonOf(error, what).trim() || 'Could not load AI intel.')
}

const PATH = 'blueprintactions/intel'

export async function readStatus() {
  const answer = await ClusterSocket.request('GET', `${PATH}/status`)
  const { initialized, entries, schema_version } = isObject(answer) ? answer : {}
  return { isInitialized: initialized === true, entries: numberOf(entries), schema: numberOf(schema_version) || 1 }
}

export async function findLearnings(filters: LearningFilters) {
  const answer = await ClusterSocket.request('POST', `${PATH}/search`, { body: searchBody(filters) })
  const { results, total } = isObject(answer) ? answer : {}
  return { learnings: learningsIn(results), total: numberOf(total) }
}

export const initializeIntel = (): Promise<unknown> => ClusterSocket.request('POST', `${PATH}/initialize`)

export const removeLearning = (guid: string): Promise<void> =>
  deleting(() => ClusterSocket.request('DELETE', address`blueprintactions/intel/${guid}`))
