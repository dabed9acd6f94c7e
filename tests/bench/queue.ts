import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, it } from 'vitest'
import type { Job } from '../../packages/dev-cluster/resources/queue'
import { createStore } from '../../packages/dev-cluster/store'
import { load, longestTasks } from '../support/figures'
import { cleanUp, newDataDir, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

const JOBS = 2000
const [ROUNDS, ROUND_MS] = [4, 15_000]

afterAll(cleanUp)

/** A file as the cluster keeps it, with so many jobs in each of the page's lists. */
function keptJobs(): string {
  const store = createStore({ seed: 'bench' })
  const jobs = store.collection<Job>('queue')
  const input = { auth: { access_token: '1-none' }, order: 20_418, note: 'spade, '.repeat(80) }
  for (const state of ['executing', 'failed', 'scheduled', 'executed'] as const) {
    for (let i = 0; i < JOBS; i++) {
      jobs.seed({
        state,
        service: 'blueprints',
        request: 'run-function',
        from: 'blueprint',
        created_by_host: 'node-1',
        run_on: store.ago(i),
        running_time: i,
        running: state === 'executing',
        claimed: true,
        metadata: { queue_title: `Mail an order confirmation ${i}` },
        raw_payload: JSON.stringify(input),
      })
    }
  }
  const file = join(newDataDir(), 'cluster.json')
  writeFileSync(file, JSON.stringify({ localhost: store.snapshot() }))
  return file
}

it.each([100, JOBS])('the queue page while it polls, %i rows of each list', async (rows) => {
  const cluster = await startCluster(ownAddress(), { keep: keptJobs() })
  const { openWindow } = await startWindows(cluster)
  const page = await openWindow('demo', `queue/overview?limit=${rows}`)
  await page.setViewportSize({ width: 1600, height: 1000 })
  await page.getByText('2.000 results').nth(3).waitFor()
  const browser = page.context().browser()!
  const devtools = await page.context().newCDPSession(page)

  async function memory(): Promise<string> {
    await devtools.send('HeapProfiler.collectGarbage')
    return `${((await devtools.send('Runtime.getHeapUsage')).usedSize / 2 ** 20).toFixed(1)} MB`
  }
  console.log(`queue page, ${JOBS} jobs in each list, ${rows} of them read: ${await memory()}`)
  for (let round = 1; round <= ROUNDS; round++) {
    await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline'] })
    await page.waitForTimeout(ROUND_MS)
    const longest = longestTasks(await browser.stopTracing())
    const figures = longest.slice(0, 5).map((ms) => ms.toFixed())
    console.log(
      `${(ROUND_MS * round) / 1000} s: longest tasks ${figures.join(', ')} ms, ${await memory()}, load ${load()}`,
    )
  }
  await cluster.stop()
})
