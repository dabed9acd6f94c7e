import { preview } from 'vite'
import { afterAll, it } from 'vitest'
import { launchBrowser } from '../../runtime/testing'
import { load, median } from '../support/figures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'

const HOSTS = Array.from({ length: 20 }, (_, i) => `node-${i + 1}`)
const MINUTES = 12

declare global {
  interface Window {
    /** The calls that wait for the next whole minute. */
    atMinute: (() => void)[]
    /** The number of whole minutes that have come. */
    minute: number
  }
}

/** One thing that a thread did: times in microseconds, `tdur` without the waiting for a processor. */
interface TraceEvent {
  name: string
  pid: number
  tid: number
  ts: number
  tdur?: number
}

afterAll(cleanUp)

it('node usage', async () => {
  const cluster = await startCluster(ownAddress())
  const pages = await preview({ preview: { host: 'localhost', port: 5245, strictPort: true }, logLevel: 'silent' })
  const browser = await launchBrowser()
  // Tall enough at first for all charts to be seen, and so to be read.
  const page = await browser.newPage({ viewport: { width: 1600, height: 3000 } })
  const address = `http://localhost:5245/${cluster.host}`
  await page.goto(`${address}/access_token/${await cluster.token()}`)
  await page.waitForURL((url) => !url.pathname.includes('access_token'))

  // The cluster has few nodes, so the others answer as the first does.
  const [node] = await cluster.asDemo('_system/nodes', {}, 'GET')
  await page.route('**/_system/nodes', (route) => route.fulfill({ json: HOSTS.map((host) => ({ ...node, host })) }))
  await page.route('**/cluster_stats_labels/day', (route) => route.fulfill({ json: HOSTS }))
  await page.addInitScript(playMinutes, { host: node.host, minutes: MINUTES })
  await page.goto(`${address}/node-usage`)
  await page
    .locator('.sheet .chart svg')
    .nth(HOSTS.length * 4 - 1)
    .waitFor()
  await page.setViewportSize({ width: 1600, height: 1000 })
  await page.locator('.sheet').first().scrollIntoViewIfNeeded()

  await page.unrouteAll()

  const frames: number[] = []
  for (let minute = 1; minute <= MINUTES; minute++) {
    await browser.startTracing(page, { categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'] })
    await page.evaluate(redrawAll, HOSTS.length * 2)
    const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: TraceEvent[] }
    frames.push(longestFrame(traceEvents))
  }
  const [best, middle, worst] = [Math.min(...frames), median(frames), Math.max(...frames)].map((ms) => ms.toFixed(1))
  console.log(
    `${HOSTS.length * 2} charts at a whole minute: longest frame ${middle} ms (${best} to ${worst}), load ${load()}`,
  )
  await browser.close()
  await pages.close()
})

/** Runs in the page, before its own scripts: a whole minute comes when `redrawAll` says so. */
function playMinutes({ host, minutes }: { host: string; minutes: number }): void {
  const { fetch, setTimeout } = window
  const { now } = Date
  // Ten past the hour, so that no whole hour is near.
  const shift = 600_000 - (now() % 3_600_000)
  Date.now = () => now() + shift
  window.atMinute = []
  window.minute = 0
  window.setTimeout = ((call: () => void, wait = 0) => {
    const isForMinute = wait > 0 && wait < (minutes + 2) * 60_000 && (Date.now() + wait + 5) % 60_000 < 10
    return isForMinute ? window.atMinute.push(call) : setTimeout(call, wait)
  }) as typeof setTimeout
  window.fetch = (address, request) => {
    if (!String(address).includes('cluster_stats_series')) return fetch(address, request)
    const { from, to, ...body } = JSON.parse(request!.body as string)
    const past = (60 + minutes - window.minute) * 60
    const asked = { ...body, from: from - past, to: to - past, match_labels: { host } }
    return fetch(address, { ...request, body: JSON.stringify(asked) })
  }
}

/** Runs in the page, until so many charts have been drawn again and are painted. It asks for every frame. */
async function redrawAll(charts: number): Promise<void> {
  const drawn = new Set<Element | null>()
  const changes = new MutationObserver((records) => {
    for (const { target } of records) drawn.add((target as Element).closest('.chart'))
  })
  changes.observe(document.querySelector('.body')!, { attributeFilter: ['d'], subtree: true })
  const frame = () => new Promise(requestAnimationFrame)
  await frame()
  window.minute++
  for (const call of window.atMinute.splice(0)) setTimeout(call)
  while (drawn.size < charts) await frame()
  await frame()
  await frame()
  changes.disconnect()
}

/** The longest work of the page's main thread from one frame to the next, in milliseconds. */
function longestFrame(events: readonly TraceEvent[]): number {
  const { pid, tid } = events.find(({ name }) => name === 'FireAnimationFrame')!
  const own = events.filter((event) => event.pid === pid && event.tid === tid).toSorted((a, b) => a.ts - b.ts)
  const frames: number[] = []
  for (const { name, tdur = 0 } of own) {
    if (name === 'RunTask' && frames.length > 0) frames.push(frames.pop()! + tdur / 1000)
    if (name === 'FireAnimationFrame') frames.push(0)
  }
  return Math.max(...frames)
}
