import type { CanvasCommand, CanvasState } from '#libs/records'
import { isObject } from '#libs/values'
import { CanvasEvents, canvasTargetPayload } from './canvas-control'
import { ClusterSocket } from '../cluster/cluster-socket'
import { onCanvasCommand, replyCanvasCommand } from '../window/desktop'
import { shareBesidePanel } from '../window/room'
import { eventhub, type EventName } from '../events/eventhub'
import { onceHandIsFree } from '../keys-and-pointer/free-hand'
import { Logger } from '../events/logger'
import type { StudioEvents } from '../events/studio-events'

// The canvas has less time than the host process waits, so that the caller gets the reason that is given here.
const CANVAS_WAIT_MS = 10_000
const BLOCKS_WAIT_MS = 20_000
const EDITOR_PATH = /^\/([^/]+)\/blueprints\/view\/([^/?#]+)/

const log = new Logger('CanvasRemote')

const canvasElement = () => document.getElementById('blueprint-template')

export function readCanvasState(): CanvasState {
  const path = location.pathname
  const [, host, name] = EDITOR_PATH.exec(path) ?? []
  // The address may hold a short id. Only the canvas knows its guid, once it shows the blueprint.
  const canvas = canvasElement()
  const { blueprint: drawn, copy } = canvas?.dataset ?? {}
  const besidePanel = shareBesidePanel()
  return {
    path,
    host: host ? decodeURIComponent(host).toLowerCase() : null,
    blueprint: name ? drawn || decodeURIComponent(name) : null,
    canvasReady: Boolean(drawn),
    ...(copy !== undefined && ClusterSocket.state === 'open' && { isCopy: true }),
    ...(canvas && getComputedStyle(canvas).visibility === 'hidden' && { isHidden: true }),
    ...(besidePanel < 1 && { besidePanel }),
  }
}

export interface CanvasWait<Done extends EventName> {
  ask(): void
  completeEvent: Done
  /** The error that the caller gets when the canvas does not answer in time. */
  failure: string
  waitMs?: number
}

/** Asks the canvas for something over the event bus and waits until it is drawn. */
export function awaitCanvasEvent<Done extends EventName>(wait: CanvasWait<Done>): Promise<StudioEvents[Done][0]> {
  const { ask, completeEvent, failure, waitMs = CANVAS_WAIT_MS } = wait
  return new Promise((resolve, reject) => {
    if (!canvasElement()) throw new Error('this window is not showing a blueprint canvas')
    let callOff = () => {}
    const stop = () => {
      clearTimeout(timer)
      callOff()
      eventhub.off(completeEvent, complete)
    }
    const complete = (...[done]: StudioEvents[Done]) => {
      stop()
      resolve(done)
    }
    const timer = setTimeout(() => {
      stop()
      reject(new Error(failure))
    }, waitMs)
    callOff = onceHandIsFree(() => {
      eventhub.on(completeEvent, complete)
      ask()
    })
  })
}

export const requestCanvasFit = (target?: unknown, options?: unknown) =>
  awaitCanvasEvent({
    ask: () => eventhub.emit(CanvasEvents.FIT, { ...(isObject(options) && options), ...canvasTargetPayload(target) }),
    completeEvent: 'blueprint:fit-complete',
    failure: 'the canvas did not finish framing',
  })

export const requestCanvasSelect = (target?: unknown) =>
  awaitCanvasEvent({
    ask: () => eventhub.emit(CanvasEvents.SELECT, canvasTargetPayload(target)),
    completeEvent: 'blueprint:select-complete',
    failure: 'the canvas did not finish selecting',
  })

async function deliverBlocks(blocks: unknown): Promise<CanvasState> {
  if (!Array.isArray(blocks)) throw new Error('blocks must be an array of action documents')
  window.__kelmPreviewBlocks = blocks
  const done = await awaitCanvasEvent({
    ask: () => eventhub.emit('kelm-preview-blocks', blocks),
    completeEvent: 'blueprint:preview-blocks-complete',
    failure: 'the canvas did not finish rendering the delivered blocks',
    waitMs: BLOCKS_WAIT_MS,
  })
  return { ...readCanvasState(), rendered: done.rendered }
}

export async function runCanvasCommand({ kind, target, options, blocks }: CanvasCommand): Promise<CanvasState> {
  switch (kind) {
    case 'state':
      return readCanvasState()
    case 'fit':
      await requestCanvasFit(target, options)
      return readCanvasState()
    case 'select': {
      const done = await requestCanvasSelect(target)
      return { ...readCanvasState(), selected: [...done.guids] }
    }
    case 'blocks':
      return deliverBlocks(blocks)
    default:
      throw new Error(`unknown canvas command: ${String(kind)}`)
  }
}

async function answer(command: CanvasCommand): Promise<void> {
  const { id, kind } = command
  try {
    replyCanvasCommand({ id, ok: true, result: await runCanvasCommand(command) })
  } catch (failure) {
    log.warn('canvas command failed', kind, failure)
    replyCanvasCommand({ id, ok: false, error: (failure instanceof Error && failure.message) || String(failure) })
  }
}

/** Carries out what the host process asks of this window's canvas. Every command gets its reply. */
export function listenCanvasCommands(): () => void {
  return onCanvasCommand((command: unknown) => {
    if (typeof command === 'object' && command !== null) setTimeout(answer, 0, command as CanvasCommand)
  })
}
