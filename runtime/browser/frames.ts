import { createEvents } from '#libs/events'
import type { Connection, Session } from './protocol'
import type { AttachedTarget, PageDialog, PausedRequest, RemoteObject } from './protocol-types'

/** A window's page, or a frame in it that runs in a process of its own: each has a session and several frames. */
export interface FrameHost {
  session: Session
  /** Also the id of its root frame. */
  id: string
  contexts: Map<number, Context>
  /** The page has all that it needs from this process, and runs. */
  ready: Promise<void>
}
export interface Context {
  host: FrameHost
  id: number
  /** Other than the number, which counts anew in each process, it never names another document's scripts. */
  uniqueId: string
  frame: string
  origin: string
  /** Empty for the page's own scripts. */
  world: string
}
interface Frame {
  parent?: string
  url: string
  /** This process served the frame's document, not the network. */
  isOurs?: boolean
}

interface FrameEvents {
  /** A new top page: a window that was asked for, or one that a page's frame opened. */
  page: { host: FrameHost; opener?: string }
  pageClosed: { host: FrameHost }
  /** A new document, once for each world in it. */
  context: { context: Context }
  message: { host: FrameHost; binding: string; context: Context; text: string }
  request: { host: FrameHost; request: PausedRequest }
  navigated: { frame: string; url: string; inPlace: boolean; unreachable: boolean }
  asked: { frame: string; url: string }
  started: { frame: string }
  loaded: { host: FrameHost }
  crashed: { host: FrameHost }
  dialog: { host: FrameHost; dialog: PageDialog }
  console: { host: FrameHost; level: string; text: string; source: string; line: number }
}

export interface FrameScripts {
  /** Functions through which scripts speak to this process; a world's name keeps one out of the page's own scripts. */
  bindings: { name: string; world?: string }[]
  /** Run in every new document of the frame, and of those in it, before its own scripts. */
  scripts(frame: string): { source: string; world?: string }[]
  /** Addresses whose requests are handed to `request` instead of the network. */
  served: string
}

