import { Auth } from '#core/session/auth'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createCluster } from '../../../../packages/dev-cluster/server'
import { ask, play, tokenFor } from '../../../../packages/dev-cluster/test-client'
import { createBlocks } from '../../ground/blocks'
import { createLifetime } from '#core/events/lifetime'
import type { ActionRecord } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { createFiles } from './files'

const HOST = '127.0.32.2'
const server = createCluster({ address: HOST, quiet: true })

beforeAll(async () => {
  await server.start()
  ClusterRest.customHost = HOST
})
afterAll(() => server.stop())

test('files that the cluster took, refused, and never answered for', { timeout: 15_000 }, async () => {
  vi.spyOn(Auth, 'tokenFor').mockReturnValue(await tokenFor(server.url))
  const blocks = createBlocks()
  blocks.put([block('files', { assets: [{ name: 'older.pdf' }] })])
  const updateActionWithData = (changed: ActionRecord) => (blocks.put([changed]), true)
  const lifetime = createLifetime()
  const { handleFiles } = createFiles({ blocks, mayEdit: () => true, drafts: { updateActionWithData }, lifetime })
  const names = () => (blocks.records.get('files')!.assets as { name: string }[]).map(({ name }) => name)

  await play(server.url, 'fail', { method: 'POST', path: '_system/assets/stream', times: 1, delay: 60_000 })
  const slow = handleFiles('files', [new File(['x'], 'slow.csv')])
  const calls = async () => (await ask(server.url, 'GET', '/dev/calls')).body.calls
  // Else another file would be the slow one.
  await vi.waitFor(async () => expect(await calls()).toHaveLength(1))
  expect(names()).toEqual(['older.pdf'])

  const prices = new File(['a,b'], 'prices & more.csv', { type: 'text/csv' })
  await handleFiles('files', [prices, new File(['x'], 'setup.exe')])
  expect(blocks.records.get('files')!.assets).toEqual([
    { type: 'text/csv', name: 'prices & more.csv', assets_guid: expect.any(String) },
    { name: 'setup.exe: FILE_TYPE_NOT_ALLOWED' },
  ])
  lifetime.dispose()
  await slow
  expect(names()).toHaveLength(2)
})

test('one upload without an answer does not hold back the others', async () => {
  vi.useFakeTimers()
  const blocks = createBlocks()
  blocks.put([block('files')])
  const { handleFiles } = createFiles({
    blocks,
    mayEdit: () => true,
    lifetime: createLifetime(),
    drafts: { updateActionWithData: (changed) => (blocks.put([changed]), true) },
    upload: (_, { name }) => (name === 'never' ? new Promise(() => {}) : Promise.resolve({ name })),
  })
  void handleFiles(
    'files',
    ['never', 'one', 'two'].map((name) => new File([], name)),
  )
  await vi.advanceTimersByTimeAsync(5000)
  expect(blocks.records.get('files')!.assets).toEqual([{ name: 'one' }, { name: 'two' }])
  vi.useRealTimers()
})
