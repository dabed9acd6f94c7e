import type { Frame } from 'playwright-core'
import { afterAll, it } from 'vitest'
import { load, median } from '../support/figures'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from '../support/studio'

const RUNS = 20

afterAll(cleanUp)

it('going back to a cluster in the Assistant window', async () => {
  const clusters = [
    await startCluster(ownAddress()),
    // With the same seed it would give the same tokens.
    await startCluster(ownAddress().replace('127.', '127.1'), { seed: 'other' }),
  ]
  const studio = await startStudio(newDataDir())
  const pages: Frame[] = []
  for (const cluster of clusters) {
    const own = await studio.open(cluster, 'home')
    await until(() => own.evaluate((host) => kelmDesktop!.assistantOpenWindow(host), cluster.host))
    const page = await studio.frame(`/${cluster.host}/assistant`)
    await page.getByRole('heading', { name: 'Assistant' }).waitFor({ state: 'attached' })
    await page.evaluate(() => kelmDesktop!.assistantViewReady())
    pages.push(page)
  }

  const times: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const [from, to] = run % 2 ? pages : pages.toReversed()
    const painted = to!.evaluate(async () => {
      await new Promise<void>((shown) => kelmDesktop!.onAssistantViewShown(shown))
      await new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
      return Date.now()
    })
    const pressed = await from!.evaluate(
      (host) => {
        const now = Date.now()
        void kelmDesktop!.assistantSwitch(host, 'conv-11112222')
        return now
      },
      clusters[run % 2 ? 1 : 0]!.host,
    )
    times.push((await painted) - pressed)
    await new Promise((resolve) => setTimeout(resolve, 300))
  }
  console.log(`press to picture: median ${median(times)} ms, worst ${Math.max(...times)} ms, load ${load()}`)
})
