import type { Browser } from 'playwright-core'
import { preview } from 'vite'
import { afterAll, it, vi } from 'vitest'
import { launchBrowser } from '../../runtime/testing'
import { load, median } from '../support/figures'
import { createHand, noteFrames, type Place, type Smoothness } from '../support/gestures'
import { holdEditor } from '../support/operator'
import { cleanUp, ownAddress, startCluster } from '../support/studio'

const SIZES = [200, 1000, 2000, 5000]
const DENSE = 'dense 5000'
const RUNS = 3
const WINDOW = { width: 1600, height: 1000 }
/** The canvas begins below the header. */
const HEAD = 60
const CENTRE: Place = [WINDOW.width / 2, (WINDOW.height + HEAD) / 2]

interface Block {
  _meta: { guid: string }
  type: string
  position: [top: number, left: number]
  in_pins: unknown[]
  out_pins: unknown[]
}
const GESTURES = ['pan', 'zoom out', 'zoom in', 'drag one', 'drag 200'] as const
type Figures = Partial<Record<(typeof GESTURES)[number], Smoothness>> & { open: number; memory: number }

afterAll(cleanUp)

it('blueprint editor', async () => {
  const cluster = await startCluster(ownAddress())
  const pages = await preview({ preview: { host: 'localhost', port: 5243, strictPort: true }, logLevel: 'silent' })
  const { asDemo } = cluster
  const original = await cluster.guidOf('Load test 2000')

  async function measure(browser: Browser, size: number, isDense: boolean): Promise<Figures> {
    const {
      _meta: { guid },
    } = await cluster.control('clone', { guid: original, blocks: size })
    const blocks: Block[] = await asDemo('blueprintactions/search', { term: { blueprint_guid: guid }, limit: size })
    if (isDense) {
      crowd(blocks)
      await asDemo('blueprintactions/bulkunsaved', blocks, 'PUT')
      await asDemo(`blueprintactions/unsaved/${guid}`, { guids: blocks.map(({ _meta }) => _meta.guid) })
    }
    const hub = busiestInTheMiddle(blocks)
    const context = await browser.newContext({ viewport: WINDOW })
    await context.addInitScript(noteFrames)
    const page = await context.newPage()
    // A dense flow on a busy machine takes its time: that is a figure too.
    page.setDefaultTimeout(120_000)
    const devtools = await context.newCDPSession(page)
    const hand = createHand(page, devtools)
    const address = `http://localhost:5243/${cluster.host}`
    await page.goto(`${address}/access_token/${await cluster.token()}`)
    await page.waitForURL((url) => !url.pathname.includes('access_token'))

    /** Opens the blueprint with the head of the busiest block in the middle; answers how long that took. */
    async function open(zoom: number): Promise<number> {
      const [width, height] = [WINDOW.width / zoom, (WINDOW.height - HEAD) / zoom]
      const [left, top] = [hub.position[1] + 60 - width / 2, hub.position[0] + 20 - height / 2]
      const isSeen = ({ position: [y, x] }: Block) => x > left && y > top && x < left + width && y < top + height
      const view = new URLSearchParams(VIEW.map((field) => [`position.${field}`, '0']))
      view.set('position.blueprintOffsetX', String(left))
      view.set('position.blueprintOffsetY', String(top))
      view.set('position.zoomScale', String(zoom))
      await page.goto(`${address}/blueprints/view/${guid}?${view}`, { waitUntil: 'commit' })
      // Far out the blocks are painted, and have no elements.
      const elements = zoom < 0.5 ? [] : blocks.filter(isSeen).map(({ _meta }) => _meta.guid)
      await page.waitForFunction(isDrawn, elements)
      const answered = page.evaluate(nextMouseMove)
      for (const step of [0, 1]) await hand.mouse('mouseMoved', [CENTRE[0] + step, HEAD + 5])
      return answered
    }

    async function drag(): Promise<Smoothness> {
      const frames = await hand.swing(1500, CENTRE, [300, 200])
      // The draft is written a moment after the release.
      hub.position = await vi.waitFor(async () => {
        const [row] = await asDemo('blueprintactions/search', { term: { '_meta.guid': hub._meta.guid } })
        const now = row.unsaved?.position ?? row.position
        if (String(now) === String(hub.position)) throw new Error('The drag moved nothing')
        return now
      }, 10_000)
      return frames
    }

    const figures = { open: await open(0.5) } as Figures
    await hand.settle()
    await devtools.send('HeapProfiler.collectGarbage')
    await devtools.send('Performance.enable')
    const { metrics } = await devtools.send('Performance.getMetrics')
    figures.memory = metrics.find(({ name }) => name === 'JSHeapUsedSize')!.value / 2 ** 20
    figures.pan = await hand.swing(3000, await page.evaluate(bareCanvas, CENTRE), [500, 300])
    // In a dense flow the blocks lie on each other, and nobody could say which one a press takes.
    if (isDense) {
      await context.close()
      return figures
    }

    await open(1)
    await hand.settle()
    figures['zoom out'] = await hand.zoom(1500, CENTRE, 0.05)
    figures['zoom in'] = await hand.zoom(1500, CENTRE, 20)

    await open(0.5)
    figures['drag one'] = await drag()

    await open(0.25)
    await page.waitForFunction(holdEditor)
    await page.evaluate((guids) => window.editor.selection.select(guids), nearestTo(hub, blocks, 200))
    figures['drag 200'] = await drag()
    await context.close()
    return figures
  }

  const rows: string[][] = []
  for (const name of [...SIZES, DENSE]) {
    const runs: Figures[] = []
    for (let run = 0; run < RUNS; run++) {
      const browser = await launchBrowser()
      runs.push(
        await measure(browser, name === DENSE ? 5000 : Number(name), name === DENSE).finally(() => browser.close()),
      )
    }
    const middle = (figure: (run: Figures) => number, digits = 0) => median(runs.map(figure)).toFixed(digits)
    const smooth = (name: (typeof GESTURES)[number]) =>
      runs[0]![name] ? `${middle((run) => run[name]!.late, 1)} %, ${middle((run) => run[name]!.worst)} ms` : '-'
    const [open, memory] = [middle((run) => run.open), middle((run) => run.memory)]
    rows.push([`${name}`, `${open} ms`, `${memory} MB`, ...GESTURES.map(smooth), load()])
  }
  console.log(`Frames that came late, and the longest one; medians of ${RUNS} runs\n`)
  console.log(tableOf([['Blocks', 'Open', 'Memory', ...GESTURES, 'Load'], ...rows]))
  await pages.close()
})

