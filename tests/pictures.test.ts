import { afterAll, expect, it } from 'vitest'
import { startRenders } from './support/renders'
import { cleanUp, ownAddress, startCluster } from './support/studio'

afterAll(cleanUp)

it('a cached blueprint is pictured without a window on the screen, and without its cluster', async () => {
  const cluster = await startCluster(ownAddress())
  const { keep, render, runtime } = await startRenders(cluster)
  const guid = await keep('Order intake')
  const online = await render(guid)
  expect(online).toMatchObject({ title: 'Order intake', width: 1600, height: 1000 })
  // A picture of one colour alone takes a few kilobytes.
  expect(online.data.length).toBeGreaterThan(60_000)

  await cluster.stop()
  const offline = await render(guid)
  expect(offline.data.length).toBeGreaterThan(60_000)
  expect(runtime.windows.all()).toEqual([])
})
