import { ClusterSocket } from '#core/cluster/cluster-socket'
import { expect, test, vi } from 'vitest'
import { saveSettings } from './save'

test('a value that the cluster does not take is neither called saved nor sent without end', async () => {
  const stored = { cluster_name: 'Shop' }
  const request = vi.spyOn(ClusterSocket, 'request').mockResolvedValue(stored)
  await expect(saveSettings({ cluster_name: 'Store' }, stored, [])).rejects.toThrow('The cluster has not kept')
  expect(request.mock.calls.filter(([method]) => method === 'POST')).toHaveLength(2)
})