const VIEW = [
  'zoomOriginX',
  'zoomOriginY',
  'zoomOffsetX',
  'zoomOffsetY',
  'lastZoomX',
  'lastZoomY',
  'xBlueprint',
  'yBlueprint',
]

/** Half the distance between blocks, and long wires: every third block changes places with one far away. */
function crowd(blocks: Block[]): void {
  const moved = blocks.filter(({ type }) => type !== 'group')
  for (const [index, block] of moved.entries()) {
    const other = moved[index + 600]
    if (other && index % 3 === 0 && index % 1200 < 600)
      [block.position, other.position] = [other.position, block.position]
  }
  for (const block of moved) block.position = [block.position[0] / 2 + 25_000, block.position[1] / 2 + 25_000]
}

function busiestInTheMiddle(blocks: Block[]): Block {
  const middle = ([0, 1] as const).map((axis) => median(blocks.map(({ position }) => position[axis])))
  const far = ({ position }: Block) => Math.abs(position[0] - middle[0]!) + Math.abs(position[1] - middle[1]!)
  const wires = ({ in_pins, out_pins }: Block) => in_pins.length + out_pins.length
  const near = blocks
    .filter(({ type }) => type !== 'group')
    .toSorted((a, b) => far(a) - far(b))
    .slice(0, 50)
  return near.toSorted((a, b) => wires(b) - wires(a))[0]!
}

function nearestTo(hub: Block, blocks: Block[], count: number): string[] {
  const far = ({ position: [top, left] }: Block) => Math.hypot(left - hub.position[1], top - hub.position[0])
  const solid = blocks.filter(({ type }) => type !== 'group')
  return solid
    .toSorted((a, b) => far(a) - far(b))
    .slice(0, count)
    .map(({ _meta }) => _meta.guid)
}

// These run in the page.

const isDrawn = (guids: readonly string[]) =>
  document.querySelector('.editor-head') &&
  !document.querySelector('.loading-blueprint') &&
  guids.every((guid) => document.querySelector(`.blueprint-template > [bp-action-guid="${guid}"]`))

const nextMouseMove = () =>
  new Promise<number>((done) => addEventListener('mousemove', () => done(performance.now()), { once: true }))

/** The nearest place to a point where a press pans. */
function bareCanvas([x, y]: Place): Place {
  for (let far = 0; far < 600; far += 7)
    for (const place of [
      [x - far, y],
      [x + far, y],
      [x, y - far],
      [x, y + far],
    ] as const)
      if (document.elementFromPoint(...place)?.matches('.main-print, .blueprint-template')) return place
  throw new Error('There is no bare canvas')
}

function tableOf([names = [], ...rows]: string[][]): string {
  const all = [names, names.map(() => '---'), ...rows]
  const widths = names.map((_, column) => Math.max(...all.map((cells) => cells[column]!.length)))
  return all.map((cells) => `| ${cells.map((cell, column) => cell.padEnd(widths[column]!)).join(' | ')} |`).join('\n')
}
