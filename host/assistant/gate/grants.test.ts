import { expect, test } from 'vitest'
import { createGrants } from './grants'

test('an engine calls with the newest token of its own conversation alone', () => {
  const grants = createGrants()
  const [old, token, other] = [grants.issue('1', 'a'), grants.issue('1', 'a'), grants.issue('2', 'a')]
  expect(token).toMatch(/^[0-9a-f]{64}$/)
  expect(grants.resolve(token)).toEqual({ conversation: '1', cluster: 'a' })
  for (const wrong of [old, '', null, token.toUpperCase() + 'x', token.slice(1)])
    expect(grants.resolve(wrong)).toBeNull()
  expect([grants.revoke('1'), grants.revoke('1'), grants.resolve(token), grants.count()]).toEqual([
    true,
    false,
    null,
    1,
  ])
  grants.revokeCluster('a')
  expect(grants.resolve(other)).toBeNull()
})
