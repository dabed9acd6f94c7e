import { CHART_FORMS, type ChartForm, type ChartRecord } from '#libs/assistant/charts'
import { isObject } from '#libs/values'
import { countedSentences, SENTENCE_CHARS } from './counted'
import { chartEvidence, refuseMasked } from './evidence'
import { countedParts, inventingOption, queryOf } from './facts'
import { FORMS } from './forms'
import { checkKeys, checkPath, ownLabel, walk, type Fields } from './reading'
import { RESULT_ID, type KeptResult } from './results'
import type { Steps } from './steps'
import type { ChartSource, ChartUse, Resolve } from './types'
import { modelText, plain, refuse } from './words'

const TITLE_CHARS = 80
const SUBTITLE_CHARS = 120
const MAX_FROM = 4
const CHART_CHARS = 60_000
const COMMON = ['form', 'title', 'subtitle', 'from']
/** All else of a storage's description is no data. */
const STORAGE_COUNT = 'live.doc_count'

type Lookup = (id: string) => KeptResult | null

/** Finds what an entry of a call names, among the results of this conversation. */
const resolver =
  (form: ChartForm, lookup: Lookup): Resolve =>
  (entry, name) => {
    if (!isObject(entry)) return refuse(`\`${name}\` is { "result": "<result_id>", "path": "..." }.`)
    checkKeys(entry, ['result', 'path', 'label', ...(FORMS[form].fromKeys ?? [])], `\`${name}\``)
    const { result: id, path = '' } = entry
    if (typeof id !== 'string' || !RESULT_ID.test(id))
      return refuse(`\`${name}.result\` is the result_id a data answer started with.`)
    const record =
      lookup(id) ??
      refuse(
        `There is no result ${id} in this conversation (results are kept only while Kelm Studio runs). Query again and use the new result_id.`,
      )
    if (record.tool === 'storage_info' && path !== STORAGE_COUNT)
      refuse(
        `From storage_info only its record count can be drawn: path "${STORAGE_COUNT}". Its fields and mapping are not data.`,
      )
    const segments = checkPath(path, `${name}.path`)
    const invented = inventingOption(queryOf(record).aggs)
    if (invented !== null)
      refuse(
        `The groups of ${id} were counted with \`${invented}\`, so they may hold what no record does. Query again without it.`,
      )
    const value = walk(countedParts(record), segments)
    if (value === undefined)
      refuse(
        `"${segments.join('.')}" is not in result ${id}. Look at the answer again: the path is the keys down to the rows, such as "aggs.<name>.buckets".`,
      )
    return { id, record, path: segments.join('.'), segments, value, label: ownLabel(entry, name), entry }
  }

/** How a source was used, as far as the call itself says it: once for each field that measures it. */
function usesOf(source: ChartSource, { y, value, columns, series }: Fields): ChartUse[] {
  const textAt = (record: unknown, key: string): string | null =>
    isObject(record) && typeof record[key] === 'string' ? record[key] : null
  const split = textAt(series, 'path')
  const { entry } = source
  const measures = [entry.y ?? y, entry.value ?? value, ...(Array.isArray(columns) ? columns : [])]
  const fields = split === null ? measures.map((one) => textAt(one, 'field')) : [textAt(series, 'value')]
  const known = fields.filter((field) => field !== null)
  return (known.length ? known : [null]).map((field) => ({ source, field, split }))
}

/** A conversation holds only so much of a chart: rows at the end of its table give way. */
function fitted(chart: ChartRecord): ChartRecord {
  const { columns, rows } = chart.table
  let size = JSON.stringify({ ...chart, table: { columns, rows: [] } }).length
  const isTooLarge = (more: number): boolean => (size += more) > CHART_CHARS
  const fit = isTooLarge(0) ? 0 : rows.findIndex((row, i) => isTooLarge(JSON.stringify(row).length + (i && 1)))
  if (fit === 0) refuse('That chart is too large to show. Ask for fewer rows or fewer series.')
  return fit < 0 ? chart : { ...chart, table: { columns, rows: rows.slice(0, fit) }, truncated: true }
}

/**
 * A chart from the arguments of a model's call, or one sentence that says why there is none. The model gives the words;
 * every figure comes from the answers that it names.
 */
export function* buildChart(args: unknown, lookup: Lookup): Steps<ChartRecord> {
  if (!isObject(args)) return refuse('studio_present takes { form, title, from, ... }.')
  const form = CHART_FORMS.find((one) => one === args.form)
  if (!form) return refuse(`\`form\` is one of: ${CHART_FORMS.join(', ')}.`)
  checkKeys(args, [...COMMON, ...FORMS[form].keys], `a ${form}`)
  const title = modelText(args.title, 'title', TITLE_CHARS)
  const subtitle = args.subtitle === undefined ? '' : modelText(args.subtitle, 'subtitle', SUBTITLE_CHARS)

  const { from } = args
  const entries: unknown[] = Array.isArray(from) ? from : [from]
  if (!entries.length || entries.length > MAX_FROM) refuse('`from` names one result, or a list of up to four.')
  const resolve = resolver(form, lookup)
  const sources = entries.map((entry, i) => resolve(entry, Array.isArray(from) ? `from[${i}]` : 'from'))
  refuseMasked(sources)

  const drawing = FORMS[form].build(args, sources, resolve)
  const { plot, table, notes = [], also = [] } = 'plot' in drawing ? drawing : yield* drawing
  const uses = [...sources.flatMap((source) => usesOf(source, args)), ...also]
  const inputs = uses.map(({ source }) => source)
  refuseMasked(inputs)

  const evidence = chartEvidence(inputs)
  const isBlocked = evidence.warnings !== undefined
  const counted = [...(yield* countedSentences(uses, isBlocked)), ...(isBlocked ? [] : notes)]
  return fitted({
    v: 1,
    form,
    title,
    subtitle,
    counted: counted.map((sentence) => plain(sentence, SENTENCE_CHARS)),
    table: isBlocked ? { ...table, rows: [] } : table,
    plot: isBlocked ? {} : plot,
    ...evidence,
    truncated: false,
  })
}
