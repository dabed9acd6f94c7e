import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio } from './support/studio'

afterAll(cleanUp)

it('a blueprint that nobody ever opened opens without its cluster', { timeout: 120_000 }, async () => {
  const cluster = await startCluster(ownAddress())
  const data = newDataDir()
  const studio = await startStudio(data)
  const { host } = cluster
  const page = await studio.open(cluster, 'blueprints')
  await page.getByRole('link', { name: 'Invoice mail' }).waitFor()
  const listed: unknown[] = await cluster.asDemo('blueprints/search', { limit: -1 })
  const copies = () => readdirSync(join(data, 'clusters', host, 'cache/flows'))
  const isSynced = () =>
    page.evaluate(async (host) => {
      const { state, total } = await kelmDesktop!.syncStatus(host)
      return state === 'idle' && total > 0
    }, host)
  await expect.poll(isSynced, { timeout: 60_000 }).toBe(true)
  expect(copies()).toHaveLength(listed.length)
  await expect.poll(() => page.evaluate(countTypes, `action-types-db-${host}`), { timeout: 20_000 }).toBeGreaterThan(0)

  await cluster.stop()
  await page.getByRole('button', { name: 'Work offline' }).click()
  await page.getByRole('link', { name: 'Invoice mail' }).click()
  await page.getByText('Offline: showing the last version').waitFor()
  await page.locator('.item.value_default textarea').waitFor()
})

/** Runs in the page: how many block types it keeps for the time without the cluster. */
async function countTypes(database: string): Promise<number> {
  // Opening a database that isn't there would make it, and empty.
  if (!(await indexedDB.databases()).some(({ name }) => name === database)) return 0
  return new Promise((resolve) => {
    const opening = indexedDB.open(database)
    opening.onsuccess = () => {
      const counting = opening.result.transaction('actionTypes').objectStore('actionTypes').count()
      counting.onsuccess = () => resolve(counting.result)
    }
  })
}
