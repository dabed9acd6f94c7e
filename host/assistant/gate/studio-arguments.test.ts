import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { ownedArguments } from '../../agents/tools/tool-classes'
import { applyStudioArguments } from './studio-arguments'

const GUID = `${'a'.repeat(64)}a00`
const DECLARED: Record<string, string[]> = {
  publish_staged: ['blueprintGuid', 'expect_cluster', 'confirm_prod', 'guids'],
  bp_push: ['path', 'expect_cluster', 'accept_strays'],
  system_query: ['query', 'time_zone'],
  search_docs: ['query', 'scope', 'entity'],
  get_doc: ['path'],
  read_batch: ['calls'],
  get_flow: ['blueprintGuid'],
}
const apply = (name: string, args: unknown, approved = false) => {
  const argumentsOf = (tool: string) => DECLARED[tool] ?? null
  const answer = applyStudioArguments({ name, args, approved, cluster: 'a.example', argumentsOf })
  return answer.ok ? answer.args : answer.error
}

test.each([
  [
    'publish_staged',
    { confirm_prod: true, guids: ['x'], expect_cluster: 'env:b' },
    { expect_cluster: 'env:a.example' },
  ],
  ['system_query', {}, { time_zone: Intl.DateTimeFormat().resolvedOptions().timeZone }],
  ['bp_push', { confirmProd: true }, /`confirmProd` is not an argument of bp_push. It takes: path\./],
  ['get_flow', { blueprintGuid: null }, /has to be a blueprint guid/],
  ['use_cluster', {}, /Your cluster is fixed/],
  ['list_blueprints', {}, /tool list for this cluster is not available/],
  ['search_docs', { scope: ['guides', ' ENTITY/acme'] }, /scope is not available/],
  ['search_docs', { scope: 'entityfields' }, { scope: 'entityfields' }],
  ['get_doc', { path: '//production-analysis' }, /document is not available/],
  ['get_doc', { path: 'guides\\..\\.\\entity\\acme' }, /document is not available/],
  ['read_batch', { calls: [{ tool: 'read_batch' }] }, /cannot contain another batch/],
  ['read_batch', { calls: [{ tool: 'use_cluster' }] }, /^read_batch: `use_cluster` cannot be batched here. Your/],
  ['read_batch', { calls: 'x' }, { calls: 'x' }],
])('the arguments of %s %j', (name, args, expected) => {
  expect(apply(name, args)).toEqual(expected instanceof RegExp ? expect.stringMatching(expected) : expected)
})

test('a production publish is confirmed only by the studio, and never in a batch', () => {
  expect(apply('publish_staged', { blueprintGuid: GUID }, true)).toMatchObject({ confirm_prod: true })
  const calls = [{ tool: 'publish_staged', args: { confirm_prod: true }, id: 1 }]
  expect(apply('read_batch', { calls }, true)).toEqual({
    calls: [{ tool: 'publish_staged', args: { expect_cluster: 'env:a.example' }, id: 1 }],
  })
})

test('whatever a model sends, in a batch too, what is the studio’s is as if it had sent nothing', () => {
  const tools = ['publish_staged', 'bp_push', 'stage_flow', 'simulate_flow', 'run_production', 'system_query']
  const argumentsOf = (tool: string) => ['blueprintGuid', 'calls', 'body', ...Object.keys(ownedArguments(tool))]
  const send = (name: string, args: unknown, approved: boolean) =>
    applyStudioArguments({ name, args, approved, cluster: 'a.example', argumentsOf })
  const ownedIn = (name: string, args: Record<string, unknown>) =>
    Object.entries(ownedArguments(name)).map(([key, rule]) => !rule.startsWith('workspace') && [key, args[key]])
  const call = fc.constantFrom(...tools).chain((tool) => {
    const values = argumentsOf(tool).map((key) => [key, key === 'blueprintGuid' ? fc.constant(GUID) : fc.jsonValue()])
    const args = fc.record(Object.fromEntries(values) as Record<string, fc.Arbitrary<unknown>>, { requiredKeys: [] })
    return fc.record({ tool: fc.constant(tool), args })
  })
  const check = ({ tool, args }: { tool: string; args: unknown }, approved: boolean) => {
    const [sent, silent] = [send(tool, args, approved), send(tool, {}, approved)]
    if (!sent.ok || !silent.ok) throw new Error('refused')
    expect(ownedIn(tool, sent.args)).toEqual(ownedIn(tool, silent.args))
    expect(sent.args.confirm_prod).toBe(approved && 'confirm_prod' in ownedArguments(tool) ? true : undefined)
  }
  fc.assert(fc.property(call, fc.boolean(), check))
  fc.assert(
    fc.property(fc.array(call), fc.boolean(), (calls, approved) => {
      const batch = send('read_batch', { calls }, approved)
      const inner = batch.ok ? (batch.args.calls as typeof calls) : []
      expect(inner).toEqual(
        calls.map(({ tool, args }) => ({ tool, args: (send(tool, args, false) as { args: object }).args })),
      )
    }),
  )
})
