import { EventEmitter } from 'node:events'
import type { WebSocket } from 'ws'
import type { Site } from '../../packages/dev-cluster/site'
import { createRandom } from '../../packages/dev-cluster/store/random'
import { serve } from '../../packages/dev-cluster/transport/socket'

/**
 * One direction of a line: everything takes some milliseconds, and arrives in the order in which it was sent. How long
 * goes by the time, so that one message more or less leaves the rest of a session as it was.
 */
function createWay(seed: number) {
  const opened = Date.now()
  let next = opened
  return (arrive: () => void): void => {
    const now = Date.now()
    next = Math.max(next, now + createRandom(`${seed} ${now - opened}`).int(1, 12))
    setTimeout(arrive, next - now)
  }
}

/** A browser's `WebSocket` to a cluster in the same process. */
export const simulatedSocket = (site: Site, seed: number) =>
  class extends EventTarget {
    readonly OPEN = 1
    readyState = 0
    readonly #up = createWay(seed)
    readonly #down = createWay(seed)
    /** The cluster's end. Once it is closed, answers are lost, and so is what was on its way there. */
    readonly #end = Object.assign(new EventEmitter(), {
      send: (data: string) =>
        this.#isCut || this.#down(() => this.dispatchEvent(new MessageEvent('message', { data }))),
      close: () => {
        if (this.#isCut) return
        this.#isCut = true
        this.#end.emit('close')
        this.#down(() => this.dispatchEvent(new Event('close')))
      },
      terminate() {},
      ping() {},
    })
    #isCut = false

    constructor() {
      super()
      this.#down(() => {
        this.readyState = this.OPEN
        this.dispatchEvent(new Event('open'))
      })
      serve(site, this.#end as unknown as WebSocket, '')
    }
    send(text: string): void {
      this.#up(() => this.#isCut || this.#end.emit('message', Buffer.from(text)))
    }
    close(): void {
      this.#up(this.#end.close)
    }
  }
