import { loadavg } from 'node:os'
import { chromium, type Browser } from 'playwright-core'
import { afterAll, it, vi } from 'vitest'
import { preview } from 'vite'
import { cleanUp, startCluster } from '../support/studio'
import { createHand, noteFrames, type Place, type Smoothness } from '../support/gestures'

const SIZES = [200, 1000, 2000, 5000]
const RUNS = 3
const WINDOW = { width: 1600, height: 1000 }
/** The canvas begins below the header. */
const HEAD = 60
const CENTRE: Place = [WINDOW.width / 2, HEAD + (WINDOW.height - HEAD) / 2]
const executablePath = process.env.KELM_STUDIO_BROWSER ?? '/usr/bin/chromium'

interface Block {
  _meta: { guid: string }
  type: string
  position: [top: number, left: number]
  in_pins?: unknown[]
  out_pins?: unknown[]
  unsaved?: Partial<Block>
}
interface Figures extends Record<'pan' | 'zoom out' | 'zoom in' | 'drag one' | 'drag 200', Smoothness> {
  open: number
  memory: number
}

afterAll(cleanUp)

it('blueprint editor', async () => {
  const cluster = await startCluster('127.0.0.43')
  const pages = await preview({ preview: { host: 'localhost', port: 5243, strictPort: true }, logLevel: 'silent' })
  const asDemo = (path: string, body: object) => cluster.control('as', { user: 'demo', method: 'POST', path, body })
  const [{ _meta: original }] = await asDemo('blueprints/search', { term: { title: 'Load test 2000' } })

  async function measure(browser: Browser, size: number): Promise<Figures> {
    const { _meta: { guid } } = await cluster.control('clone', { guid: original.guid, blocks: size })
    const blocks: Block[] = await asDemo('blueprintactions/search', { term: { blueprint_guid: guid }, limit: size })
    const hub = busiestInTheMiddle(blocks)
    const context = await browser.newContext({ viewport: WINDOW })
    await context.addInitScript(noteFrames)
    const page = await context.newPage()
    const devtools = await context.newCDPSession(page)
    const hand = createHand(page, devtools)
    const address = `http://localhost:5243/${cluster.host}`
    await page.goto(`${address}/access_token/${await cluster.token()}`)
    await page.waitForURL((url) => !url.pathname.includes('access_token'))

    /** Opens the blueprint with the title of the busiest block in the middle; answers how long that took. */
    async function open(zoom: number): Promise<number> {
      const [x, y] = [hub.position[1] + 60 - WINDOW.width / 2 / zoom, hub.position[0] + 20 - (WINDOW.height - HEAD) / 2 / zoom]
      const view = `position.blueprintOffsetX=${x}&position.blueprintOffsetY=${y}&position.zoomScale=${zoom}`
      const rest = ['zoomOriginX', 'zoomOriginY', 'zoomOffsetX', 'zoomOffsetY', 'lastZoomX', 'lastZoomY', 'xBlueprint', 'yBlueprint']
      const seen = blocks.flatMap(({ _meta, position: [top, left] }) => {
        const isSeen = left > x && top > y && left < x + WINDOW.width / zoom && top < y + (WINDOW.height - HEAD) / zoom
        return isSeen ? _meta.guid : []
      })
      await page.goto(`${address}/blueprints/view/${guid}?${view}${rest.map((name) => `&position.${name}=0`).join('')}`, { waitUntil: 'commit' })
      const isDrawn = (guids: string[]) => guids.every((guid) => document.querySelector(`.blueprint-template > [bp-action-guid="${guid}"]`))
      if (zoom >= 0.35) await page.waitForFunction(isDrawn, seen)
      else await page.waitForFunction(() => document.querySelector('.editor-head') && !document.querySelector('.loading-blueprint'))
      const answered = page.evaluate(() => new Promise<number>((done) => addEventListener('mousemove', () => done(performance.now()), { once: true })))
      await hand.mouse('mouseMoved', [CENTRE[0], HEAD + 5])
      await hand.mouse('mouseMoved', [CENTRE[0] + 1, HEAD + 5])
      return answered
    }

    const figures = { open: await open(0.5) } as Figures
    await hand.settle()
    await devtools.send('HeapProfiler.collectGarbage')
    await devtools.send('Performance.enable')
    const { metrics } = await devtools.send('Performance.getMetrics')
    figures.memory = metrics.find(({ name }) => name === 'JSHeapUsedSize')!.value / 2 ** 20

    const bare = await page.evaluate(([x, y]) => {
      for (let far = 0; far < 600; far += 7)
        for (const place of [[x - far, y], [x + far, y], [x, y - far], [x, y + far]] as const)
          if (document.elementFromPoint(...place)?.matches('.main-print, .blueprint-template')) return place
      throw new Error('There is no bare canvas')
    }, CENTRE)
    figures.pan = await hand.swing(3000, bare, [500, 300])

    await open(1)
    await hand.settle()
    figures['zoom out'] = await hand.zoom(1500, CENTRE, 0.05)
    figures['zoom in'] = await hand.zoom(1500, CENTRE, 20)

    async function drag(): Promise<Smoothness> {
      const frames = await hand.swing(1500, CENTRE, [300, 200])
      // The draft is written a moment after the release.
      hub.position = await vi.waitFor(async () => {
        const [{ position, unsaved }] = await asDemo('blueprintactions/search', { term: { '_meta.guid': hub._meta.guid } })
        const now = unsaved?.position ?? position
        if (String(now) === String(hub.position)) throw new Error('The drag moved nothing')
        return now
      }, 10_000)
      return frames
    }
    await open(0.5)
    figures['drag one'] = await drag()

    await open(0.12)
    const [width, height] = bandAround(hub, blocks, 200).map((size) => size * 0.12) as [number, number]
    // From below: a frame's title, which stands at its top, would move the frame.
    await hand.band([CENTRE[0] + width, CENTRE[1] + height], [CENTRE[0] - width, CENTRE[1] - height])
    await hand.zoom(200, CENTRE, 0.25 / 0.12)
    figures['drag 200'] = await drag()
    await context.close()
    return figures
  }

  const rows: string[][] = []
  const load = loadavg()[0]!
  for (const size of SIZES) {
    const runs: Figures[] = []
    for (let run = 0; run < RUNS; run++) {
      const browser = await chromium.launch({ executablePath, chromiumSandbox: process.getuid?.() !== 0 })
      runs.push(await measure(browser, size).finally(() => browser.close()))
    }
    const { open, memory, ...gestures } = Object.fromEntries(
      Object.keys(runs[0]!).map((name) => [name, runs.map((run) => run[name as keyof Figures])]),
    ) as unknown as { open: number[]; memory: number[] } & Record<string, Smoothness[]>
    const smooth = Object.values(gestures).map(
      (all) => `${median(all.map(({ late }) => late)).toFixed(1)} %, ${median(all.map(({ worst }) => worst)).toFixed(0)} ms`,
    )
    rows.push([`${size}`, `${median(open).toFixed(0)} ms`, `${median(memory).toFixed(1)} MB`, ...smooth])
  }
  const names = ['blocks', 'open', 'memory', 'pan', 'zoom out', 'zoom in', 'drag one', 'drag 200']
  const table = [names, names.map(() => '---'), ...rows]
  console.log(`Frames that came late, and the longest one; medians of ${RUNS}; load of the machine ${load.toFixed(1)}\n`)
  console.log(table.map((cells) => `| ${cells.map((cell, column) => cell.padEnd(Math.max(...table.map((row) => row[column]!.length)))).join(' | ')} |`).join('\n'))
  await pages.close()
})

const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

const middle = (values: number[]) => median(values)

function busiestInTheMiddle(blocks: Block[]): Block {
  const [top, left] = [0, 1].map((axis) => middle(blocks.map(({ position }) => position[axis as 0 | 1])))
  const far = ({ position }: Block) => Math.abs(position[0] - top!) + Math.abs(position[1] - left!)
  const wires = ({ in_pins = [], out_pins = [] }: Block) => in_pins.length + out_pins.length
  const near = blocks.filter(({ type }) => type !== 'group').toSorted((a, b) => far(a) - far(b)).slice(0, 50)
  return near.toSorted((a, b) => wires(b) - wires(a))[0]!
}

/** Half the width and height of a box around a block that holds so many. */
function bandAround(hub: Block, blocks: Block[], count: number): Place {
  const far = ({ position: [top, left] }: Block) =>
    Math.max(Math.abs(left - hub.position[1]) / WINDOW.width, Math.abs(top - hub.position[0]) / WINDOW.height)
  const reach = blocks.map(far).toSorted((a, b) => a - b)[Math.min(count, blocks.length - 1)]!
  return [reach * WINDOW.width, reach * WINDOW.height]
}
