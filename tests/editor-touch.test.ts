/*
 * Sends raw touch events to a real editor page and checks how they move a frame or the camera. One
 * page and one set of fingers serve all tests, and each test makes its own frame, which also sets
 * the camera to a zoom of 0.5. Distances on the screen therefore count double on the canvas.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import type { Place } from './support/gestures'
import { useEditors } from './support/editors'

const editors = useEditors()
let page: Page
let fingers: Awaited<ReturnType<typeof createFingers>>

beforeAll(async () => {
  const { guid } = await editors.newBlueprint(10)
  page = await editors.openWindow('demo', guid)
  fingers = await createFingers(page)
})

async function createFingers(page: Page) {
  const browser = await page.context().newCDPSession(page)
  // The index in the list becomes the id of the finger, so the order must stay the same from
  // touchStart to touchMove.
  const send = (type: string, places: readonly Place[]) =>
    browser.send('Input.dispatchTouchEvent', { type, touchPoints: places.map(([x, y], id) => ({ x, y, id })) } as never)
  return {
    /** Each finger goes from one place to another; they come down one after the other. */
    async drag(...ways: readonly (readonly [from: Place, to: Place])[]): Promise<void> {
      // Two fingers give two events: the first with one point, the second with both. This lets the
      // page begin a drag before it learns of the second finger.
      for (let count = 1; count <= ways.length; count++)
        await send(
          'touchStart',
          ways.slice(0, count).map(([from]) => from),
        )
      // Five equal steps: a way of 64 pixels is at 12.8, 25.6, 38.4, 51.2 and then 64.
      for (let step = 1; step <= 5; step++) {
        const part = ([from, to]: readonly [Place, Place]): Place => [
          from[0] + ((to[0] - from[0]) * step) / 5,
          from[1] + ((to[1] - from[1]) * step) / 5,
        ]
        await send('touchMove', ways.map(part))
      }
      await send('touchEnd', [])
      // Waits for the next frame, so that whatever the page draws on it is done before a test
      // looks.
      await page.evaluate(() => new Promise(requestAnimationFrame))
    },
  }
}

/** Makes a frame where nothing else is and shows it; answers where its handle is in the window. */
async function newFrame(): Promise<{ guid: string; handle: Place }> {
  const guid = await page.evaluate(async () => {
    const {
      canvas: { camera },
      drafts,
    } = window.editor
    const frame = { type: 'group', name: 'Frame', position: [1280, 1280] as const, width: 640, height: 640 }
    const { _meta } = (await drafts.storeAction(frame))!
    camera.show({ x: 1280, y: 1280 }, { x: 400, y: 300 }, 0.5)
    return _meta.guid
  })
  const box = await page.locator(`.group[bp-action-guid="${guid}"] .handle`).boundingBox()
  return { guid, handle: [box!.x + box!.width / 2, box!.y + box!.height / 2] }
}

const placeOf = (guid: string) => page.evaluate((guid) => window.editor.blocks.records.get(guid)!.position!, guid)
const look = () => page.evaluate(() => window.editor.canvas.camera.view)

it('a finger takes a frame by its handle, although small buttons stand beside it', async () => {
  const {
    guid,
    handle: [x, y],
  } = await newFrame()
  const [top, left] = await placeOf(guid)
  await fingers.drag([
    [x, y],
    [x + 64, y + 32],
  ])
  // Positions are top before left, while places are x before y. At a zoom of 0.5, 32 pixels down
  // become 64 and 64 pixels to the right become 128.
  expect(await placeOf(guid)).toEqual([top + 64, left + 128])
})

it('a second finger makes a zoom of what the first began', async () => {
  const {
    guid,
    handle: [x, y],
  } = await newFrame()
  const before = await placeOf(guid)
  await fingers.drag(
    [
      [x, y],
      [x - 100, y],
    ],
    [
      [x + 100, y],
      [x + 200, y],
    ],
  )
  // The first finger began on the handle, yet the frame must not have moved once the second came
  // down.
  expect(await placeOf(guid)).toEqual(before)
  const { zoom } = await look()
  // The fingers start 100 pixels apart and end 300 apart, so the zoom must have grown from 0.5.
  // The bound leaves open by how much.
  expect(zoom).toBeGreaterThan(0.6)
  // One finger alone must not go on with the zoom that ended when both were lifted.
  await fingers.drag([
    [x, y],
    [x, y + 50],
  ])
  expect((await look()).zoom).toBe(zoom)
})
