import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { afterEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { useBlueprintTitles } from './late-texts'

const scope = effectScope()
afterEach(() => scope.stop())
const settle = () => new Promise((resolve) => setTimeout(resolve))

it('titles come after their rows, each is asked for once, and a failed question again when the cluster is back', async () => {
  const request = vi.spyOn(ClusterSocket, 'request')
  const guids = shallowRef(['a', 'a', ''])
  request.mockResolvedValueOnce([{ _meta: { guid: 'a' }, title: 'Orders' }])
  const titleOf = scope.run(() => useBlueprintTitles(() => guids.value))!
  expect(titleOf('a')).toBe('')
  await settle()
  expect(titleOf('a')).toBe('Orders')

  request.mockRejectedValueOnce(new Error('INTERNAL_ERROR'))
  guids.value = ['a', 'b']
  await settle()
  expect(request.mock.lastCall?.[2]?.body).toMatchObject({
    bool: { must: [{ terms: { '_meta.guid.keyword': ['b'] } }] },
    limit: -1,
  })
  expect(titleOf('b')).toBe('b')

  request.mockResolvedValueOnce([{ _meta: { guid: 'b' }, title: 'Stock' }])
  eventhub.emit('site:online')
  await settle()
  expect([titleOf('a'), titleOf('b'), request.mock.calls.length]).toEqual(['Orders', 'Stock', 3])
})
