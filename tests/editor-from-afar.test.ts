import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { useEditors } from './support/editors'

const editors = useEditors()
let page: Page

beforeAll(async () => {
  page = await editors.openWindow('demo', await editors.guidOf('Order intake'))
  await page.setViewportSize({ width: 1600, height: 1000 })
})

/** Where the first block of this title stands in the window: its head, or one of its pins. */
const placeOf = (title: string, pin?: readonly [side: 'in' | 'out', row: number]): Promise<[x: number, y: number]> =>
  page.evaluate(
    ([title, pin]) => {
      const { camera, scene } = window.editor.canvas
      const { x, y, shape } = [...scene.blocks.values()].find((block) => block.shape.title === title)!
      const main = document.querySelector('.main-print')!.getBoundingClientRect()
      const [side, row] = pin ?? ['in', 0]
      const inset = {
        x: side === 'in' ? 30 : shape.width - 30,
        y: pin ? 90 + 32 * shape.settings.length + 33 * row : 20,
      }
      const { view } = camera
      return [main.left + view.x + (x + inset.x) * view.zoom, main.top + view.y + (y + inset.y) * view.zoom]
    },
    [title, pin] as const,
  )

/** Puts a block in the middle, so far away that it is painted. */
const look = (title: string, zoom = 0.3) =>
  page.evaluate(
    ([title, zoom]) => {
      const { camera, scene } = window.editor.canvas
      const block = [...scene.blocks.values()].find(({ shape }) => shape.title === title)!
      camera.show(block, { x: 800, y: 470 }, zoom)
    },
    [title, zoom] as const,
  )

it('a frame doesn’t flash up when the view comes closer and it gets its element', async () => {
  const shown = await page.evaluate(async () => {
    const { camera, scene } = window.editor.canvas
    const frame = [...scene.blocks.values()].find(({ record }) => record.name === 'Take in an order')!
    const canvas = document.querySelector<HTMLCanvasElement>('.main-print canvas')!
    const colorAt = (x: number, y: number) => {
      const { left, top, width } = canvas.getBoundingClientRect()
      const ratio = canvas.width / width
      return String(canvas.getContext('2d')!.getImageData((x - left) * ratio, (y - top) * ratio, 1, 1).data)
    }
    const seen = new Set<string>()
    const { top } = document.querySelector('.main-print')!.getBoundingClientRect()
    camera.show({ x: frame.x + frame.shape.width, y: frame.y + frame.shape.height - 100 }, { x: 800, y: 470 }, 0.6)
    // On a busy machine the element takes more pictures to come.
    for (let withElement = 0; withElement < 10;) {
      await new Promise(requestAnimationFrame)
      const isPainted = colorAt(790, top + 470) !== colorAt(810, top + 470)
      const hasElement = document.querySelector(`.group[bp-action-guid="${frame.guid}"]`) !== null
      if (hasElement) withElement++
      seen.add([isPainted && 'painted', hasElement && 'element'].filter(Boolean).join(' and '))
    }
    return [...seen]
  })
  expect(shown).toContain('element')
  expect(shown).not.toContain('painted and element')
})

it('a title keeps its size in the window until the zoom makes it larger', async () => {
  await page.evaluate(() => {
    const { camera, scene } = window.editor.canvas
    camera.show(
      [...scene.blocks.values()].find(({ shape }) => shape.title === 'Log')!,
      { x: 800, y: 470 },
      1,
    )
  })
  for (const [zoom, size] of [
    [1, 15],
    [0.74, 11.1],
    [0.6, 11],
    [0.5, 11],
  ] as const) {
    await page.evaluate((zoom) => window.editor.canvas.camera.zoomTo(zoom, { x: 800, y: 470 }), zoom)
    const title = page.locator('.titles b', { hasText: /^Log$/ }).first()
    const inWindow = () => title.evaluate((one, zoom) => parseFloat(getComputedStyle(one).fontSize) * zoom, zoom)
    await expect.poll(inWindow).toBeCloseTo(size, 1)
  }
})

it('from afar a wire is drawn between painted pins', async () => {
  await look('Get fields', 0.35)
  await page.mouse.move(...(await placeOf('Get fields', ['out', 0])))
  await page.mouse.down()
  await page.mouse.move(700, 300, { steps: 3 })
  await page.mouse.move(...(await placeOf('POST endpoint', ['in', 0])), { steps: 3 })
  await page.mouse.up()
  const wire = () =>
    page.evaluate(() => {
      const lines = [...window.editor.canvas.scene.lines.values()]
      return lines.some((line) => line.from.shape.title === 'Get fields' && line.to.shape.title === 'POST endpoint')
    })
  await expect.poll(wire).toBe(true)
})

