import type { Page } from 'playwright-core'
import { afterAll, it } from 'vitest'
import { load, median } from '../support/figures'
import { noteFrames } from '../support/gestures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

const DEVICES = 300
const PER_SECOND = 20
const MINUTES = 10
const PAGES = ['devices', 'dashboard']
const HOME = '_system/homeassist'

declare global {
  interface Window {
    /** When the page showed each report, by its number. */
    shownReports: Record<number, number>
  }
}

afterAll(cleanUp)

/** Each report says another temperature, by which the page's text is found again. */
const device = (i: number, report = 0) => ({
  id: `zigbee-${i}`,
  native_id: `0x${i}`,
  name: `Sensor ${i}`,
  room: `Hall ${i % 20}`,
  adapter: 'zigbee',
  manufacturer: 'Nordlicht',
  model: 'Climate S3',
  type: 'sensor',
  adopted: true,
  available: i % 40 > 0,
  capabilities: ['temperature', 'humidity', 'battery'],
  state: { temperature: report, humidity: 40, battery: 8 + (i % 90) },
  last_seen: Math.floor(Date.now() / 1000),
})

it('devices that report all the time', { timeout: (MINUTES + 3) * 60_000 }, async () => {
  const cluster = await startCluster(ownAddress())
  const raw = JSON.stringify({ devices: Array.from({ length: DEVICES }, (_, i) => device(i)) })
  await cluster.control('fail', { method: 'GET', path: `${HOME}/devices`, raw })
  const { openWindow } = await startWindows(cluster)

  async function open(route: string) {
    const page = await openWindow('demo', 'home')
    await page.setViewportSize({ width: 1600, height: 1000 })
    await page.addInitScript(noteFrames)
    await page.addInitScript(noteReports)
    await page.goto(page.url().replace(/home$/, `home-automation/${route}`))
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
    return { route, page, devtools }
  }
  const windows = await Promise.all(PAGES.map(open))
  /** `worked`: the processor time of the page's main thread, which says the same on a busy machine. */
  async function figures({ devtools }: (typeof windows)[number]): Promise<{ memory: number; worked: number }> {
    await devtools.send('HeapProfiler.collectGarbage')
    const { metrics } = await devtools.send('Performance.getMetrics')
    const figure = (wanted: string) => metrics.find(({ name }) => name === wanted)!.value
    return { memory: figure('JSHeapUsedSize') / 2 ** 20, worked: figure('TaskDuration') * 1000 }
  }

  const sent: number[] = []
  async function report(seconds: number): Promise<void> {
    const from = performance.now()
    for (let i = 0; i < seconds * PER_SECOND; i++) {
      await new Promise((resolve) => setTimeout(resolve, from + (i * 1000) / PER_SECOND - performance.now()))
      const n = sent.push(Date.now())
      const at = Math.floor(Date.now() / 1000)
      const message = { device: device((n * 7) % DEVICES, n), capability: 'temperature', value: n, changed: true, at }
      const item = { channel_id: 'homeassistdevices:updates:all', event: 'homeassist_device', message }
      // The connection may have been closed while nothing was sent.
      await cluster.control('broadcast', item).catch(() => cluster.control('broadcast', item))
    }
  }
  const shown = ({ page }: { page: Page }) => page.evaluate(() => window.shownReports)

  // The feed is full, and all code has run, before anything counts.
  await report(30)
  const first = sent.length
  const before = await Promise.all(windows.map(figures))
  const from = await Promise.all(windows.map(({ page }) => page.evaluate(() => performance.now())))
  await report(MINUTES * 60)

  console.log(`${DEVICES} devices, ${PER_SECOND} reports a second for ${MINUTES} minutes, load ${load()}`)
  for (const [i, opened] of windows.entries()) {
    const times = await opened.page.evaluate((from) => window.benchFrames.filter((time) => time >= from), from[i]!)
    const frames = times.slice(1).map((time, index) => time - times[index]!)
    const reports = await shown(opened)
    const delays = sent.flatMap((time, index) =>
      index >= first && reports[index + 1] ? [reports[index + 1]! - time] : [],
    )
    const after = await figures(opened)
    console.log(
      `${opened.route}: on screen after ${median(delays)} ms, at most ${Math.max(...delays)} ms (${delays.length} of ` +
        `${sent.length - first} seen); longest frame ${Math.max(...frames).toFixed()} ms, ` +
        `${frames.filter((took) => took > 50).length} of ${frames.length} over 50 ms; the main thread works ` +
        `${((after.worked - before[i]!.worked) / (sent.length - first)).toFixed(1)} ms for each report; ` +
        `memory ${before[i]!.memory.toFixed(1)} MB before, ${after.memory.toFixed(1)} MB after`,
    )
  }
})

/** Runs in the page: notes in which frame each report is drawn. */
function noteReports(): void {
  window.shownReports = {}
  const note = (text: string) => {
    const report = /(\d+)\.0 °C/.exec(text)?.[1]
    if (report) requestAnimationFrame(() => (window.shownReports[Number(report)] ??= Date.now()))
  }
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      if (target instanceof Text) note(target.data)
      for (const node of addedNodes) note(node.textContent ?? '')
    }
  }).observe(document, { subtree: true, childList: true, characterData: true })
}
