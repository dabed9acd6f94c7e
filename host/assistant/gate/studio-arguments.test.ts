import { expect, test } from 'vitest'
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
