import { afterAll, it } from 'vitest'
import { startEditors } from '../support/editors'
import { load } from '../support/figures'
import { cleanUp } from '../support/studio'

const BLOCKS = 5000

afterAll(cleanUp)

it('the explorer of a blueprint', async () => {
  const editors = await startEditors()
  const { guid } = await editors.newBlueprint(BLOCKS)
  const page = await editors.openWindow('demo', guid)
  const { elements, ...times } = await page.evaluate(measure)
  console.log(`explorer, ${BLOCKS} blocks: at most ${elements} elements more, load ${load()}`)
  for (const [name, steps] of Object.entries(times)) {
    console.log(`${name}: ${Math.max(...steps).toFixed(1)} ms`)
  }
})

/**
 * Runs in the page: from what the operator does until it is painted. Of each step the quickest run counts: what else
 * the machine does hits another one each time.
 */
async function measure() {
  const RUNS = 15
  const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
  const count = () => document.querySelectorAll('*').length
  const before = count()
  const figures = { elements: 0, opening: [] as number[], typing: [] as number[], scrolling: [] as number[] }
  async function time(quickest: number[], step: number, act: () => void): Promise<void> {
    await painted()
    const start = performance.now()
    act()
    await painted()
    quickest[step] = Math.min(quickest[step] ?? Infinity, performance.now() - start)
    figures.elements = Math.max(figures.elements, count() - before)
  }
  const { explorer } = window.editor.tools
  explorer.memory.folded.clear()

  for (let run = 0; run < RUNS; run++) {
    await time(figures.opening, 0, explorer.toggleMenu)
    const field = document.querySelector<HTMLInputElement>('.explorer input')!
    for (const [step, text] of ['i', 'in', 'inv', 'in', 'i', ''].entries()) {
      await time(figures.typing, step, () => {
        field.value = text
        field.dispatchEvent(new InputEvent('input'))
      })
    }
    const area = document.querySelector('.explorer > div')!
    for (let step = 0; step <= 10; step++) {
      await time(figures.scrolling, step, () => (area.scrollTop = (step / 10) * area.scrollHeight))
    }
    explorer.toggleMenu()
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
  return figures
}
