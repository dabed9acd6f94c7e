import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createCluster } from '../../../packages/dev-cluster/server'
import { tokenFor } from '../../../packages/dev-cluster/test-client'
import { openAgent, type Agent } from '../../../packages/kelm-core-ai/test-agent'

// What the Assistant is told of data answers has to hold: each example is asked, and leads to what it draws.

// oxlint-disable-next-line typescript/no-explicit-any
type Row = Record<string, any>

const SKILL = 'build/assistant-plugin/skills/kelm-data-answers/SKILL.md'
const skill = readFileSync(join(import.meta.dirname, '../../..', SKILL), 'utf8')
const examples = [...skill.matchAll(/```json\n(.*?)\n```/gs)].map(([, lines]) =>
  lines!.split('\n').map((line) => Object.entries(JSON.parse(line) as Record<string, Row>)[0]!),
)
const FORMS = 'number kpis bars line area pie donut sankey table timeline diff heatmap'.split(' ')

const cluster = createCluster({ address: '127.0.23.6', port: 0, quiet: true })
let agent: Agent
beforeAll(async () => {
  await cluster.start()
  agent = openAgent(cluster.url, await tokenFor(cluster.url))
})
afterAll(() => cluster.stop())

const at = (value: unknown, path: string): unknown =>
  path.split('.').reduce<unknown>((inner, name) => (inner as Row | undefined)?.[name], value)

/** The places in the answers that a chart reads, each with the fields that it needs there. */
function* readBy(call: Row): Generator<[from: Row, fields: string[]]> {
  const { x, y, at: time, text = [], changes, series, columns = [], trend, compare } = call
  const own = [x?.field, y?.field, time, ...text, changes, series?.path, ...columns.map((one: Row) => one.field)]
  for (const from of [call.from].flat()) yield [from, own.filter(Boolean)]
  if (trend) yield [trend.from, [trend.x.field, trend.y.field]]
  if (compare) yield [compare.from, []]
}

test.each(examples.map((calls) => [calls.map(([tool, args]) => args.form ?? tool).join(', '), calls] as const))(
  '%s',
  async (_, calls) => {
    const answers: Row[] = []
    for (const [tool, args] of calls) {
      if (tool !== 'studio_present') {
        const guid = args.guid && answers[0]!.results[0]._meta.guid
        const answer = await agent.call(tool, { ...args, ...(guid && { guid }) })
        expect(answer).toMatchObject({ ok: true })
        expect(answer).not.toHaveProperty('warnings')
        answers.push(answer)
        continue
      }
      expect(FORMS).toContain(args.form)
      for (const [{ result, path }, fields] of readBy(args)) {
        const found = at(answers[Number(result.slice(1)) - 1], path)
        expect(found, path).toBeDefined()
        const rows = [found].flat() as Row[]
        expect(rows.length, path).toBeGreaterThan(0)
        for (const field of fields) expect(at(rows[0], field), `${path}: ${field}`).toBeDefined()
      }
    }
  },
)

test('there is an example for every form', () => {
  expect(new Set(examples.flat().flatMap(([, { form }]) => form ?? []))).toEqual(new Set(FORMS))
})
