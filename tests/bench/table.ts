import { loadavg } from 'node:os'
import { chromium } from 'playwright-core'
import { preview } from 'vite'
import { afterAll, it } from 'vitest'
import { createHand, noteFrames, type Place } from '../support/gestures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'

const ROWS = 5000
const MIDDLE: Place = [900, 600]
const executablePath = process.env.KELM_STUDIO_BROWSER ?? '/usr/bin/chromium'

afterAll(cleanUp)

it(`a list with ${ROWS} rows loaded`, async () => {
  const cluster = await startCluster(ownAddress())
  const pages = await preview({ preview: { host: 'localhost', port: 5244, strictPort: true }, logLevel: 'silent' })
  const asDemo = (path: string, body: object) => cluster.control('as', { user: 'demo', method: 'POST', path, body })
  const [blueprint] = await asDemo('blueprints/search', { term: { title: 'Order intake' } })
  for (let made = 0; made < ROWS; made += 100) {
    const titles = Array.from({ length: 100 }, (_, i) => `Order intake ${made + i}`)
    await Promise.all(titles.map((title) => asDemo('blueprints', { ...blueprint, title })))
  }

  const browser = await chromium.launch({ executablePath, chromiumSandbox: process.getuid?.() !== 0 })
  const context = await browser.newContext({ viewport: { width: 1600, height: 1000 } })
  await context.addInitScript(noteFrames)
  const page = await context.newPage()
  const hand = createHand(page, await context.newCDPSession(page))

  async function measure(name: string, send: (part: number) => Promise<unknown>): Promise<void> {
    await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline'] })
    const { worst, late } = await hand.watch(3000, send)
    const task = longestTask(await browser.stopTracing())
    const elements = await page.evaluate(() => document.querySelectorAll('*').length)
    const frames = `longest frame ${worst.toFixed(0)} ms, ${late.toFixed(1)} % late`
    console.log(`${name}: ${frames}, longest work ${task.toFixed(0)} ms, ${elements} elements`)
  }
  const wheel = (deltaY: number) => () => hand.mouse('mouseWheel', MIDDLE, { deltaX: 0, deltaY })

  const address = `http://localhost:5244/${cluster.host}`
  await page.goto(`${address}/access_token/${await cluster.token()}`)
  await page.waitForURL((url) => !url.pathname.includes('access_token'))
  await page.goto(`${address}/blueprints?limit=${ROWS}`)
  await page.locator('.data-table .row-title').first().waitFor()
  console.log(`Load of the machine: ${loadavg()[0]!.toFixed(1)}. Work is counted without the time that others took from it.`)
  await measure('wheel', wheel(120))
  await measure('wheel, as fast as it turns', wheel(700))
  await measure('scroll bar', (part) =>
    page.evaluate((part) => {
      const area = document.querySelector('.content')!
      area.scrollTop = area.scrollHeight * ((part * 37) % 1)
    }, part),
  )
  await page.keyboard.press('Control+K')
  const keys = [...'order intake active:tr']
  let step = 0
  await measure('typing', async () => step++ % 8 === 0 && page.keyboard.type(keys.shift() ?? ''))
  if (keys.length > 0) throw new Error('Not everything was typed')
  await browser.close()
  await pages.close()
})

/** The most milliseconds of processor time that the page itself needed at a stretch. */
function longestTask(trace: Buffer): number {
  const { traceEvents } = JSON.parse(trace.toString()) as {
    traceEvents: { name: string; pid: number; tid: number; tdur?: number; args: { name?: string } }[]
  }
  const main = traceEvents.filter(({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain')
  const ofPage = new Set(main.map(({ pid, tid }) => `${pid} ${tid}`))
  const tasks = traceEvents.filter(({ name, pid, tid }) => name === 'RunTask' && ofPage.has(`${pid} ${tid}`))
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur / 1000))
}
