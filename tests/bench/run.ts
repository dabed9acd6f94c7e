import { afterAll, it } from 'vitest'
import { startEditors } from '../support/editors'
import { load, median } from '../support/figures'
import { cleanUp } from '../support/studio'

const RUNS = 7

afterAll(cleanUp)

it('the values of a run', async () => {
  const editors = await startEditors()
  const page = await editors.openWindow('demo', await editors.guidOf('Long run 2000'))
  await page.setViewportSize({ width: 1600, height: 1000 })
  const times: number[] = []
  for (let run = 0; run < RUNS; run++) times.push(await page.evaluate(measure))
  const [middle, worst] = [median(times), Math.max(...times)].map((time) => time.toFixed())
  console.log(`answer to picture, 2,000 blocks: median ${middle} ms, worst ${worst} ms, load ${load()}`)
})

/** Runs in the page: how long it takes from the cluster's answer until the values are painted. */
async function measure(): Promise<number> {
  const { blocks, canvas, cluster, running } = window.editor
  const start = [...blocks.records.values()].find(({ type }) => type === 'trigger_custom_function')!
  // The start itself has no value.
  const first = blocks.records.get(start.out_pins![0]!.action_guid!)!
  const isSeen = () => document.querySelector(`.item.${first.type}`)
  if (!isSeen()) canvas.focusAction(first._meta.guid)
  running.useForSimulation(start)
  running.stopSimulating()
  const { request } = cluster
  let answered = 0
  cluster.request = (async (method: string, path: string, more: object) => {
    const answer = await request(method, path, more)
    if (path === 'blueprints/simulating') answered = performance.now()
    return answer
  }) as typeof request
  const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
  while (!isSeen()) await painted()
  await running.startSimulating()
  cluster.request = request
  do await painted()
  while (!document.querySelector('.simulated-value'))
  return performance.now() - answered
}
