/*
 * Tests how the canvas answers to mouse, keyboard and resizing, and whether each frame is painted
 * as it should be. One page on one blueprint is opened before the tests and shared by them, so
 * blocks that were moved or added, the camera and the selection carry over from test to test.
 * Steps go in through Playwright or straight through `window.editor`. The painting tests run their
 * probes in the page itself, because only there can a frame be looked at before it is shown.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startEditors } from './support/editors'
import { cleanUp } from './support/studio'

let page: Page
let editors: Awaited<ReturnType<typeof startEditors>>
beforeAll(async () => {
  editors = await startEditors()
  page = await editors.openWindow('demo', await editors.guidOf('Invoice mail'))
})
afterAll(cleanUp)

it('the tip about Backspace waits until the key deletes a block, and no letters', async () => {
  const tip = page.getByText('to delete this block')
  await page.keyboard.press('Control+f')
  await page.keyboard.type('template')
  await page.keyboard.press('Enter')
  await page.locator('.item.active').waitFor()
  // The block is selected by now, but the keyboard is still in the search field, where Backspace
  // deletes letters. So the tip must not be there yet.
  expect(await tip.count()).toBe(0)
  await page.keyboard.press('Escape')
  await page.evaluate(() => {
    const { canvas, selection } = window.editor
    const [guid] = selection.activeActions
    // Emptied first, so that focusing the same block selects it anew, now that the search has been
    // left.
    selection.select([])
    canvas.focusAction(guid!)
  })
  await tip.waitFor()
})

it('a small block that is dropped on a larger one stays in sight and reach', async () => {
  const small = await page.evaluate(() => {
    const { blocks, canvas, drafts, selection } = window.editor
    const guidOf = (name: string) => [...blocks.records.values()].find(({ type }) => type === name)!._meta.guid
    const [small, large] = [guidOf('template_document'), guidOf('function_email')]
    canvas.focusAction(large)
    const { x, y } = canvas.scene.blocks.get(large)!
    // Scene coordinates are x and y, positions are [top, left]. The small block lands on the large
    // one, 32 lower and with the same left edge.
    drafts.updateActionPositionBulk(new Map([[small, [y + 32, x]]]))
    // With nothing selected, the small block can't owe its place on top to being selected.
    selection.select([])
    return small
  })
  const element = page.locator(`.item[bp-action-guid="${small}"]`)
  // Asks twice for the same spot: the browser, which element lies on top on the screen, and the
  // scene, which block it finds at that place on the canvas. The two have to agree, or a press
  // would reach another block than the one in sight.
  const found = () =>
    element.evaluate((item) => {
      const { left, top, width } = item.getBoundingClientRect()
      const { x, y } = window.editor.canvas.scene.blocks.get(item.getAttribute('bp-action-guid')!)!
      return [
        item.contains(document.elementFromPoint(left + width / 2, top + 60)),
        window.editor.canvas.scene.blockAt({ x: x + 100, y: y + 60 })?.guid,
      ]
    })
  await expect.poll(found).toEqual([true, small])
})

it('a dragged block follows the pointer, and is dropped on the grid', async () => {
  const guid = await page.evaluate(async () => {
    const { blocks, canvas } = window.editor
    const guid = [...blocks.records.values()].find(({ type }) => type === 'template_document')!._meta.guid
    canvas.focusAction(guid)
    // Focusing can move the view. The corner measured below is the base for all later sums, so the
    // canvas has to be at rest first.
    await canvas.canvasSettled()
    return guid
  })
  const element = page.locator(`.item[bp-action-guid="${guid}"]`)
  const corner = async () => {
    const { x, y } = (await element.boundingBox())!
    return [Math.round(y), Math.round(x)]
  }
  const recorded = () => page.evaluate((guid) => window.editor.blocks.records.get(guid)!.position!, guid)
  const [before, [top, left]] = [await recorded(), (await corner()) as [number, number]]
  await page.mouse.move(left + 20, top + 40)
  await page.mouse.down()
  // Both moves count from where the block was taken, not from each other: first 10 down and 30
  // right, then 50 up and 90 right. The block must follow to the pixel while it is held.
  for (const [down, right] of [
    [10, 30],
    [-50, 90],
  ] as const) {
    await page.mouse.move(left + 20 + right, top + 40 + down)
    await expect.poll(corner).toEqual([top + down, left + right])
  }
  await page.mouse.up()
  await expect.poll(recorded).not.toEqual(before)
  const after = await recorded()
  // The drop may shift the block from where the pointer left it, so the expected place comes from
  // the record. If its top went from 1000 to 944, the element must stand 56 higher. This holds
  // only at a zoom of 1, where canvas and screen pixels are the same.
  await expect.poll(corner).toEqual([top + after[0] - before[0], left + after[1] - before[1]])
})

it('after a search the keyboard goes on from the block that was found', async () => {
  const selected = () => page.evaluate(() => [...window.editor.selection.activeActions].join())
  const found: string[] = []
  for (const words of ['template', 'send']) {
    await page.keyboard.press('Control+f')
    await page.keyboard.type(words)
    await page.keyboard.press('Enter')
    found.push(await selected())
    for (const key of ['Escape', 'Tab']) await page.keyboard.press(key)
    // Escape closes the search and Tab moves the focus on. Neither may change which block is
    // selected.
    expect(await selected()).toBe(found.at(-1))
  }
  // Had both searches found the same block, the checks above could pass without the second search
  // doing anything.
  expect(new Set(found).size).toBe(2)
})

it('who builds by keyboard adds the next block to the one they came to, and undoes nothing', async () => {
  const { keyboard } = page
  const list = page.getByRole('dialog', { name: 'Add block' })
  const undo = page.getByRole('button', { name: 'Undo' })
  const selected = () => page.evaluate(() => [...window.editor.selection.activeActions].join())
  /** Adds a block by Enter, and thinks better of it. */
  async function enter(): Promise<void> {
    await keyboard.press('Enter')
    await list.waitFor()
    await keyboard.press('Escape')
    await list.waitFor({ state: 'detached' })
  }

  await page.evaluate(() => window.editor.wiring.createAction(null, [70_000, 60_000], { type: 'function_log' }))
  for (const [open, words] of [
    ['e', 'created'],
    ['Control+f', 'log'],
  ] as const) {
    // The keyboard starts on the Undo button, where Enter would undo. Enter may open the list only
    // because the search has moved on to the block that was found.
    await undo.focus()
    await keyboard.press(open)
    await page.locator('input:focus').waitFor()
    await keyboard.type(words)
    for (const key of ['Enter', 'Escape']) await keyboard.press(key)
    await enter()
  }

  const found = await selected()
  // Takes the keyboard to a pin and begins a wire there. Enter then offers the list for that wire,
  // and leaving the list must end the wire too and keep the selection.
  for (const key of ['Tab', ' ', 'ArrowLeft']) await keyboard.press(key)
  expect(await page.getByText('You are connecting pin').count()).toBe(1)
  await enter()
  expect(await page.evaluate(() => window.editor.wiring.isConnecting())).toBe(false)
  expect(await selected()).toBe(found)

  await undo.focus()
  await keyboard.press('Shift+Tab')
  await enter()
})

