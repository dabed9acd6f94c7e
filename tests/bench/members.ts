import { afterAll, it } from 'vitest'
import { load, median } from '../support/figures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

const MEMBERS = 2000
const RUNS = 7

afterAll(cleanUp)

it('the members of a group', async () => {
  const cluster = await startCluster(ownAddress())
  const { asDemo } = cluster
  const group = await asDemo('_system/usergroups', { name: 'A great many', scope: ['orders_view'] })
  for (let made = 0; made < MEMBERS; made++) {
    const user = { username: `user${made}`, firstname: 'Robin', lastname: `Number ${made}`, email: `${made}@x.example` }
    const { _meta } = await asDemo('users', user)
    await asDemo(`_system/usergroups/${group._meta.guid}/users/add`, { user_guid: _meta.guid })
  }
  const page = await (await startWindows(cluster)).openWindow('demo', 'usergroups')
  await page.getByRole('button', { name: 'View users' }).first().waitFor()
  const runs: { all: number; longest: number }[] = []
  for (let run = 0; run < RUNS; run++) {
    runs.push(await page.evaluate(measure, MEMBERS))
    await page.keyboard.press('Escape')
  }
  const [all, frame] = [runs.map((run) => run.all), runs.map(({ longest }) => longest)]
  const figures = [median(all), Math.max(...all), median(frame), Math.max(...frame)].map((time) => time.toFixed())
  const [middle, worst, usual, longest] = figures
  console.log(`click to all 2,000 members: median ${middle} ms, worst ${worst} ms`)
  console.log(`longest frame meanwhile: median ${usual} ms, worst ${longest} ms, load ${load()}`)
})

/**
 * Runs in the page: how long it takes until the first members are painted, and the last one after a jump to the end,
 * and the longest frame until then.
 */
async function measure(members: number): Promise<{ all: number; longest: number }> {
  const began = performance.now()
  let [last, longest] = [began, 0]
  async function painted(what: () => unknown): Promise<void> {
    do {
      await new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
      const now = performance.now()
      longest = Math.max(longest, now - last)
      last = now
    } while (!what())
  }
  document.querySelector<HTMLElement>('.data-table [title="View users"]')!.click()
  await painted(() => document.querySelector(`.modal [aria-rowcount="${members + 1}"] button`))
  const box = document.querySelector('.modal-body')!
  box.scrollTop = box.scrollHeight
  await painted(() => document.querySelector('.modal tbody:last-child')!.textContent!.includes(`user${members - 1}`))
  return { all: performance.now() - began, longest }
}