/** Attaches to every page and frame of the browser before it runs anything, and keeps track of what they show. */
export function createFrames({ browser, session, forget }: Connection, { bindings, scripts, served }: FrameScripts) {
  const events = createEvents<FrameEvents>()
  const frames = new Map<string, Frame>()
  const hosts = new Map<string, FrameHost>()
  /** The address of the document that this process answered last, by frame. */
  const answered = new Map<string, string>()

  const attach = ({ sessionId, targetInfo }: AttachedTarget) => {
    const own = session(sessionId)
    const { targetId: id, type, openerFrameId } = targetInfo
    // Every command leaves at once; the page waits until the last one has taken effect.
    const run = () =>
      own.send('Runtime.runIfWaitingForDebugger').then(
        () => {},
        () => {},
      )
    if (type !== 'page' && type !== 'iframe') return void run()
    own.tell('Page.enable')
    own.tell('Runtime.enable')
    own.tell('Inspector.enable')
    own.tell('Log.enable')
    for (const { name, world } of bindings) own.tell('Runtime.addBinding', { name, executionContextName: world })
    for (const { source, world } of scripts(id))
      own.tell('Page.addScriptToEvaluateOnNewDocument', { source, worldName: world, runImmediately: true })
    own.tell('Fetch.enable', { patterns: [{ urlPattern: served }, { urlPattern: '*', resourceType: 'Document' }] })
    own.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
    const host: FrameHost = { session: own, id, contexts: new Map(), ready: run() }
    hosts.set(id, host)
    if (!frames.has(id)) frames.set(id, { url: targetInfo.url })
    listen(host)
    if (type === 'page') events.emit('page', { host, opener: openerFrameId })
  }

  const detach = ({ sessionId }: { sessionId: string }) => {
    const own = session(sessionId)
    forget(sessionId)
    for (const host of hosts.values()) {
      if (host.session !== own) continue
      hosts.delete(host.id)
      if (!frames.get(host.id)?.parent) {
        frames.delete(host.id)
        answered.delete(host.id)
        events.emit('pageClosed', { host })
      }
    }
  }

  const listen = (host: FrameHost) => {
    const { on } = host.session
    on('Target.attachedToTarget', attach)
    on('Target.detachedFromTarget', detach)

    on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData
      const known = {
        host,
        id: context.id,
        uniqueId: context.uniqueId,
        frame: frameId,
        origin: context.origin,
        world: isDefault ? '' : context.name,
      }
      host.contexts.set(context.id, known)
      events.emit('context', { context: known })
    })
    on('Runtime.executionContextDestroyed', ({ executionContextId }) => host.contexts.delete(executionContextId))
    on('Runtime.executionContextsCleared', () => host.contexts.clear())
    on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const context = host.contexts.get(executionContextId)
      if (context) events.emit('message', { host, binding: name, context, text: payload })
    })

    on('Page.frameAttached', ({ frameId, parentFrameId }) => frames.set(frameId, { parent: parentFrameId, url: '' }))
    // A frame that moves to another process is detached here with the reason "swap" and goes on there.
    on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason !== 'remove') return
      frames.delete(frameId)
      answered.delete(frameId)
    })
    on('Page.frameNavigated', ({ frame }) => {
      const unreachable = frame.unreachableUrl !== undefined
      const url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '')
      const isOurs = !unreachable && answered.get(frame.id) === frame.url
      frames.set(frame.id, { parent: frame.parentId, url, isOurs })
      events.emit('navigated', { frame: frame.id, url, inPlace: false, unreachable })
    })
    on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      frames.set(frameId, { ...frames.get(frameId), url })
      events.emit('navigated', { frame: frameId, url, inPlace: true, unreachable: false })
    })
    on('Page.frameRequestedNavigation', ({ frameId, url }) => events.emit('asked', { frame: frameId, url }))
    on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      // A way through the history is announced by this alone, before the page is asked whether it may go.
      if (navigationType === 'historyDifferentDocument') events.emit('asked', { frame: frameId, url })
      else events.emit('started', { frame: frameId })
    })
    on('Page.loadEventFired', () => events.emit('loaded', { host }))
    on('Page.javascriptDialogOpening', (dialog) => events.emit('dialog', { host, dialog }))
    on('Fetch.requestPaused', (request) => events.emit('request', { host, request }))
    on('Inspector.targetCrashed', () => events.emit('crashed', { host }))

    /** The browser keeps what a message speaks of, whole pages that were left included, until it is told. */
    const release = (objects: RemoteObject[] = []) => {
      if (!objects.some(({ objectId }) => objectId)) return
      host.session.tell('Runtime.discardConsoleEntries')
      host.session.tell('Runtime.releaseObjectGroup', { objectGroup: 'console' })
    }
    on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      release(args)
      const { url = '', lineNumber = -1 } = stackTrace?.callFrames[0] ?? {}
      const text = args.map(({ value, description }) => description ?? String(value)).join(' ')
      events.emit('console', { host, level: type, text, source: url, line: lineNumber + 1 })
    })
    on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url = '', lineNumber } }) =>
      events.emit('console', {
        host,
        level: 'error',
        text: exception?.description ?? text,
        source: url,
        line: lineNumber + 1,
      }),
    )
    on('Log.entryAdded', ({ entry: { level, text, url = '', lineNumber = -1, args } }) => {
      release(args)
      events.emit('console', { host, level, text, source: url, line: lineNumber + 1 })
    })
  }

  browser.on('Target.attachedToTarget', attach)
  browser.on('Target.detachedFromTarget', detach)
  browser.tell('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  })

  const run = async ({ host, uniqueId }: Context, expression: string, { byValue = true, asOperator = false } = {}) => {
    const { result, exceptionDetails } = await host.session.send('Runtime.evaluate', {
      expression,
      uniqueContextId: uniqueId,
      awaitPromise: true,
      returnByValue: byValue,
      userGesture: asOperator,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result
  }

  /** The scripts of a frame's current document that run in one of its worlds. */
  const contextOf = (frame: string, world: string) => {
    for (const at of outwards(frame)) {
      const contexts = [...(hosts.get(at)?.contexts.values() ?? [])]
      const context = contexts.find((known) => known.frame === frame && known.world === world)
      if (context) return context
    }
    throw new Error('the page is not there')
  }

  /** The frame itself, then the ones around it. */
  function* outwards(id: string) {
    for (let at: string | undefined = id; at; at = frames.get(at)?.parent) yield at
  }

  return {
    on: events.on,
    outwards,
    run,
    /** Runs an expression in a frame's current document; `asOperator`: as if pressed, which some things need. */
    evaluate: async (frame: string, world: string, expression: string, how?: Parameters<typeof run>[2]) =>
      run(contextOf(frame, world), expression, how),
    all: () => [...frames.keys()],
    /** The origin of a frame's current document. */
    origin: (frame: string) => contextOf(frame, '').origin,
    url: (id: string) => frames.get(id)?.url ?? '',
    /** This process answers the document that a frame is about to show. */
    answering: (id: string, url: string) => void answered.set(id, url),
    /** Whether this process answered the document that the frame shows now. */
    isOurs: (id: string) => frames.get(id)?.isOurs === true,
  }
}
export type Frames = ReturnType<typeof createFrames>
