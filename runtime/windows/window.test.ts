import { expect, test } from 'vitest'
import { createShown } from '../pages/page'
import { createWindow } from './window'
import type { NativePlace } from './window'

test.each([
  ['the window', false],
  ['a page in it', true],
])(
  'a window that comes back without a word about its bounds is minimised no more: %s is in front',
  async (_, isPage) => {
    const window = createWindow({ options: {}, shown: createShown(), areas: () => [], closed: () => {}, log: () => {} })
    const session = { tell: () => {}, send: async () => ({ bounds: { windowState: 'maximized' } }) }
    const engine = { frames: { evaluate: async () => ({ value: true }) } }
    window.opened({ engine, host: { id: 'shell', session }, id: 1, tab: 1 } as unknown as NativePlace)
    window.moved({ id: 1, state: 'minimized', x: 0, y: 0, width: 800, height: 600 })
    expect(window.minimized()).toBe(true)
    await window.checkFocus(isPage ? window.page : undefined)
    await new Promise(setImmediate)
    expect([window.focused(), window.minimized()]).toEqual([true, false])
  },
)
