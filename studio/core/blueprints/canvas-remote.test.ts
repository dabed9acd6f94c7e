// @vitest-environment happy-dom
import type { CanvasCommand, CanvasReply } from '#libs/records'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { listenCanvasCommands } from './canvas-remote'
import { ClusterSocket } from '../cluster/cluster-socket'
import { eventhub } from '../events/eventhub'
import { watchHand } from '../keys-and-pointer/free-hand'

let command: (command: unknown) => void
const replies: CanvasReply[] = []

beforeEach(() => {
  vi.useFakeTimers()
  replies.length = 0
  vi.stubGlobal('kelmDesktop', {
    onCanvasCommand: (listener: typeof command) => (command = listener),
    replyCanvasCommand: (reply: CanvasReply) => replies.push(reply),
  })
  history.replaceState(null, '', '/Orders.example/blueprints/view/flow%201?x=1')
  document.body.innerHTML = '<div id="blueprint-template" data-blueprint="guid 1"></div>'
  listenCanvasCommands()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const run = async (sent: Partial<CanvasCommand> & { kind: string }) => {
  command({ id: 7, ...sent })
  await vi.advanceTimersByTimeAsync(0)
}
const shown = {
  path: '/Orders.example/blueprints/view/flow%201',
  host: 'orders.example',
  blueprint: 'guid 1',
  canvasReady: true,
}

test('tells what the window shows', async () => {
  await run({ kind: 'state' })
  const canvas = document.getElementById('blueprint-template')!
  canvas.dataset.copy = 'true'
  // Without a connection a copy is the newest version there is.
  for (const state of ['open', 'closed'] as const) {
    ClusterSocket.state = state
    await run({ kind: 'state' })
  }
  canvas.parentElement!.style.visibility = 'hidden'
  await run({ kind: 'state' })
  canvas.parentElement!.style.visibility = ''
  canvas.removeAttribute('data-blueprint')
  await run({ kind: 'state' })
  history.replaceState(null, '', '/orders.example/home')
  document.body.replaceChildren()
  await run({ kind: 'state' })
  expect(replies).toEqual([
    { id: 7, ok: true, result: shown },
    { id: 7, ok: true, result: { ...shown, isCopy: true } },
    { id: 7, ok: true, result: shown },
    { id: 7, ok: true, result: { ...shown, isHidden: true } },
    { id: 7, ok: true, result: { ...shown, blueprint: 'flow 1', canvasReady: false } },
    { id: 7, ok: true, result: { path: '/orders.example/home', host: null, blueprint: null, canvasReady: false } },
  ])
})

test('answers only when the canvas has done it', async () => {
  const asked: unknown[] = []
  const events = ['blueprint:fit', 'blueprint:select', 'kelm-preview-blocks'] as const
  for (const event of events) eventhub.on(event, (payload: unknown) => asked.push(payload))
  await run({ id: 1, kind: 'fit', target: 'g', options: { padding: 0.2, guid: 'other' } })
  await run({ id: 2, kind: 'select', target: ['g', 'h'] })
  await run({ id: 3, kind: 'blocks', blocks: [{ guid: 'g' }] })
  expect(asked).toEqual([{ padding: 0.2, guid: 'g' }, { guids: ['g', 'h'] }, [{ guid: 'g' }]])
  expect(replies).toEqual([])

  eventhub.emit('blueprint:select-complete', { guids: ['h'] })
  eventhub.emit('blueprint:preview-blocks-complete', { rendered: 1 })
  eventhub.emit('blueprint:fit-complete', { scale: 1, guids: ['g'] })
  await vi.runAllTimersAsync()
  expect(replies.toSorted((a, b) => a.id - b.id)).toEqual([
    { id: 1, ok: true, result: shown },
    { id: 2, ok: true, result: { ...shown, selected: ['h'] } },
    { id: 3, ok: true, result: { ...shown, rendered: 1 } },
  ])
})

test.each<[string, Partial<CanvasCommand> & { kind: string }, number]>([
  ['the canvas did not finish framing', { kind: 'fit' }, 10_000],
  ['the canvas did not finish rendering the delivered blocks', { kind: 'blocks', blocks: [] }, 20_000],
  ['blocks must be an array of action documents', { kind: 'blocks', blocks: {} }, 0],
  ['unknown canvas command: erase', { kind: 'erase' as never }, 0],
])('fails with "%s"', async (error, sent, waitMs) => {
  await run(sent)
  if (waitMs > 0) {
    await vi.advanceTimersByTimeAsync(waitMs - 1)
    expect(replies).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
  }
  expect(replies).toEqual([{ id: 7, ok: false, error }])
})

test('a window without a canvas says so at once, and what is no command gets no answer', async () => {
  document.body.replaceChildren()
  command('fit')
  command(null)
  await run({ kind: 'fit' })
  expect(replies).toEqual([{ id: 7, ok: false, error: 'this window is not showing a blueprint canvas' }])
})

test('the canvas stays where it is under a block that is being dragged', async () => {
  const stop = watchHand()
  const asked: unknown[] = []
  eventhub.on('blueprint:fit', (payload: unknown) => asked.push(payload))
  const hand = (event: string, buttons: number) => dispatchEvent(new PointerEvent(event, { buttons }))
  hand('pointerdown', 1)
  await run({ id: 1, kind: 'fit', target: 'late' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(replies).toEqual([{ id: 1, ok: false, error: 'the canvas did not finish framing' }])
  await run({ id: 2, kind: 'fit', target: 'g' })
  hand('pointerup', 0)
  expect(asked).toEqual([])
  await vi.advanceTimersByTimeAsync(0)
  expect(asked).toEqual([{ guid: 'g' }])
  stop()
})
