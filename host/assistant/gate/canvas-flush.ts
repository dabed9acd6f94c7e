import { messageOf } from '#libs/values'
import { randomBytes } from 'node:crypto'
import type { Logger } from '../../lib/types'

/** The longest that a write waits for the windows. */
export const FLUSH_TIMEOUT_MS = 1500

export interface CanvasFlushRequest {
  id: string
  blueprint: string
}

/**
 * Asks the canvases of a cluster to send what they hold back, before the Assistant writes: a canvas writes whole blocks,
 * and one that was edited before would put the older state back. The write goes ahead in any case.
 */
export function createCanvasFlush<Page>({
  send,
  log,
  timeoutMs = FLUSH_TIMEOUT_MS,
  randomId = () => randomBytes(8).toString('hex'),
}: {
  /** Answers the pages that were asked. */
  send(cluster: string, request: CanvasFlushRequest): readonly Page[]
  log: Logger
  timeoutMs?: number
  randomId?: () => string
}) {
  const open = new Map<string, { cluster: string; waiting: Set<Page>; end(): void }>()

  function ask(cluster: string, request: CanvasFlushRequest): Set<Page> {
    try {
      return new Set(send(cluster, request))
    } catch (error) {
      log.warn('could not ask the canvases to flush:', messageOf(error))
      return new Set()
    }
  }

  return {
    /** Never fails. */
    async flush(cluster: string, blueprint: string): Promise<void> {
      const id = `flush-${randomId()}`
      const waiting = ask(cluster, { id, blueprint })
      if (!waiting.size) return
      await new Promise<void>((resolve) => {
        const end = () => {
          clearTimeout(timer)
          open.delete(id)
          resolve()
        }
        const timer = setTimeout(() => {
          log.warn('wrote to a blueprint on', cluster, 'without hearing from every window')
          end()
        }, timeoutMs)
        open.set(id, { cluster, waiting, end })
      })
    },

    /** A page has nothing to send any more. True: it was waited for. */
    ready(cluster: string, id: string, page: Page): boolean {
      const request = open.get(id)
      if (request?.cluster !== cluster || !request.waiting.delete(page)) return false
      if (!request.waiting.size) request.end()
      return true
    },
  }
}

export type CanvasFlush<Page> = ReturnType<typeof createCanvasFlush<Page>>
