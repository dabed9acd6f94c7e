import type { Page } from 'playwright-core'
import { afterAll, beforeAll, it } from 'vitest'
import { load } from '../support/figures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

const ENDPOINTS = 1000
const COUNTRIES = ['nl', 'de', 'be', 'fr', 'gb', 'us', 'ca', 'br', 'in', 'jp', 'au', 'sg', 'no', 'se', 'pl', 'es', 'it']

let open: (route: string) => Promise<Page>

beforeAll(async () => {
  const cluster = await startCluster(ownAddress(), { quiet: true })
  const windows = await startWindows(cluster)
  open = async (route) => {
    const page = await windows.openWindow('demo', 'home')
    await page.setViewportSize({ width: 1600, height: 1000 })
    await page.routeWebSocket(/./, (socket) => {
      const server = socket.connectToServer()
      socket.onMessage((message) => {
        const { uri, requestid } = JSON.parse(String(message))
        if (uri !== '/api/v1/apihistory/search') return server.send(message)
        return socket.send(JSON.stringify({ requestid, code: 200, result: { hits: ENDPOINTS, results: requests() } }))
      })
    })
    await page.goto(new URL(`/${cluster.host}/${route}`, page.url()).href)
    return page
  }
})
afterAll(cleanUp)

/** Requests in the log, each to another endpoint. */
const requests = () =>
  Array.from({ length: ENDPOINTS }, (_, i) => ({
    method: i % 3 ? 'get' : 'post',
    uri: `/1/api/orders/${i}/lines`,
    status_code: 200,
    duration: i,
    ip_country: COUNTRIES[i % COUNTRIES.length],
    _meta: { created: Date.now() / 1000 - 80 * i },
  }))

it('filter of the traffic insights', async () => {
  const page = await open('traffic/insights')
  await page.getByText('/orders/0/lines').waitFor()
  const { longest, missed, elements } = await page.evaluate(typeWords)
  console.log(`insights, ${ENDPOINTS} endpoints, load ${load()}`)
  console.log(`letter to picture: longest ${longest.toFixed(1)} ms, ${missed} not in the next frame`)
  console.log(`at most ${elements} elements`)
})

/** Runs in the page. Of each letter the quickest run counts: what else the machine does hits another one each time. */
async function typeWords() {
  const RUNS = 8
  const WORDS = ['orders/12', 'lines', 'nothing like it', 'post']
  const field = document.querySelector<HTMLInputElement>('.table-bar input')!
  const shown = () => document.querySelector('.table-bar .count')!.textContent
  const nextFrame = () => new Promise<string | null>((done) => requestAnimationFrame(() => done(shown())))
  const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
  const quickest: number[] = []
  let [missed, elements] = [0, 0]
  for (let run = 0; run < RUNS; run++) {
    const texts = WORDS.flatMap((word) => [...word].map((_, end) => word.slice(0, end + 1)))
    for (const [step, text] of texts.entries()) {
      await painted()
      const start = performance.now()
      field.value = text
      field.dispatchEvent(new InputEvent('input', { bubbles: true }))
      const inNextFrame = await nextFrame()
      await new Promise((done) => setTimeout(done))
      quickest[step] = Math.min(quickest[step] ?? Infinity, performance.now() - start)
      elements = Math.max(elements, document.querySelectorAll('*').length)
      await painted()
      if (inNextFrame !== shown()) missed++
    }
  }
  return { longest: Math.max(...quickest), missed, elements }
}

it('map of the world', async () => {
  const page = await open('traffic/map')
  await page.locator('.map .heat').first().waitFor({ state: 'attached' })
  const frames = await page.evaluate(moveMap)
  console.log(`map, load ${load()}`)
  for (const [name, longest] of Object.entries(frames)) console.log(`${name}: longest frame ${longest.toFixed(1)} ms`)
})

/** Runs in the page: one event a frame. As above, of each frame the quickest run counts. */
async function moveMap() {
  const RUNS = 10
  const NOTCHES = 18
  const map = document.querySelector('.map > svg')!
  const { left, top, width, height } = map.getBoundingClientRect()
  const frame = () => new Promise<number>((done) => requestAnimationFrame(done))
  /** Swings around a coast with many islands. */
  function send(Kind: typeof PointerEvent | typeof WheelEvent, type: string, part: number, deltaY = 0): void {
    const clientX = left + width * (0.69 + 0.1 * Math.sin(part * 2 * Math.PI))
    const clientY = top + height * (0.58 + 0.1 * Math.sin(part * 4 * Math.PI))
    map.dispatchEvent(new Kind(type, { clientX, clientY, deltaY, bubbles: true, cancelable: true }))
  }
  const drag = (part: number) => send(PointerEvent, 'pointermove', part)
  const gestures: [name: string, steps: number, move: (part: number) => void][] = [
    ['drag at zoom 1', 60, drag],
    ['wheel from 1 to 20', NOTCHES, () => send(WheelEvent, 'wheel', 0, -1)],
    ['drag at zoom 20', 60, drag],
    ['wheel from 20 to 1', NOTCHES, () => send(WheelEvent, 'wheel', 0, 1)],
  ]
  const quickest = new Map(gestures.map(([name, steps]) => [name, Array<number>(steps).fill(Infinity)]))
  for (let run = 0; run < RUNS; run++) {
    for (const [name, steps, move] of gestures) {
      const times = quickest.get(name)!
      send(PointerEvent, 'pointerdown', 0)
      let before = await frame()
      for (let step = 0; step < steps; step++) {
        move((step + 1) / steps)
        const now = await frame()
        times[step] = Math.min(times[step]!, now - before)
        before = now
      }
      send(PointerEvent, 'pointerup', 0)
      await new Promise((done) => setTimeout(done, 200))
    }
  }
  return Object.fromEntries([...quickest].map(([name, times]) => [name, Math.max(...times)]))
}
