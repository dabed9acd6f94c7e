import { expect, test, vi } from 'vitest'
import { createEvents } from '#libs/events'
import { createPage, createShown } from '../pages/page'
import type { Engine } from '../browser/engine'
import { createWindows } from './windows'

test('a window that a double click opens stays in front of the window that was pressed', async () => {
  const events = createEvents<Record<'page', unknown>>()
  const frames = { ...events, url: () => 'https://studio/', isOurs: () => true, outwards: (frame: string) => [frame] }
  const call = vi.fn(async () => [])
  const engine = { frames, browser: { extension: { on: () => {}, call } } } as unknown as Engine
  const shown = createShown()
  const nothing = () => {}
  const windows = createWindows({
    engineFor: () => ({}) as never,
    shown,
    allClosed: nothing,
    hiddenClosed: nothing,
    drawMenu: nothing,
    log: nothing,
  })
  await windows.watch(engine)
  const list = createPage()
  shown.place(list, { frames: engine.frames, frame: 'list', tab: 1, kind: 'frame' })

  const bounds = { left: 0, top: 0, width: 800, height: 600 }
  const session = { tell: nothing, send: async () => ({ windowId: 7, bounds }) }
  events.emit('page', { host: { id: 'flow', session }, opener: 'list' })
  await vi.waitFor(() => expect(call).toHaveBeenCalledWith('tabOf', 7))
  list.pressed()
  expect(call).toHaveBeenLastCalledWith('updateWindow', 7, { focused: true })
})
