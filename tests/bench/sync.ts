import { afterAll, it } from 'vitest'
import { load } from '../support/figures'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from '../support/studio'

const BLUEPRINTS = 1000
const TITLES = ['Order intake', 'Invoice mail', 'Stock sync', 'Shared functions']

afterAll(cleanUp)

it('the bridge during a first sync', async () => {
  const cluster = await startCluster(ownAddress())
  const guids = await Promise.all(TITLES.map(cluster.guidOf))
  for (let made = 0; made < BLUEPRINTS; made++) {
    await cluster.control('clone', { guid: guids[made % guids.length], blocks: 10 + (made % 80) })
  }
  const studio = await startStudio(newDataDir())
  const page = await studio.open(cluster, 'users/overview')
  const isRunning = () => page.evaluate(async (host) => (await kelmDesktop!.syncStatus(host)).total > 0, cluster.host)
  await until(isRunning)
  const during = await page.evaluate(measure, { host: cluster.host, most: Infinity })
  const { done, total } = during.status
  console.log(
    `bridge while ${done} of ${total} blueprints are synced, ${during.seconds.toFixed()} s: ${sum(during.trips)}`,
  )
  const after = await page.evaluate(measure, { host: cluster.host, most: 2000 })
  console.log(`bridge after that: ${sum(after.trips)}, load ${load()}`)
})

function sum(trips: number[]): string {
  const within = (share: number) => trips[Math.floor(trips.length * share)]!.toFixed(1)
  return `median ${within(0.5)} ms, 95 % within ${within(0.95)} ms, 99 % within ${within(0.99)} ms`
}

/** Runs in the page: how long the host takes to answer, again and again until the sync is over. */
async function measure({ host, most }: { host: string; most: number }) {
  const began = performance.now()
  const trips: number[] = []
  for (;;) {
    const asked = performance.now()
    const status = await kelmDesktop!.syncStatus(host)
    trips.push(performance.now() - asked)
    if (most === Infinity ? status.state !== 'running' : trips.length === most) {
      return { status, seconds: (performance.now() - began) / 1000, trips: trips.toSorted((a, b) => a - b) }
    }
    // Asked without a pause, the bridge would measure itself.
    await new Promise((resolve) => setTimeout(resolve, 5))
  }
}
