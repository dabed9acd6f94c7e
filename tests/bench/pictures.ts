import { afterAll, it } from 'vitest'
import { startEditors } from '../support/editors'
import { load, median } from '../support/figures'
import { cleanUp } from '../support/studio'

const RUNS = 25

afterAll(cleanUp)

it('pictures of a whole blueprint', async () => {
  const editors = await startEditors()
  const { guid } = await editors.newBlueprint(2000)
  const page = await editors.openWindow('demo', guid)
  await page.setViewportSize({ width: 1600, height: 1000 })
  await page.waitForSelector('.bp-minimap > .view:not([hidden])', { state: 'attached' })
  const figures = await page.evaluate(draw, RUNS)
  for (const [name, times] of Object.entries(figures)) {
    const [best, middle, worst] = [Math.min(...times), median(times), Math.max(...times)].map((time) => time.toFixed(1))
    console.log(`${name}, 2000 blocks: ${middle} ms (${best} to ${worst}), load ${load()}`)
  }
})

/** Runs in the page: each picture is made from nothing, until its pixels can be read. */
async function draw(runs: number): Promise<Record<string, number[]>> {
  const { stage, view } = window.editor.canvas
  view.goToCenter()
  async function measure(surface: string, paint: () => void): Promise<number[]> {
    const brush = document.querySelector<HTMLCanvasElement>(surface)!.getContext('2d')!
    const times: number[] = []
    for (let run = 0; run < runs; run++) {
      await new Promise((resolve) => setTimeout(resolve, 50))
      const start = performance.now()
      paint()
      brush.getImageData(0, 0, 1, 1)
      times.push(performance.now() - start)
    }
    return times
  }
  return {
    'map of the blueprint': await measure('.bp-minimap > canvas', () => dispatchEvent(new Event('resize'))),
    'whole blueprint with its wires': await measure('.main-print > canvas', () => {
      // Without the picture that was prepared while the page was idle.
      stage.restyle()
      stage.draw()
    }),
  }
}
