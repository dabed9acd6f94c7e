import { afterAll, it } from 'vitest'
import { load } from '../support/figures'
import { noteFrames } from '../support/gestures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

const IN_VIEW = 2000
const PER_SECOND = 500
const MINUTE_MS = 60_000
const PACE_MS = 20

afterAll(cleanUp)

it('live logs', async () => {
  const cluster = await startCluster(ownAddress())
  const { openWindow } = await startWindows(cluster)
  const page = await openWindow('demo', 'live-logs')
  await page.setViewportSize({ width: 1600, height: 1000 })
  await page.addInitScript(noteFrames)
  await page.reload()
  await page.getByText('connected', { exact: true }).waitFor()
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })

  let written = 0
  const write = (count: number) =>
    cluster.control('log', {
      lines: Array.from({ length: count }, () => {
        const level = ['debug', 'info', 'info', 'warn', 'error'][++written % 5]
        return [level, 'BP Run', `Order intake: line ${written} of order ${written * 7919} took ${written % 97} ms`]
      }),
    })
  // Requests write lines of their own, so this line needn't be the last one.
  const arrived = () => page.locator('.line', { hasText: `line ${written} ` }).waitFor({ state: 'attached' })

  /** `worked`: the processor time of the page's main thread, which says the same on a busy machine. */
  async function figures(): Promise<{ heap: number; nodes: number; worked: number }> {
    await devtools.send('HeapProfiler.collectGarbage')
    const { metrics } = await devtools.send('Performance.getMetrics')
    const figure = (wanted: string) => metrics.find(({ name }) => name === wanted)!.value
    return { heap: figure('JSHeapUsedSize') / 2 ** 20, nodes: figure('Nodes'), worked: figure('TaskDuration') * 1000 }
  }

  await write(IN_VIEW)
  await arrived()
  const before = await figures()
  const from = await page.evaluate(() => performance.now())
  const began = performance.now()
  const first = written
  while (performance.now() - began < MINUTE_MS) {
    const due = Math.floor(((performance.now() - began) * PER_SECOND) / 1000) - (written - first)
    if (due > 0) await write(due)
    await new Promise((resolve) => setTimeout(resolve, PACE_MS))
  }
  await arrived()
  const took = performance.now() - began
  const times = await page.evaluate((from) => window.benchFrames.filter((time) => time >= from), from)
  const frames = times.slice(1).map((time, index) => time - times[index]!)
  const after = await figures()

  const rate = ((written - first) / MINUTE_MS) * 1000
  const late = frames.filter((frame) => frame > 50).length
  console.log(`live logs, ${rate.toFixed()} lines a second for a minute, ${IN_VIEW} in view, load ${load()}`)
  console.log(`longest frame ${Math.max(...frames).toFixed()} ms, ${late} of ${frames.length} over 50 ms`)
  console.log(`the main thread works ${((100 * (after.worked - before.worked)) / took).toFixed()} % of the time`)
  console.log(
    `memory ${before.heap.toFixed(1)} MB before, ${after.heap.toFixed(1)} MB after; ` +
      `${before.nodes} nodes before, ${after.nodes} after`,
  )
})
