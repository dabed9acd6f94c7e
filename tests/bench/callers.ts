import { afterAll, it } from 'vitest'
import { startEditors } from '../support/editors'
import { load, median } from '../support/figures'
import { cleanUp } from '../support/studio'

const CALLERS = 2000
const RUNS = 7

afterAll(cleanUp)

it('the callers of a function', async () => {
  const editors = await startEditors()
  const home = await editors.guidOf('Shared functions')
  const [called] = await editors.asDemo('blueprintactions/search', { term: { event: 'count_stock' } })
  const homes = await Promise.all(['Order intake', 'Stock sync', 'Checkout'].map(editors.guidOf))
  for (let made = 0; made < CALLERS; made++) {
    const fields = { type: 'function_custom_execute', position: [50_000, 50_000], in_pins: [], out_pins: [] }
    const blueprint_guid = homes[made % homes.length]
    await editors.asDemo('blueprintactions', { ...fields, blueprint_guid, function: { _meta: called._meta } })
  }
  const page = await editors.openWindow('demo', home)
  const times: number[] = []
  for (let run = 0; run < RUNS; run++) times.push(await page.evaluate(measure, called._meta.guid as string))
  const [middle, worst] = [median(times), Math.max(...times)].map((time) => time.toFixed())
  console.log(`answer to picture, 2,000 callers: median ${middle} ms, worst ${worst} ms, load ${load()}`)
})

/** Runs in the page: how long it takes from the cluster's last answer until the callers are painted. */
async function measure(guid: string): Promise<number> {
  const { cluster, popups } = window.editor
  const { request } = cluster
  let answered = 0
  cluster.request = (async (method: string, path: string, more: object) => {
    const answer = await request(method, path, more)
    if (!document.querySelector('.callers')) answered = performance.now()
    return answer
  }) as typeof request
  popups.togglePopup(guid, { type: 'functionOverview', open: true })
  const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
  do await painted()
  while (!document.querySelector('.callers'))
  const time = performance.now() - answered
  cluster.request = request
  popups.togglePopup(guid, { type: 'functionOverview' })
  await painted()
  return time
}
