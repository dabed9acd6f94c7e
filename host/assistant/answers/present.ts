/*
 * Gives a model one tool that turns a result it has read into a chart for the operator. The long
 * description and the input schema tell the model what to pass; a call is then built into a chart
 * from the results kept for the conversation. The chart goes to the operator as an event, while
 * the model gets back only a short confirmation. A stop by the operator during the drawing
 * discards the chart.
 */
import { CHART_FORMS } from '#libs/assistant/charts'
import type { NewEvent } from '#libs/assistant/events'
import type { ToolDefinition } from '../../agents/process/types'
import { STOPPED, textResult } from '../gate/runs'
import type { StudioToolSet } from '../gate/tool-sets'
import { buildChart } from './chart'
import { COLUMN_FORMATS, FIGURE_FORMATS } from './reading'
import type { Results } from './results'
import { inTurns } from './steps'

// The tool by which a model shows the operator an answer of the cluster as a chart. It never calls the cluster.

const PRESENT_TOOL = 'studio_present'
/**
 * Goes back to the model with each chart shown, since it does not see the drawing itself.
 */
const SHOWN =
  'The operator sees it now, with a Table view and a line saying how it was counted. Do not repeat its numbers in your answer: say in a sentence what it shows, or what stands out.'

/**
 * Written for the model, and it repeats limits that the forms enforce: "six and Other" is the
 * pie's seven parts, and "five at most" the donut's. A limit changed in a form has to be changed
 * here too, or the model will send calls that are refused.
 */
const DESCRIPTION = [
  'Shows a data answer to the operator as a chart or a table in the chat, drawn by Kelm Studio from a result that you read.',
  'Read the data first with `storage_query` or `system_query` (let the cluster count, with aggregations), `storage_revisions` or `cluster_query`; flow runs with `flow_health` or `blueprints_activity`, the engine log with `engine_errors`, a storage\'s own record count with `storage_info` at path "live.doc_count". Each answer starts with a `result_id`.',
  'Then pass that id and the path to the numbers in it, never numbers of your own: everything shown is read from the result, and Kelm Studio writes under it how it was counted.',
  "Forms: number (one figure, with an optional trend and a change against an earlier figure), kpis (2 to 4 figures side by side), bars (a ranking; grouped or stacked for a breakdown), line and area (change over time), pie (parts of a whole, six and Other), donut (five at most), sankey (where things went: rows into the buckets nested in them), table, timeline (what happened, in order, from one or more results), diff (one revision's field changes), heatmap (weekday by hour).",
  'x and y are {field, label} inside each row, such as x "key" and y "doc_count" or "spent.value" for buckets. A timeline takes at, text (1 to 3 fields), an optional detail, warn {field, from} or {field, in} and changes; over API requests, the cluster log or the queue it reads their own fields when none are named. A table takes columns. Titles and labels are words: a number in them is refused.',
  'Load the "kelm-data-answers" skill for which form fits which question.',
].join(' ')

/**
 * Without a description the key is left out altogether, as spreading undefined adds nothing.
 */
const text = (description?: string): object => ({ type: 'string', ...(description && { description }) })
const oneOf = (values: readonly string[], description?: string): object => ({ ...text(description), enum: values })
/**
 * Leaves the inner shape open to the schema. It is told in words, and the code that reads such an
 * object checks its keys and refuses with an example, as `series` does.
 */
const record = (description: string): object => ({ type: 'object', description })
const field = (description: string): object => ({
  type: 'object',
  description,
  required: ['field'],
  properties: { field: text(), label: text() },
})

/**
 * Serves both for a single `from` and for each entry of a list. Which of the optional keys count
 * depends on the form, so only `result` is required here.
 */
const FROM = {
  type: 'object',
  required: ['result'],
  properties: {
    result: text(
      'A `result_id` from an answer of one of the data tools, such as "r1". From `storage_info` only "live.doc_count" (its record count) can be drawn.',
    ),
    path: text(
      'Where the data sits in that answer, such as "aggs.by_category.buckets", "aggs.spent", "total", "results", "revisions", "revisions.0".',
    ),
    label: text('The series name, when several results are shown together.'),
    y: record(
      'For bars, line or area: the series\' own { "field", "label" }, so that one result can give two series with two different measures.',
    ),
    value: record('For kpis: { "field" } when the figure is not the metric\'s value.'),
    format: text("For kpis: this figure's format (number, currency, percent, duration)."),
    currency: text('For kpis: with the currency format, a code such as "EUR".'),
  },
}

