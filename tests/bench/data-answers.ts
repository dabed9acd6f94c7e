import { it, vi } from 'vitest'
import { load, median } from '../support/figures'

const CHARS = 4_000_000
const RUNS = 9

/** As many rows as an answer holds. */
function rows<Row>(make: (i: number) => Row, chars = CHARS): Row[] {
  const all: Row[] = []
  for (let left = chars, i = 0; left > 0; i++) {
    all.push(make(i))
    left -= JSON.stringify(all[i]).length + 1
  }
  return all
}
/** Spreads numbers without an order in them. */
const mixed = (i: number): number => (i * 7919) % 10_007
const bucket = (i: number) => ({ key: `Garten Weber ${i}`, doc_count: mixed(i) })
const document = (i: number) => ({
  _meta: { created: 1_700_000_000 + mixed(i) * 5000 },
  customer: `Garten Weber ${i}`,
  total: mixed(i),
})

const GROUPS = { from: { result: 'r1', path: 'aggs.by.buckets' }, x: { field: 'key' }, y: { field: 'doc_count' } }
const DOCUMENTS = { from: { result: 'r1', path: 'results' }, at: '_meta.created' }
const OVER_TIME = { ...GROUPS, x: { field: 'doc_count' } }
const CALLS: Record<string, object> = {
  bars: GROUPS,
  pie: GROUPS,
  line: OVER_TIME,
  'bars of a breakdown': { ...GROUPS, series: { path: 'to' } },
  sankey: { from: GROUPS.from, series: { path: 'to' } },
  table: { from: DOCUMENTS.from, columns: [{ field: 'customer' }, { field: 'total', format: 'number' }] },
  timeline: { ...DOCUMENTS, text: ['customer'], detail: 'total' },
  heatmap: DOCUMENTS,
}

/** As in a studio that was only just started: code that never ran is slow at first. */
async function freshHost() {
  vi.resetModules()
  const { createPresentTools } = await import('../../host/assistant/answers/present')
  const { createResults } = await import('../../host/assistant/answers/results')
  const { textResult } = await import('../../host/assistant/gate/runs')
  const { startGate } = await import('../../host/assistant/gate/test-gate')
  return (answer: string) => {
    const results = createResults()
    const present = createPresentTools({ results, conversation: 'conv-1', stopCount: () => 0, emit: () => {} })
    const gate = startGate({ results, studioTools: () => present })
    gate.cluster.answer = () => textResult(answer)
    return gate
  }
}

/** The longest time for which nothing else got its turn. */
async function standstillOf(work: () => Promise<unknown>): Promise<number> {
  let [last, longest, isDone] = [performance.now(), 0, false]
  const look = (): void => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    if (!isDone) setImmediate(look)
  }
  look()
  await work()
  // What was left to tidy up in memory counts too.
  await new Promise((done) => setTimeout(done, 40))
  isDone = true
  look()
  return longest
}

it('the host while a chart is built from an answer of 4,000,000 characters', async () => {
  const buckets = rows(bucket)
  const nested = rows((i) => ({ ...bucket(i), to: rows((j) => bucket(i + j), CHARS / 300) }))
  const answerFor = (call: object) =>
    'at' in call || 'columns' in call
      ? { total: 9, results: rows(document) }
      : { total: 9, aggs: { by: { buckets: 'series' in call ? nested : buckets } } }
  const query = { time_zone: 'Europe/Amsterdam', aggs: { by: { terms: { field: 'customer.keyword' } } } }
  const said: string[] = []
  const figures = (times: readonly number[]) => `${median(times).toFixed()} (${Math.max(...times).toFixed()})`
  const firsts: number[] = []
  const coming: number[] = []
  for (const [name, call] of Object.entries(CALLS)) {
    const answer = JSON.stringify({ query, ...answerFor(call) })
    const asked = { form: name.split(' ')[0], title: 'Orders', ...call }
    const drawing: number[] = []
    const open = await freshHost()
    for (let run = 0; run < RUNS; run++) {
      const gate = open(answer)
      coming.push(await standstillOf(() => gate.call('storage_query')))
      drawing.push(await standstillOf(() => gate.call('studio_present', asked)))
    }
    const [first = 0, ...later] = drawing
    firsts.push(first)
    said.push(`${name} ${first.toFixed()}, later ${figures(later)}`)
  }
  console.log(`standstill by form, the first and later ones, median (worst) ms: ${said.join('; ')}; load ${load()}`)
  console.log(`the first of a form: ${figures(firsts)}`)
  console.log(`as the answer itself comes: ${figures(coming)}`)
})