it('from afar a right click shows the record, in letters that can be read', async () => {
  await look('Create document')
  await page.mouse.click(...(await placeOf('Create document')), { button: 'right' })
  const popup = page.getByRole('dialog')
  await popup.getByText('function_create_document').first().waitFor()
  const size = await popup.evaluate((one) => one.getBoundingClientRect().width / (one as HTMLElement).offsetWidth)
  expect(size).toBeGreaterThanOrEqual(0.79)
  await page.keyboard.press('Escape')
})

it('from afar a double click leads to the function that a block runs', async () => {
  const caller = await page.evaluate(() => {
    const { camera, scene } = window.editor.canvas
    const block = [...scene.blocks.values()].find(({ record }) => record.function?.event === 'notify_warehouse')!
    camera.show(block, { x: 800, y: 470 }, 0.3)
    const { top } = document.querySelector('.main-print')!.getBoundingClientRect()
    return [810, top + 476] as const
  })
  await page.mouse.dblclick(...caller)
  const shown = () =>
    page.evaluate(() => {
      const { canvas, selection } = window.editor
      const [guid = ''] = selection.activeActions
      return [canvas.camera.view.zoom, canvas.scene.blocks.get(guid)?.record.event]
    })
  await expect.poll(shown).toEqual([1, 'notify_warehouse'])
})

it('from afar too a selected block lies over its neighbours, for the eye and the pointer', async () => {
  const seen = await page.evaluate(async () => {
    const { canvas, selection } = window.editor
    const { camera, scene } = canvas
    const titled = (title: string) => [...scene.blocks.values()].find(({ shape }) => shape.title === title)!
    const [under, over] = [titled('Get fields'), titled('Body')]
    scene.move([over.guid], under.x - over.x, under.y - over.y - 60)
    camera.show(under, { x: 800, y: 470 }, 0.3)
    const head = { x: under.x + 150, y: under.y + 30 }

    const paper = document.querySelector<HTMLCanvasElement>('.main-print canvas')!
    const look = async (guids: string[]) => {
      selection.select(guids)
      for (let pictures = 0; pictures < 3; pictures++) await new Promise(requestAnimationFrame)
      const main = paper.parentElement!.getBoundingClientRect()
      const { left, top, width } = paper.getBoundingClientRect()
      const { view } = camera
      const [x, y] = [main.left - left + view.x + head.x * view.zoom, main.top - top + view.y + head.y * view.zoom]
      const ratio = paper.width / width
      const color = String(paper.getContext('2d')!.getImageData(x * ratio, y * ratio, 1, 1).data)
      return { color, pressed: scene.blockAt(head)?.shape.title }
    }
    const both = [await look([]), await look([under.guid])]
    scene.move([over.guid], 0, 0)
    return both
  })
  expect(seen.map(({ pressed }) => pressed)).toEqual(['Body', 'Get fields'])
  expect(seen[0]!.color).not.toBe(seen[1]!.color)
})

it('from afar the wires of a run stay under the blocks', async () => {
  const own = await editors.openWindow('demo', await editors.guidOf('Invoice mail'))
  /** The heads of all blocks, as they are painted. */
  const heads = () =>
    own.evaluate(async () => {
      const { camera, scene } = window.editor.canvas
      const [first] = scene.blocks.values()
      camera.show(first!, { x: 200, y: 300 }, 0.3)
      for (let pictures = 0; pictures < 5; pictures++) await new Promise(requestAnimationFrame)
      const canvas = document.querySelector<HTMLCanvasElement>('.main-print canvas')!
      const main = document.querySelector('.main-print')!.getBoundingClientRect()
      const { left, top, width } = canvas.getBoundingClientRect()
      const ratio = canvas.width / width
      const { view } = camera
      return [...scene.blocks.values()].map(({ x, y, shape }) => {
        const at = [main.left - left + view.x + (x + 12) * view.zoom, main.top - top + view.y + (y + 12) * view.zoom]
        const size = [(shape.width - 24) * view.zoom, 30 * view.zoom]
        const [across, down, wide, high] = [...at, ...size].map((length) => Math.round(length * ratio))
        const { data } = canvas.getContext('2d')!.getImageData(across!, down!, wide!, high!)
        return `${shape.title} ${data.reduce((sum, value, index) => (sum * 31 + value + index) % 1e9, 0)}`
      })
    })
  const before = await heads()
  await own.evaluate(() => {
    const { camera, scene } = window.editor.canvas
    const start = [...scene.blocks.values()].find(({ shape }) => shape.title === 'Document created')!
    camera.show(start, { x: 200, y: 300 }, 1)
  })
  await own.getByRole('button', { name: 'Run settings' }).first().click()
  await own.getByRole('button', { name: 'Play Simulation' }).click()
  await own.getByText(/^\d+ms$/).waitFor()
  expect(await heads()).toEqual(before)
})