it('the canvas is painted up to its edge in each frame in which the room for it grows or shrinks', async () => {
  const seen = await page.evaluate(async () => {
    const main = document.querySelector('.main-print')!
    const paper = main.querySelector(':scope > canvas') as HTMLCanvasElement
    const gaps: string[] = []
    let frames = 0
    // Called after the editor has heard of the new size, and before anybody sees it.
    const size = new ResizeObserver(() => {
      const [room, painted] = [main.getBoundingClientRect(), paper.getBoundingClientRect()]
      const scale = paper.width / painted.width
      // The last column of pixels within the room, in the paper's own pixels. With a right edge at
      // 720, the paper at 0 and a scale of 1 that is column 719, the first to stay bare when the
      // room grows.
      const x = Math.floor((room.right - painted.left) * scale) - 1
      const top = Math.ceil((room.top - painted.top) * scale)
      const { data } = paper.getContext('2d')!.getImageData(x, top, 1, Math.floor(room.height * scale))
      // What was never painted is black.
      const isBlank = data.some((_, at) => at % 4 === 0 && !data[at] && !data[at + 1] && !data[at + 2])
      // A scale other than the screen's means that the old picture was stretched to the new size
      // and not painted again. That counts as a gap as well.
      if (isBlank || Math.abs(scale - devicePixelRatio) > 0.001) gaps.push(`${room.width} of ${painted.width}`)
      frames++
    })
    size.observe(main)
    const app = document.getElementById('app')!
    // Each margin differs from the one before, so each of the twelve gives one call of the
    // observer. The call that observing itself brings falls together with the first, as the margin
    // is set before that frame is laid out.
    for (const free of [560, 540, 500, 440, 360, 380, 420, 300, 100, 0, 500, 0]) {
      await new Promise(requestAnimationFrame)
      app.style.marginRight = `${free}px`
    }
    await new Promise(requestAnimationFrame)
    size.disconnect()
    app.style.marginRight = ''
    return { frames, gaps }
  })
  expect(seen).toEqual({ frames: 12, gaps: [] })
})

