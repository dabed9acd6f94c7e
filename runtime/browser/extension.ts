import { createEvents } from '#libs/events'
import type { Connection, Session } from './protocol'
import type { WindowState } from './protocol-types'
import type { Off, Rect } from '../types'

type Id = number
export interface NativeWindow extends Rect {
  id: Id
  state: WindowState
}

export interface WindowChanges {
  width?: number
  height?: number
  focused?: true
  drawAttention?: true
  state?: NativeWindow['state']
}

/** The commands that `extension/worker.js` carries out. */
interface Commands {
  openWindow(bounds: Partial<Rect>): NativeWindow & { tab: Id }
  updateWindow(id: Id, changes: WindowChanges): void
  tabOf(window: Id): Id
  setRules(remove: Id[], add: HeaderRule[]): void
  displays(): Rect[]
  copy(text: string): void
  notify(id: string, title: string, message: string): void
  closeNotification(id: string): void
  askSavePath(name: string): string | null
  /** Sends a request and answers the status. The body waits to be read. */
  request(id: Id, address: string, what: RequestInit): number
  readAnswer(id: Id): { base64: string; isLast: boolean }
  leaveAnswer(id: Id): void
  /** Cuts a part out of a picture of a window that is so many pixels wide; both pictures in base64. */
  crop(png: string, part: Rect, windowWidth: number): string
}

/** The events that `extension/worker.js` tells by itself. */
interface Events {
  bounds: NativeWindow
  notificationClicked: string
  notificationClosed: string
  /** The extension's process is gone, and answers no more calls. */
  crashed: void
}

export interface HeaderRule {
  id: Id
  condition: Record<string, unknown>
  action: { type: 'modifyHeaders'; requestHeaders?: HeaderChange[]; responseHeaders?: HeaderChange[] }
}
interface HeaderChange {
  header: string
  operation: 'set'
  value: string
}

/** What the browser offers to extensions only: windows, header rules, notifications and the like. */
export interface Extension {
  call<C extends keyof Commands>(command: C, ...args: Parameters<Commands[C]>): Promise<ReturnType<Commands[C]>>
  on<E extends keyof Events>(event: E, listener: (payload: Events[E]) => void): Off
  /** Asks once more, to learn why an address isn't reached, as "net::ERR_NAME_NOT_RESOLVED". Scripts aren't told. */
  obstacleTo(url: string): Promise<string | undefined>
}

const BINDING = 'kelmHost'

export async function createExtension({ browser, session }: Connection, folder: string): Promise<Extension> {
  const events = createEvents<Events & { ready: void }>()
  let worker: Session | undefined

  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    if (targetInfo.type !== 'service_worker') return
    worker = session(sessionId)
    worker.on('Runtime.bindingCalled', ({ payload }) => {
      const [event, data] = JSON.parse(payload) as [keyof Events, never]
      events.emit(event, data)
    })
    worker.on('Inspector.targetCrashed', () => events.emit('crashed'))
    // The worker says "ready" by itself. Evaluating anything before that would block this session for good.
    worker.tell('Runtime.enable')
    worker.tell('Runtime.addBinding', { name: BINDING })
    worker.tell('Runtime.runIfWaitingForDebugger')
  })

  const ready = new Promise<void>((resolve) => events.on('ready', resolve))
  await browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'service_worker' }],
  })
  await browser.send('Extensions.loadUnpacked', { path: folder })
  await ready

  return {
    on: events.on,
    async obstacleTo(url) {
      const options = { disableCache: true, includeCredentials: false }
      const { resource } = await worker!.send('Network.loadNetworkResource', { url, options })
      if (resource.stream) worker!.tell('IO.close', { handle: resource.stream })
      return resource.netErrorName
    },
    async call(command, ...args) {
      const { result, exceptionDetails } = await worker!.send('Runtime.evaluate', {
        expression: `commands.${command}(...${JSON.stringify(args)})`,
        awaitPromise: true,
        returnByValue: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value as never
    },
  }
}
