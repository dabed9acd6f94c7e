import { preview } from 'vite'
import { afterAll, it } from 'vitest'
import { launchBrowser } from '../../runtime/testing'
import { load } from '../support/figures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'

const ROWS = 5000

afterAll(cleanUp)

it('list page', async () => {
  const cluster = await startCluster(ownAddress())
  const pages = await preview({ preview: { host: 'localhost', port: 5244, strictPort: true }, logLevel: 'silent' })
  const { asDemo } = cluster
  const [blueprint] = await asDemo('blueprints/search', { term: { title: 'Order intake' } })
  for (let made = 0; made < ROWS; made += 100) {
    const titles = Array.from({ length: 100 }, (_, i) => `Order intake ${made + i}`)
    await Promise.all(titles.map((title) => asDemo('blueprints', { ...blueprint, title })))
  }

  const browser = await launchBrowser()
  const page = await browser.newPage({ viewport: { width: 1600, height: 1000 } })
  const address = `http://localhost:5244/${cluster.host}`
  await page.goto(`${address}/access_token/${await cluster.token()}`)
  await page.waitForURL((url) => !url.pathname.includes('access_token'))
  await page.goto(`${address}/blueprints?limit=${ROWS}`)
  await page.locator('.data-table .sparkline').first().waitFor()

  console.log(`${ROWS} rows loaded, load of the machine ${load()}`)
  for (const [name, { longest, elements }] of Object.entries(await page.evaluate(measureFrames))) {
    console.log(`${name}: longest frame ${longest.toFixed(1)} ms, ${elements} elements`)
  }
  await browser.close()
  await pages.close()
})

/**
 * Runs in the page: how long it works on each frame. Every gesture is made several times, and of each of its frames the
 * quickest counts: what else the machine does hits another frame each time.
 */
async function measureFrames() {
  const RUNS = 6
  const FRAMES = 60
  const area = document.querySelector('.content')!
  const search = document.querySelector<HTMLInputElement>('.search-box input')!
  const words = 'order intake 12 active:true order intake 12 active:true orde'
  const scrollTo = (top: number) => (area.scrollTop = top)
  const gestures: Record<string, (frame: number) => void> = {
    'wheel, a notch a frame': (frame) => scrollTo(frame * 120),
    'wheel, as fast as it turns': (frame) => scrollTo(frame * 700),
    'scroll bar': (frame) => scrollTo(area.scrollHeight * ((frame * 0.37) % 1)),
    typing(frame) {
      began = performance.now()
      search.value = words.slice(0, frame)
      search.dispatchEvent(new InputEvent('input', { bubbles: true }))
    },
  }

  let began = 0
  document.addEventListener('scroll', () => (began = performance.now()), true)
  const { port1, port2 } = new MessageChannel()
  port1.start()
  const painted = () =>
    new Promise<number>((done) =>
      requestAnimationFrame(() => {
        port1.addEventListener('message', () => done(performance.now() - began), { once: true })
        port2.postMessage(null)
      }),
    )

  const figures: Record<string, { longest: number; elements: number }> = {}
  for (const [name, move] of Object.entries(gestures)) {
    const quickest = Array<number>(FRAMES).fill(Infinity)
    let elements = 0
    for (let run = 0; run < RUNS; run++) {
      scrollTo(0)
      await new Promise((resolve) => setTimeout(resolve, 300))
      for (let frame = 0; frame < FRAMES; frame++) {
        move(frame + 1)
        quickest[frame] = Math.min(quickest[frame]!, await painted())
        elements = Math.max(elements, document.querySelectorAll('*').length)
      }
    }
    figures[name] = { longest: Math.max(...quickest), elements }
  }
  return figures
}