/**
 * Answers for each frame until the release how far from its place the end of a block's wire is painted, in pixels. Runs
 * in the page.
 */
function watchEnd(guid: string): Promise<number[]> {
  const main = document.querySelector<HTMLElement>('.main-print')!
  const paper = main.querySelector<HTMLCanvasElement>(':scope > canvas')!
  const { canvas, wiring } = window.editor
  // Only a flow wire that ends at this block will do, so the block must have one. The wire is
  // looked up once, while its ends are read again in each frame.
  const wire = [...canvas.scene.blocks.get(guid)!.lines].find(({ to, type }) => to.guid === guid && type === 'flow')!

  /** A wire that is being drawn ends at the pointer, any other at the pin of its block's element. */
  function place() {
    if (wiring.dragged.value) return canvas.pointer.last!.event
    const { left, top } = document.querySelector(`.item[bp-action-guid="${guid}"]`)!.getBoundingClientRect()
    return { x: left + wire.ends!.to.x, y: top + wire.ends!.to.y }
  }

  const reach = 150
  function gap(): number {
    const [{ x, y }, { left, top }] = [place(), paper.getBoundingClientRect()]
    // A strip one pixel wide and 300 high, 3 pixels to the left of where the wire should end. That
    // place is at row 150. The sums take one pixel of the paper for one of the screen.
    const column = [Math.round(x - left) - 3, Math.round(y - top) - reach, 1, 2 * reach] as const
    const { data } = paper.getContext('2d')!.getImageData(...column)
    // The topmost pixel of the strip serves as the background. A row counts as painted if its red,
    // green or blue differs from that by more than 40.
    const isPainted = (row: number) => [0, 1, 2].some((part) => Math.abs(data[row * 4 + part]! - data[part]!) > 40)
    const painted = Array.from({ length: 2 * reach }, (_, row) => row).filter(isPainted)
    // Painted rows 152 to 155 give 2, the nearest to row 150. Without any painted row the answer
    // is 150, which fails the test, as it should.
    return Math.min(reach, ...painted.map((row) => Math.abs(row - reach)))
  }

  return new Promise((resolve) => {
    const gaps: number[] = []
    const probe = document.body.appendChild(document.createElement('i'))
    probe.style.position = 'fixed'
    // Called in each frame after everything has moved and was painted, and before anybody sees it.
    const frame = new ResizeObserver(() => {
      if (canvas.pointer.isHeld) return void gaps.push(gap())
      frame.disconnect()
      probe.remove()
      resolve(gaps)
    })
    frame.observe(probe)
    const next = () => {
      // The observer speaks up only when a size changes. Each gap that was noted makes the probe
      // one pixel wider, which brings the call for the next frame. Being fixed, the probe moves
      // nothing else on the page.
      probe.style.width = `${gaps.length + 1}px`
      if (probe.isConnected) requestAnimationFrame(next)
    }
    next()
  })
}

