import { expect, test, vi } from 'vitest'
import { statsNote } from '../monitoring/cluster-stats'
import { createHomeRequests } from './requests'
import { createRestorePlanStore } from './restore-plan'
import { incompleteFields, label, refusalText } from './restore-texts'

test('an hour has its failed requests beside the others; hours with failures alone are left out', async () => {
  const hour = (key: number, value: number) => ({ key, total_sum: { value } })
  const request = vi.fn((_method: string, _path: string, options?: { body?: unknown }) => {
    const { metric } = options!.body as { metric: string }
    return Promise.resolve(metric === 'http_requests' ? [hour(1, 10), hour(2, 20)] : [hour(2, 3), hour(9, 99)])
  })
  const hours = await createHomeRequests(request).getGraphData()
  expect(hours.map(({ key, error_count, all_count }) => [key, error_count, all_count])).toEqual([
    [1, 0, 10],
    [2, 3, 23],
  ])
  const { from, to } = request.mock.calls[0]![2]!.body as { from: number; to: number }
  expect([to - from, Number.isInteger(to)]).toEqual([86_400, true])
})

test('the restore plan is asked for once, and again for another account', async () => {
  let account = 'a'
  const request = vi.fn(() => Promise.reject(new Error('DOWN')))
  const store = createRestorePlanStore(request, () => account)
  expect(await Promise.all([store.load(), store.load()])).toEqual([null, null])
  expect(request).toHaveBeenCalledTimes(1)
  account = 'b'
  await store.load()
  expect(request).toHaveBeenCalledTimes(2)
})

test('what the restore card says', () => {
  expect(['*', 'is_root_user', 'setting_redis_keys', 'manage_node_settings'].map(label)).toEqual([
    'All access (wildcard scope)',
    'Cluster Admin',
    'redis keys',
    'manage node settings',
  ])
  expect(refusalText({ error: 'REFUSED', reason: 'ALREADY_CLUSTER_ADMIN' })).toMatch(/^This account already has/)
  expect(refusalText({ error: 'ODD' })).toBe('The settings could not be restored (ODD).')
  expect(refusalText(new Error('x'))).toBe('The settings could not be restored.')
  const restores = { settings_incomplete: true, scopes_incomplete: true, writes_settings: true }
  const plan = { available: true as const, restores }
  expect([incompleteFields(plan, false), incompleteFields(plan, true)]).toEqual([['Access scopes'], ['Permissions']])
})

test.each([
  ['NOT_AVAILABLE_ON_THIS_STORAGE_ENGINE', 'Memory statistics need Elasticsearch', /^This node records per-minute/],
  ['SCOPE_ACCESS_FORBIDDEN', 'You do not have access to cluster statistics', /permission on your account\.$/],
  ['', 'Memory statistics could not be read', /^The node did not answer\.$/],
  ['ODD', 'Memory statistics could not be read', /^ODD$/],
])('statistics refused with "%s"', (code, title, detail) => {
  expect(statsNote('Memory', new Error(code))).toEqual({ title, detail: expect.stringMatching(detail) })
})
