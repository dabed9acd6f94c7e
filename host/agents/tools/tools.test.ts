import { expect, test } from 'vitest'
import { chatRefusalFor, classOf, isServedInChat, ownedArguments, unclassified } from './tool-classes'
import { batchRefusalFor, filterTools, isRefused, REFUSED_TOOLS, refusalFor } from './tool-policy'

test.each([
  ['apply_flow', { confirm: true }, 'live'],
  ['apply_flow', { confirm: 'true' }, 'read'],
  ['apply_flow', {}, 'read'],
  ['apply_flow', null, 'live'],
  ['fix_strays', {}, 'read'],
  ['fix_strays', { dryRun: false }, 'stage'],
  ['blueprint_fields', { mode: 'check' }, 'read'],
  ['blueprint_fields', {}, 'live'],
  ['blueprint_snapshot', { action: 'list' }, 'read'],
  ['blueprint_snapshot', { action: 'restore' }, 'live'],
  ['publish_staged', { confirm: false }, 'live'],
  ['simulate_flow', {}, 'test'],
  ['record_intel', {}, null],
  ['constructor', {}, null],
])('%s with %j is of class %s', (name, args, expected) => {
  expect(classOf(name, args)).toBe(expected)
})

test('a tool that nobody has judged is new, and not offered', () => {
  expect(unclassified(['get_flow', 'toString', 'record_intel', 'current_cluster'])).toEqual(['toString'])
  expect(isServedInChat('record_intel')).toBe(false)
})

test("what the studio sets itself can't be changed through an answer", () => {
  expect(ownedArguments('simulate_flow')).toEqual({ expected_update_hashes: 'strip' })
  expect(ownedArguments('publish_staged')).toMatchObject({ expect_cluster: 'cluster', confirm_prod: 'approved' })
  delete ownedArguments('bp_push').expect_cluster
  expect(ownedArguments('bp_push').expect_cluster).toBe('cluster')
  expect(ownedArguments('no_such_tool')).toEqual({})
})

test('the Assistant hears the closest reason for a tool that it does not have', () => {
  expect(chatRefusalFor('get_flow')).toBeNull()
  expect(chatRefusalFor('current_cluster')).toBe(REFUSED_TOOLS.get('current_cluster'))
  expect(chatRefusalFor('record_intel')).toMatch(/^Writing durable notes/)
  expect(chatRefusalFor('valueOf')).toBe('This tool is not available in the Kelm Studio Assistant.')
})

test('refused tools are neither listed nor called, in a batch either', () => {
  const tools = [{ name: 'get_flow' }, {}, { name: 5 }, null, 'use_cluster', { name: 'use_cluster' }] as never[]
  expect(filterTools(tools)).toEqual([{ name: 'get_flow' }])
  expect(tools).toHaveLength(6)
  expect(filterTools('get_flow' as never)).toEqual([])
  expect([isRefused('Current_Cluster'), isRefused(undefined), refusalFor('get_block_schema')]).toEqual([
    false,
    false,
    null,
  ])

  const calls = [null, 'use_cluster', { tool: 'get_flow' }, { tool: 'current_cluster' }, { tool: 'list_clusters' }]
  expect(batchRefusalFor('read_batch', { calls })).toBe(
    `read_batch cannot run current_cluster here. ${refusalFor('current_cluster')}`,
  )
  expect(batchRefusalFor('get_flow', { calls })).toBeNull()
  expect(batchRefusalFor('read_batch', { calls: 'use_cluster' })).toBeNull()
})
