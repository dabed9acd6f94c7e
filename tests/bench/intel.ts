import { afterAll, it } from 'vitest'
import { load, median } from '../support/figures'
import { cleanUp, ownAddress, startCluster } from '../support/studio'
import { startWindows } from '../support/windows'

afterAll(cleanUp)

declare global {
  interface Window {
    /** When the last answer with all learnings came. */
    cameAt?: number
  }
}

it('library of learnings', async () => {
  const cluster = await startCluster(ownAddress())
  const page = await (await startWindows(cluster)).openWindow('demo', 'ai/intel/library')
  await page.setViewportSize({ width: 1600, height: 1000 })
  await page.addInitScript(noteAnswers)
  await page.reload()
  await page.getByText('60 results').waitFor()

  const drawn = await page.evaluate(drawAgain)
  const [quickest, usual] = [Math.min(...drawn), median(drawn)].map((ms) => ms.toFixed(1))
  console.log(`50 learnings, load ${load()}: drawn ${usual} ms after they came, at best ${quickest} ms`)
  await cluster.control('fail', { method: 'POST', path: 'blueprintactions/intel/search', delay: 2000 })
  const letters = await page.evaluate(typeWords)
  const [middle, longest] = [median(letters), Math.max(...letters)].map((ms) => ms.toFixed(1))
  console.log(`letter to picture while searches take 2 s: ${middle} ms, longest ${longest} ms`)
})

// The functions below run in the page.

function noteAnswers() {
  window.WebSocket = class extends WebSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols)
      this.addEventListener('message', ({ data }) => {
        if (String(data).includes('"total":60')) window.cameAt = performance.now()
      })
    }
  }
}

/** How long all learnings take to be drawn after a search that found none, in milliseconds. */
async function drawAgain(): Promise<number[]> {
  const ROUNDS = 15
  const field = document.querySelector<HTMLInputElement>('.table-bar input')!
  const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
  async function search(text: string, rows: number): Promise<void> {
    field.value = text
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
    while (document.querySelectorAll('tbody tr[tabindex]').length !== rows) await painted()
  }
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await search('no such word', 0)
    await search('', 50)
    times.push(performance.now() - window.cameAt!)
  }
  return times
}

async function typeWords(): Promise<number[]> {
  const PAUSE_MS = 400
  const field = document.querySelector<HTMLInputElement>('.table-bar input')!
  const times: number[] = []
  for (const end of 'kind:incident invoice'.split('').keys()) {
    // Each letter meets the search for the text before it.
    await new Promise((done) => setTimeout(done, PAUSE_MS))
    const start = performance.now()
    field.value = 'kind:incident invoice'.slice(0, end + 1)
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
    await new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
    times.push(performance.now() - start)
  }
  return times
}
