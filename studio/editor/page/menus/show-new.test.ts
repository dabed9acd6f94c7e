// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createCamera, type Camera } from '../../canvas/camera'
import { createLifetime } from '#core/events/lifetime'
import { createShowNew } from './show-new'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const NOTHING = () => {}
const pan = (camera: Camera) => camera.panViewX(0, -50)
/** Sets the new block up for a second, in a popup for which the view makes room. */
function setUp(camera: Camera): void {
  document.body.innerHTML = '<div role="dialog"><input /></div>'
  document.querySelector('input')!.focus()
  camera.panViewX(0, 300)
  setTimeout(() => {
    document.body.innerHTML = ''
    camera.panViewX(0, -300)
  }, 1000)
}

test.each([
  ['comes out from under the bar', NOTHING, NOTHING, 130],
  ['stays out of it after its popup has closed', NOTHING, setUp, 130],
  ['leaves the view to whoever has moved it since', NOTHING, pan, -50],
  ['leaves it also to whoever moved it while the cluster was slow', pan, NOTHING, -50],
])('a new block, with all that it brought along, %s', async (_, before, after, expected) => {
  const camera = createCamera()
  camera.show({ x: 0, y: 0 }, { x: 0, y: 0 })
  const block = (y: number) => ({ x: 100, y, shape: { width: 200, height: 150 }, lines: new Set() })
  const blocks = new Map([
    ['new', block(810)],
    ['companion', block(700)],
  ])
  const showNew = createShowNew({
    canvas: {
      camera,
      pointer: { isHeld: false },
      scene: { blocks, blocksIn: () => [...blocks.values()] },
      stage: { size: { width: 1600, height: 900 }, seenBox: NOTHING },
    } as never,
    lifetime: createLifetime(),
  })
  let stand = NOTHING
  showNew.chosen(new Promise<void>((resolve) => (stand = resolve)))
  await vi.advanceTimersByTimeAsync(0)
  before(camera)
  showNew.made('new')
  stand()
  showNew.made('companion')
  after(camera)
  await vi.runAllTimersAsync()
  expect(0 - camera.view.y).toBe(expected)
})
