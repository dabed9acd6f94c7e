import { channelOf } from '#libs/bridge'
import type { OperationName } from '#libs/bridge'
import type { BoxOptions, DesktopRuntime, Off, Page, PagePolicy, Rect, Sender, Served } from '#runtime/types'
import type { Views, Win, WindowOptions } from '#runtime/types'

/** The desktop runtime in memory, for unit tests: what the host did can be read, what the operator does can be said. */
export function createFakeRuntime({ workAreas = [{ x: 0, y: 0, width: 1920, height: 1080 }] } = {}) {
  const app = createEvents()
  const handlers = new Map<string, (from: Sender, ...args: unknown[]) => unknown>()
  const windows: FakeWindow[] = []
  const opened: string[] = []
  const boxes: BoxOptions[] = []
  const answers: number[] = []
  let quitting = false
  const served: { page?: (url: string) => Promise<Served>; grant?: Parameters<DesktopRuntime['net']['grants']>[0] } = {}

  const createWindow = (options: WindowOptions): FakeWindow => {
    const win = createFakeWindow(options, {
      focusing: () => windows.forEach((other) => (other.state.focused = false)),
      closed() {
        windows.splice(windows.indexOf(win), 1)
        if (windows.length === 0 && !quitting) app.emit('all-closed')
      },
    })
    windows.push(win)
    return win
  }

  const createView = () => ({
    page: createFakePage(),
    attach: () => {},
    detach: () => {},
    setBounds: () => {},
    setVisible: () => {},
    setPressable: () => {},
    drawn: async () => {},
    destroy: () => {},
  })

  const runtime = {
    app: {
      name: 'Kelm Studio',
      version: '3.3.0',
      packaged: false,
      webEngine: () => null,
      path: (of) => `/${of}`,
      lock: async () => true,
      ready: async () => {},
      async quit() {
        quitting = true
        app.emit('before-quit')
        for (const win of windows) if (!(await win.mayClose())) return void (quitting = false)
        app.emit('will-quit', () => {})
        for (const win of windows.toReversed()) win.destroy()
      },
      registerScheme: async () => {},
      setBadge: () => {},
      on: app.on,
    },
    windows: {
      create: createWindow,
      all: () => [...windows],
      focused: () => windows.find((win) => win.focused()) ?? null,
      of: (page) => windows.find((win) => win.page === page) ?? null,
      workAreas: () => workAreas,
    },
    views: { create: createView as Views['create'] },
    bridge: {
      handle: (channel, handler) => void handlers.set(channel, handler),
      on(channel, handler) {
        handlers.set(channel, handler)
        return () => void handlers.delete(channel)
      },
    },
    net: {
      serve: (page) => void (served.page = page),
      grants: (grant) => void (served.grant = grant),
      fetch: async () => Response.error(),
    },
    dialogs: {
      async message(box) {
        boxes.push(box)
        return { button: answers.shift() ?? box.cancelId ?? 0, checked: false }
      },
      open: async () => [],
      save: async () => null,
    },
    menus: { setApplicationMenu: () => {}, setAbout: () => {} },
    tray: { create: async () => ({ setMenu: () => {}, destroy: () => {} }) },
    notifications: { show: () => ({ close: () => {} }) },
    secrets: {
      available: () => true,
      backend: () => 'fake',
      encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0x5a),
      decrypt: (bytes) =>
        Buffer.from(bytes)
          .map((byte) => byte ^ 0x5a)
          .toString(),
      isRingLocked: () => false,
      isLocked: () => false,
      outdated: () => false,
      dropOldKey: () => {},
    },
    clipboard: { writeText: async () => {} },
    shell: {
      openExternal: async (url) => void opened.push(url),
      openPath: async (path) => void opened.push(path),
    },
  } satisfies DesktopRuntime

  return {
    runtime,
    emit: app.emit,
    windows,
    /** Addresses and folders handed to the operating system. */
    opened,
    /** Message boxes shown, and the buttons that the operator will press in the next ones. */
    boxes,
    answers,
    served,
    /** A page calls the bridge. */
    ask: async (from: Sender, name: OperationName, ...args: unknown[]): Promise<unknown> =>
      handlers.get(channelOf(name))?.(from, ...args),
  }
}