it.each([
  ['its dragged block', '[bp-action-header]'],
  ['the pointer that draws it', '[bp-pin-drag="out"]'],
])('a wire ends at %s in every frame', async (_, held) => {
  const guid = await page.evaluate(() => {
    const { blocks, canvas } = window.editor
    const guid = [...blocks.records.values()].find(({ type }) => type === 'function_log')!._meta.guid
    canvas.focusAction(guid)
    return guid
  })
  const { x, y, width, height } = (await page.locator(`.item[bp-action-guid="${guid}"] ${held}`).first().boundingBox())!
  const [left, top] = [x + width / 2, y + height / 2]
  await page.mouse.move(left, top)
  await page.mouse.down()
  await page.mouse.move(left + 30, top + 30, { steps: 3 })
  // Not awaited here: the promise is kept only after the release, and the moves below have to
  // happen while it watches. The button must be down already, or the watch would end at its first
  // frame with nothing noted.
  const watched = page.evaluate(watchEnd, guid)
  await page.mouse.move(left + 130, top + 230, { steps: 12 })
  await page.mouse.move(left + 90, top - 170, { steps: 12 })
  await page.keyboard.press('Escape')
  await page.mouse.up()
  const gaps = await watched
  // An empty list would pass the next check, so enough frames must have been seen.
  expect(gaps.length).toBeGreaterThan(12)
  expect(gaps.filter((gap) => gap > 3)).toEqual([])
})

it('a link to what agents have drafted leads there, also from an open page and from its text, and only once', async () => {
  const drafted = await page.evaluate(() => {
    const block = [...window.editor.blocks.records.values()].find(({ type }) => type === 'function_email')!
    return { ...block, label: 'By an agent' }
  })
  await editors.asDemo('blueprintactions/bulkunsaved?agent=1', [drafted], 'PUT')
  const block = page.locator(`.item.is-agent-draft[bp-action-guid="${drafted._meta.guid}"]`)
  await block.waitFor()
  const isSeen = async () => {
    const box = await block.boundingBox()
    // The size of the window is 1280 by 800, and the block's corner must lie within it. In the
    // code view the block must count as unseen, hence the question whether it is visible.
    return box !== null && box.x > 0 && box.y > 0 && box.x < 1280 && box.y < 800 && block.isVisible()
  }
  const address = page.url().split('?')[0]!
  for (const view of ['canvas', 'code'] as const) {
    await page.evaluate((view) => {
      // Puts the origin of the canvas into the corner, far from the blocks. The draft has to be
      // out of sight first, or seeing it later would prove nothing.
      window.editor.canvas.camera.show({ x: 0, y: 0 }, { x: 0, y: 0 }, 1)
      window.editor.views.textForm.setViewMode(view)
    }, view)
    await expect.poll(isSeen).toBe(false)
    await page.evaluate((url) => {
      // `pushState` changes the address without any event, so the one that a followed link would
      // cause is sent by hand.
      history.pushState(null, '', url)
      dispatchEvent(new PopStateEvent('popstate'))
    }, `${address}?draft=true`)
    await expect.poll(isSeen).toBe(true)
    // The link is used up: its query is gone from the address, so the same page doesn't lead there
    // again.
    await expect.poll(() => page.url()).toBe(address)
  }
  await page.evaluate(() => window.editor.canvas.camera.show({ x: 0, y: 0 }, { x: 0, y: 0 }, 1))
  await expect.poll(isSeen).toBe(false)
  await page.goto(`${address}?draft=true`)
  await expect.poll(isSeen, { timeout: 10_000 }).toBe(true)
})
