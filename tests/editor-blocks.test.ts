/*
 * Checks for each block type in one large blueprint that its pins are drawn where the editor's
 * arithmetic puts the ends of their wires. The blocks come from the cluster, and a page then pans
 * over the group that frames them, row by row, while `measure` notes the distances it finds in
 * view. The rounds go on until enough blocks have been met, and the types that are off by more
 * than a pixel are listed.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from './support/studio'

let cluster: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  studio = await startStudio(newDataDir())
})
afterAll(cleanUp)

interface Block {
  _meta: { guid: string }
  type: string
  position: [top: number, left: number]
  width: number
  height: number
}

/** Runs in the page: how far each drawn pin is from where its wires end, in canvas pixels, block by block. */
function measure(): [guid: string, farthest: number][] {
  return [...document.querySelectorAll<HTMLElement>('.blueprint-template > .item')].map((block) => {
    const { left, top, width } = block.getBoundingClientRect()
    // The style holds the width in canvas pixels and the rectangle the width on the screen. A
    // block of 300 that shows as 150 gives 0.5, and dividing by that brings the distances below
    // back to canvas pixels.
    const zoom = width / Number.parseFloat(block.style.width)
    const first = 90 + 32 * block.querySelectorAll('.setting-row').length
    const distances = [...block.querySelectorAll<HTMLElement>('[bp-pin-drag]')].map((pin) => {
      const dot = pin.querySelector('i')!.getBoundingClientRect()
      const x = (dot.left + dot.width / 2 - left) / zoom
      const y = (dot.top + dot.height / 2 - top) / zoom
      // Pins sit 30 in from their side. Downwards the first is at 90 plus 32 for each setting row,
      // and the others follow at 33: with two setting rows, the pin with index 2 belongs at 90 +
      // 64 + 66 = 220.
      const edge = pin.getAttribute('bp-pin-drag') === 'in' ? 30 : width / zoom - 30
      const row = Number(pin.getAttribute('bp-pin-index'))
      return Math.max(Math.abs(x - edge), Math.abs(y - first - 33 * row))
    })
    // A block without pins counts as 0, so it is still noted as met.
    return [block.getAttribute('bp-action-guid')!, Math.max(0, ...distances)]
  })
}

// Wire ends are computed, never measured: whatever the style sheet moves must be moved there too.
it('draws the pins of every block type where their wires end', { timeout: 180_000 }, async () => {
  const museum = await cluster.guidOf('Block museum')
  const search = { term: { blueprint_guid: museum }, limit: 5000 }
  const blocks: Block[] = await cluster.asDemo('blueprintactions/search', search)
  const frame = blocks.find(({ type }) => type === 'group')!
  const [top, left] = frame.position
  const view = `position.zoomScale=0.5&position.blueprintOffsetX=${left}&position.blueprintOffsetY=${top}`
  const page = await studio.open(cluster, `blueprints/view/${museum}?${view}`)
  await page.locator('.blueprint-template > .item').first().waitFor()

  const drawn = new Map<string, number>()
  const expected = blocks.filter(({ type }) => !['group', 'comment_warning_icon'].includes(type))
  const pan = (key: string, distance: number) =>
    page.evaluate(
      async ([key, presses]) => {
        for (let press = 0; press < presses; press++)
          for (const type of ['keydown', 'keyup']) window.dispatchEvent(new KeyboardEvent(type, { key }))
        // On a busy machine frames take longer, and so do elements.
        for (let frames = 0; frames < 45; frames++) await new Promise(requestAnimationFrame)
      },
      [key, distance / 50] as const,
    )
  // Blocks get their elements little by little: whoever was missed is met on the next round.
  await until(async () => {
    for (let x = 0; x < frame.width; x += 4000) {
      for (let y = 0; y < frame.height; y += 2500) {
        for (const [guid, distance] of await page.evaluate(measure)) drawn.set(guid, distance)
        await pan('ArrowDown', 2500)
      }
      // Goes back by as many steps as the inner loop went down. A height of 6000 takes three
      // steps, at 0, 2500 and 5000, so the way back is 7500.
      await pan('ArrowUp', Math.ceil(frame.height / 2500) * 2500)
      await pan('ArrowRight', 4000)
    }
    await pan('ArrowLeft', Math.ceil(frame.width / 4000) * 4000)
    return drawn.size >= expected.length
  })
  // Written as "not at most 1" on purpose: a block that was never met has no distance, and
  // `undefined > 1` would let it pass.
  const wrong = expected.filter(({ _meta }) => !(drawn.get(_meta.guid)! <= 1))
  expect(wrong.map(({ type }) => type)).toEqual([])
})
