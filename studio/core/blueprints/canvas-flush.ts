import { eventhub } from '../events/eventhub'
import { assistantCanvasReady, onAssistantCanvasFlush } from '../window/desktop'

/**
 * Has the canvas of this window send its edits before the Assistant writes to their blueprint. Every window answers, also
 * one without a canvas: the Assistant waits for all.
 */
export const answerCanvasFlush = (cluster: () => string): (() => void) =>
  onAssistantCanvasFlush(async ({ id, blueprint }) => {
    const writes: Promise<unknown>[] = []
    eventhub.emit('assistant:canvas-flush', { blueprint, wait: (write) => void writes.push(write) })
    await Promise.allSettled(writes)
    await assistantCanvasReady(cluster(), id)
  })
