import { it } from 'vitest'
import { useEditors } from '../support/editors'
import { load, median } from '../support/figures'

const CALLERS = 2000
const RUNS = 7

const editors = useEditors()

it('the callers of a function', async () => {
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

it('popups over 2,000 blocks', async () => {
  const page = await editors.openWindow('demo', (await editors.newBlueprint(2000)).guid)
  for (const type of ['storages', 'bpfields', 'systemsetting']) {
    const guid = await page.evaluate(blockWith, type)
    const rows: number[] = []
    const letters: number[] = []
    for (let run = 0; run < RUNS; run++) {
      rows.push(await page.evaluate(openAndWait, [guid, type] as const))
      const longest = page.evaluate(longestFrame)
      await page.keyboard.type('order', { delay: 60 })
      letters.push(await longest)
      await page.evaluate(([guid, type]) => window.editor.popups.togglePopup(guid, { type }), [guid, type] as const)
    }
    const [first, frame] = [rows, letters].map((times) => median(times).toFixed())
    console.log(`${type}: first rows after ${first} ms, longest frame while typing ${frame} ms, load ${load()}`)
  }
})

/** Runs in the page: a block whose settings open such a popup. */
function blockWith(type: string): string {
  const { blocks, shapes } = window.editor
  const opens = (guid: string) =>
    shapes.follow(guid)!.settings.some(({ tap }) => tap && 'popup' in tap && tap.popup === type)
  return [...blocks.records.keys()].find(opens)!
}

/** Runs in the page: from the press until the first rows are painted, without the time that the cluster took. */
async function openAndWait([guid, type]: readonly [guid: string, type: string]): Promise<number> {
  const { cluster, popups } = window.editor
  const { request } = cluster
  let [asked, since, waited] = [0, 0, 0]
  cluster.request = (async (...call: Parameters<typeof request>) => {
    if (!asked++) since = performance.now()
    try {
      return await request(...call)
    } finally {
      if (!--asked) waited += performance.now() - since
    }
  }) as typeof request
  const began = performance.now()
  popups.togglePopup(guid, { type, open: true })
  do await new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
  while (!document.querySelector('.pick'))
  cluster.request = request
  return performance.now() - began - waited
}

/** Runs in the page, for half a second. */
function longestFrame(): Promise<number> {
  return new Promise((resolve) => {
    const end = performance.now() + 500
    let [last, longest] = [performance.now(), 0]
    requestAnimationFrame(function next(now) {
      longest = Math.max(longest, now - last)
      last = now
      if (now < end) requestAnimationFrame(next)
      else resolve(longest)
    })
  })
}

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
