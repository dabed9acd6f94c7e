import { afterAll, it } from 'vitest'
import { openWindow } from '../../packages/dev-cluster/test-client'
import { startEditors } from '../support/editors'
import { load, median } from '../support/figures'
import { createHand, noteFrames } from '../support/gestures'
import { cleanUp } from '../support/studio'

const COLLEAGUES = ['tomas', 'ines', 'mira', 'lena', 'yara']
const PACE_MS = 50
const [ROUNDS, ROUND_MS] = [6, 2500]
const WINDOW = { width: 1600, height: 1000 }

afterAll(cleanUp)

it('how much of each frame the pointers of five colleagues take', async () => {
  const editors = await startEditors()
  const blueprint = await editors.newBlueprint(2000)
  const page = await editors.openWindow('demo', blueprint.guid)
  await page.setViewportSize(WINDOW)
  const block = (await blueprint.stored()).find(({ type }) => type !== 'group')!
  await page.evaluate((guid) => window.editor.canvas.focusAction(guid), block._meta.guid)
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  const hand = createHand(page, devtools)
  await page.evaluate(noteFrames)

  const windows = await Promise.all(
    COLLEAGUES.map(async (user) => openWindow(`http://${editors.host}:8000`, await editors.token(user))),
  )
  const [top, left] = block.position!
  let turn = 0
  function movePointers(): void {
    turn++
    for (const [who, window] of windows.entries()) {
      const mouse = { x: left + 60 * who + 200 * Math.sin(turn / 9), y: top + 40 * who + 100 * Math.cos(turn / 7) }
      const body = { event: 'user-position-update', message: { mouse, dragging: false, agent: false } }
      void window.request('POST', `blueprintactions/realtime/${blueprint.guid}`, { body })
    }
  }

  /** The share of the time in which the page's main thread works. */
  async function workDuring(something: () => Promise<unknown>): Promise<number> {
    const worked = async () => {
      const { metrics } = await devtools.send('Performance.getMetrics')
      return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value
    }
    const [before, began] = [await worked(), performance.now()]
    await something()
    return (100 * ((await worked()) - before)) / (performance.now() - began)
  }
  const doings = {
    'hand at rest': () => new Promise((resolve) => setTimeout(resolve, ROUND_MS)),
    panning: () => hand.swing(ROUND_MS, [WINDOW.width / 2, WINDOW.height - 60], [200, 40]),
  }
  for (const [name, something] of Object.entries(doings)) {
    const costs: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      const alone = await workDuring(something)
      const timer = setInterval(movePointers, PACE_MS)
      costs.push((await workDuring(something)) - alone)
      clearInterval(timer)
    }
    console.log(`pointers of five colleagues, ${name}: ${median(costs).toFixed(1)} % of a frame, load ${load()}`)
  }
  for (const window of windows) window.close()
})
