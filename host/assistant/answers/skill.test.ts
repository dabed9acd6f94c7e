/*
 * Runs the JSON examples of a skill document against a development cluster and draws their charts,
 * so that the document can't drift from what the tools do. Each code block becomes one test, and
 * its calls run in order because a chart draws from the answers gathered before it. The last test
 * compares the forms used with the known ones.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CHART_FORMS } from '#libs/assistant/charts'
import { createCluster } from '../../../packages/dev-cluster/server'
import { tokenFor } from '../../../packages/dev-cluster/test-client'
import { openAgent, type Agent } from '../../../packages/kelm-core-ai/test-agent'
import { draw } from './test-answers'

// What the Assistant is told of data answers has to hold: each example is asked, and drawn.

// oxlint-disable-next-line typescript/no-explicit-any
type Row = Record<string, any>

const SKILL = 'build/assistant-plugin/skills/kelm-data-answers/SKILL.md'
const skill = readFileSync(join(import.meta.dirname, '../../..', SKILL), 'utf8')
/**
 * Each line of a block is an object with one key, the tool's name, over its arguments; further
 * keys would be ignored.
 */
const examples = [...skill.matchAll(/```json\n(.*?)\n```/gs)].map(([, lines]) =>
  lines!.split('\n').map((line) => Object.entries(JSON.parse(line) as Record<string, Row>)[0]!),
)

const cluster = createCluster({ address: '127.0.23.6', port: 0, quiet: true })
let agent: Agent
beforeAll(async () => {
  await cluster.start()
  agent = openAgent(cluster.url, await tokenFor(cluster.url))
})
afterAll(() => cluster.stop())

test.each(examples.map((calls) => [calls.map(([tool, args]) => args.form ?? tool).join(', '), calls] as const))(
  '%s',
  async (_, calls) => {
    const results: { tool: string; args: Row; answer: Row }[] = []
    for (const [tool, args] of calls) {
      if (tool !== 'studio_present') {
        // A guid in an example only marks the place: the first record of the first answer supplies
        // a real one, so such a call can't come first.
        const guid = args.guid && results[0]!.answer.results[0]._meta.guid
        const asked = { ...args, ...(guid && { guid }) }
        const { ok, ...answer } = await agent.call(tool, asked)
        expect(ok).toBe(true)
        results.push({ tool, args: asked, answer })
        continue
      }
      const { table, warnings } = draw(args, ...results)
      expect(warnings).toBeUndefined()
      // A field that isn't there leaves its column empty.
      for (const [i, { label }] of table.columns.entries())
        expect(
          table.rows.map((row) => row[i] ?? '(none)'),
          label,
        ).not.toEqual(table.rows.map(() => '(none)'))
    }
  },
)

test('there is an example for every form', () => {
  // Equal sets fail both for a form without an example and for an example with an unknown form.
  expect(new Set(examples.flat().flatMap(([, { form }]) => form ?? []))).toEqual(new Set(CHART_FORMS))
})
