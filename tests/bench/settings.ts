import { afterAll, it } from 'vitest'
import { load } from '../support/figures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

afterAll(cleanUp)

it('the search of the cluster settings', async () => {
  const cluster = await startCluster(ownAddress())
  const { openWindow } = await startWindows(cluster)
  const page = await openWindow('demo', 'node-settings')
  await page.getByLabel('Cluster Name').waitFor()
  const letters = await page.evaluate(measure)
  for (const [text, { work, found }] of Object.entries(letters)) {
    console.log(`search of settings for "${text}": ${found} found, ${work.toFixed(1)} ms of a frame`)
  }
  console.log(`load ${load()}`)
})

/** Runs in the page: how long a letter works until its result can be painted. Of each text the quickest run counts. */
async function measure() {
  const RUNS = 25
  const field = document.querySelector<HTMLInputElement>('[aria-label="Search settings"]')!
  const letters: Record<string, { work: number; found: number }> = {}
  for (let run = 0; run < RUNS; run++) {
    for (const text of ['t', 'to', 'token', 'timezone', 'zq', '']) {
      await new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
      const began = performance.now()
      field.value = text
      field.dispatchEvent(new InputEvent('input', { bubbles: true }))
      await Promise.resolve() // the page has changed
      document.body.getBoundingClientRect() // and is laid out
      const work = Math.min(letters[text]?.work ?? Infinity, performance.now() - began)
      const found = [...document.querySelectorAll<HTMLElement>('.field')].filter((one) => one.offsetHeight > 0).length
      letters[text] = { work, found }
    }
  }
  return letters
}