export type FakeRuntime = ReturnType<typeof createFakeRuntime>
export type FakePage = ReturnType<typeof createFakePage>
export type FakeWindow = ReturnType<typeof createFakeWindow>

let lastId = 0

export function createFakePage() {
  const events = createEvents()
  const policy: PagePolicy = {}
  const loads: string[] = []
  const sent: { channel: string; payload?: unknown }[] = []
  let address = 'about:blank'
  let zoom = 1
  const page = {
    id: ++lastId,
    destroyed: false,
    url: () => address,
    load: async (url: string) => {
      loads.push(url)
      address = url
    },
    reload: () => {},
    focus: () => {},
    send: (channel: string, payload?: unknown) => void sent.push({ channel, payload }),
    zoom: () => zoom,
    setZoom: (factor: number) => void (zoom = factor),
    capture: async (_share?: number) => ({ png: new Uint8Array(), width: 0, height: 0 }),
    takePress: async () => page.presses > 0 && page.presses-- > 0,
    policy: (given: PagePolicy) => void Object.assign(policy, given),
    claimKeys: () => () => {},
    on: events.on,

    emit: events.emit,
    rules: policy,
    /** Addresses that the host loaded. */
    loads,
    /** Presses of the operator for which no address has been opened yet. */
    presses: 0,
    /** The page itself goes somewhere, as by a link; false: it was kept from it. */
    goTo(url: string): boolean {
      const allowed = (policy.navigate?.(url, { page, url: address }) ?? 'allow') === 'allow'
      if (allowed) address = url
      return allowed
    },
    /** What the host pushed to the page, by operation. */
    pushes: (name: OperationName) => sent.filter((x) => x.channel === channelOf(name)).map((x) => x.payload),
    /** Has unsaved work, so closing asks. */
    holdsWork: false,
    /** Why it asks, in its own words. */
    reason: '',
  }
  return page satisfies Page
}

function createFakeWindow(options: WindowOptions, hooks: { focusing(): void; closed(): void }) {
  const events = createEvents()
  const page = createFakePage()
  const state = { focused: false, minimized: false, bounds: { x: 0, y: 0, width: 800, height: 600, ...options.bounds } }
  const win = {
    id: ++lastId,
    page,
    destroyed: false,
    bounds: (): Rect => state.bounds,
    contentSize: () => state.bounds,
    focused: () => state.focused,
    minimized: () => state.minimized,
    visible: () => !options.hidden,
    show: () => {},
    askForAttention: () => {},
    focus() {
      hooks.focusing()
      Object.assign(state, { focused: true, minimized: false })
      events.emit('focus')
    },
    async mayClose() {
      const askAgain = async () => (page.holdsWork ? page.reason : null)
      return !page.holdsWork || (await page.rules.unload?.(win, page.reason, askAgain)) === 'leave'
    },
    async close() {
      if (await win.mayClose()) win.destroy()
    },
    destroy() {
      if (win.destroyed) return
      events.emit('closing')
      win.destroyed = page.destroyed = true
      hooks.closed()
      events.emit('closed')
    },
    on: events.on,

    emit: events.emit,
    options,
    state,
  }
  return win satisfies Win
}

/** The sender of a request: the page's own top frame, or the frame given. */
export const senderOf = (page: Page, frame: Partial<NonNullable<Sender['frame']>> = {}): Sender => ({
  page,
  frame: { url: page.url(), top: true, ...frame },
})

function createEvents() {
  const listeners = new Map<string, Set<(payload: never) => void>>()
  return {
    on(event: string, listener: (payload: never) => void): Off {
      const known = listeners.get(event) ?? new Set()
      listeners.set(event, known.add(listener))
      return () => void known.delete(listener)
    },
    emit(event: string, payload?: unknown): void {
      for (const listener of listeners.get(event) ?? []) listener(payload as never)
    },
  }
}