/**
 * One flat schema for all forms, so only what they share is required. What a single form needs
 * besides is checked when it is drawn: a table without `columns`, for example, passes here and is
 * refused by its builder, in words that the model can act on. The limits on list lengths are also
 * enforced there, such as the eight columns of a table, and the two have to agree.
 */
const DEFINITION: ToolDefinition = {
  name: PRESENT_TOOL,
  description: DESCRIPTION,
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['form', 'title', 'from'],
    properties: {
      form: oneOf(CHART_FORMS),
      title: text("What the chart shows, in the operator's words. No numbers."),
      subtitle: text('The period or the scope, such as "September 2026".'),
      from: {
        description: 'One result, or a list of up to four (each a series, or each a source of a timeline).',
        anyOf: [FROM, { type: 'array', maxItems: 4, items: FROM }],
      },
      x: field('The field of each row that gives the category or the x axis.'),
      y: field('The field of each row that gives the measure.'),
      value: field("The field of the figure, when it is not the metric's value (number, heatmap)."),
      series: record(
        'Series nested in each row, such as {"path": "by_status.buckets", "key": "key", "value": "doc_count"}.',
      ),
      layout: oneOf(['ranked', 'grouped', 'stacked'], 'How bars are laid out.'),
      sort: oneOf(['desc', 'asc', 'none'], 'The order of categories.'),
      top: {
        type: 'integer',
        minimum: 1,
        description: 'Show the largest N; a count or a sum folds the rest into Other.',
      },
      format: oneOf(FIGURE_FORMATS, "The figures' format."),
      currency: text('With the currency format: a code such as "EUR".'),
      trend: record('For a number: {"from": {"result", "path"}, "x": {"field"}, "y": {"field"}}.'),
      compare: record(
        'For a number: the same figure for an earlier period, {"from": {"result", "path"}, "label": "August"}; Kelm Studio works out the change.',
      ),
      columns: {
        type: 'array',
        maxItems: 8,
        items: { type: 'object' },
        description: `For a table: up to 8 {"field", "label", "format"}, the format one of ${COLUMN_FORMATS.join(', ')}.`,
      },
      at: text("For a timeline or a heatmap: the field that holds each row's time."),
      text: {
        type: 'array',
        items: text(),
        description: 'For a timeline: 1 to 3 fields that say what happened.',
      },
      detail: text(),
      warn: record(
        'For a timeline: {"field": "status_code", "from": 400} flags an event at or above a number, {"field": "state", "in": ["failed"]} at one of some values.',
      ),
      changes: text('The field holding a revision\'s list of changes (default "changes").'),
    },
  },
}

/** For one conversation: a chart is drawn from its own results alone. */
export function createPresentTools({
  results,
  conversation,
  stopCount,
  emit,
}: {
  /**
   * Reading is all that the tool can do with results; keeping them is left to others.
   */
  results: Pick<Results, 'get'>
  /**
   * Fixed when the tools are created and not an argument of the call, so a model cannot name
   * another conversation to read from.
   */
  conversation: string
  /** How often the operator has stopped the conversation. */
  stopCount(): number
  /**
   * Called at most once for each call, and only for a chart that was drawn to its end.
   */
  emit(event: NewEvent<'chart'>): void
}): StudioToolSet {
  return {
    definitions: [DEFINITION],
    // The gate can ask by name whether a call belongs to this set; `call` itself ignores the name,
    // as there is just one tool.
    has: (name) => name === PRESENT_TOOL,
    async call(_, args) {
      // Read before the first `await`, so that a stop at any moment of the drawing changes the
      // count. Comparing counts also notices a stop after which the conversation has already gone
      // on: 2 before and 3 after is enough, where a flag could have been reset in between.
      const stops = stopCount()
      // The drawing runs in turns, so other work, a stop among it, can come in between. A refusal
      // is thrown from here, and then nothing is emitted.
      const chart = await inTurns(buildChart(args, (id) => results.get(conversation, id)))
      // It would stand below the next message, as if it were the answer to that.
      if (stopCount() !== stops) throw new Error(STOPPED)
      const { form, title } = chart
      // Nothing is awaited between the check above and this line, so no stop can slip in between
      // them.
      emit({ type: 'chart', form, title, chart })
      // Names the form and none of the figures, in keeping with the note that asks the model not
      // to repeat them.
      return textResult(JSON.stringify({ ok: true, shown: form, note: SHOWN }))
    },
  }
}
