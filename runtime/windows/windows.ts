import type { Engine, RunningEngine } from '../browser/engine'
import type { FrameHost } from '../browser/frames'
import { documentAddress } from '../pages/page'
import type { Shown, StudioPage } from '../pages/page'
import type { Asking, Rect, Win, WindowOptions, Windows } from '../types'
import { freePlace, insideFrame, sizeOnScreen } from './free-place'
import { createWindow } from './window'
import type { NativePlace, StudioWindow } from './window'

const BOX = { width: 480, height: 280 }
const DOUBLE_CLICK_MS = 500
const middleOf = (over: Rect, { width, height }: typeof BOX) => ({
  x: Math.round(over.x + (over.width - width) / 2),
  y: Math.round(over.y + (over.height - height) / 2),
})

/** Opens the windows and tells each what happens to it in the browser. */
export function createWindows({
  engineFor,
  shown,
  allClosed,
  hiddenClosed,
  drawMenu,
  log,
}: {
  engineFor: (hidden: boolean) => RunningEngine
  shown: Shown
  allClosed: () => void
  /** Nobody needs the browser of hidden windows at the moment. */
  hiddenClosed: () => void
  drawMenu: (window: StudioWindow) => void
  log: (...parts: unknown[]) => void
}) {
  const all = new Set<StudioWindow>()
  /** Windows that nobody sees, for pictures. */
  const hidden = new WeakSet<StudioWindow>()
  /** Windows that only carry a message box; host modules never see them. */
  const boxes = new WeakSet<StudioWindow>()
  /** Windows that pages opened. */
  const children = new WeakSet<StudioWindow>()
  // The extension knows a new window by its number, the protocol by its page: the one that comes first waits here.
  const arriving = new Map<number, (host: FrameHost) => void>()
  const arrived = new Map<number, FrameHost>()
  let workAreas: Rect[] = [{ x: 0, y: 0, width: 1920, height: 1200 }]
  const areas = () => workAreas.map(insideFrame)

  const isListed = (window: StudioWindow) => !boxes.has(window) && !hidden.has(window)
  const listed = () => [...all].filter(isListed)
  const closed = (window: StudioWindow) => {
    all.delete(window)
    if (isListed(window) && listed().length === 0) allClosed()
    if (hidden.has(window) && ![...all].some((one) => hidden.has(one))) hiddenClosed()
  }
  const shared = { shown, closed, log, areas }
  const create = (options: WindowOptions) => {
    const window = createWindow({ ...shared, options })
    const last = listed().at(-1)
    all.add(window)
    if (options.hidden) hidden.add(window)
    window.on('shell-ready', () => void (isListed(window) && drawMenu(window)))
    void open(window, () => {
      if (options.hidden) return
      const least = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 }
      const at = window.bounds()
      const hasPlace = options.bounds?.x !== undefined
      const place = hasPlace ? sizeOnScreen(at, at, areas()) : freePlace(at, least, areas(), last?.bounds())
      window.placed({ ...at, ...place })
    })
    return window
  }

  const open = async (window: StudioWindow, arrange = () => {}) => {
    try {
      const engine = await engineFor(hidden.has(window)).running()
      if (window.destroyed) return
      arrange()
      const { tab, ...place } = await engine.browser.extension.call('openWindow', window.bounds())
      const { id } = place
      const host = arrived.get(id) ?? (await new Promise<FrameHost>((resolve) => arriving.set(id, resolve)))
      arrived.delete(id)
      arriving.delete(id)
      // A page that is sent elsewhere before it runs can take its process down.
      await host.ready
      window.opened({ engine, host, id, tab })
      window.moved(place)
    } catch (error) {
      log('a window could not be opened:', error)
    }
  }

  const windowsIn = (engine: RunningEngine) => [...all].filter((window) => engineFor(hidden.has(window)) === engine)
  const byHost = (host: FrameHost) => [...all].find(({ native }) => native?.host === host)
  const byId = (engine: Engine, id: number) =>
    [...all].find(({ native }) => native?.id === id && native.engine === engine)

  /** A page opened a window of its own. What it may show is asked again for every address that it goes to. */
  const adoptChild = (engine: Engine, host: FrameHost, opener: string) => {
    const openedBy = shown.owner(engine.frames, opener)?.page
    const rules = openedBy?.rules
    const asOpener = openedBy && { page: openedBy, url: documentAddress(engine.frames, opener) }
    const found = host.session.send('Browser.getWindowForTarget', { targetId: host.id })
    const child: NativePlace = {
      engine,
      host,
      id: -1,
      tab: found.then(({ windowId }) => {
        child.id = windowId
        return engine.browser.extension.call('tabOf', windowId)
      }),
    }
    const options = { bounds: { width: 1280, height: 900 }, minWidth: 640, minHeight: 420 }
    const window = createWindow({ ...shared, options, child })
    const open = (url: string, from: Asking) => rules?.open?.(url, from) ?? 'deny'
    window.page.policy({
      open,
      navigate(url, from) {
        // An empty window goes where its opener sends it, and by a press there.
        const isEmpty = from.url === '' || from.url === 'about:blank'
        return open(url, (isEmpty && asOpener) || from) === 'child' ? 'allow' : 'deny'
      },
      unload: rules?.unload,
    })
    all.add(window)
    children.add(window)
    // After a double click its second press has put the opener's window in front again.
    const stopFollowing = openedBy?.on('pressed', window.focus)
    setTimeout(() => stopFollowing?.(), DOUBLE_CLICK_MS).unref()
    const arrange = async () => {
      const { windowId: id, bounds } = await found
      const at = { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height }
      window.moved({ id, state: 'normal', ...at })
      // A page may ask for the whole height of the screen, and the frame comes on top.
      const size = sizeOnScreen(at, at, areas())
      if (size.width < at.width || size.height < at.height)
        await engine.browser.extension.call('updateWindow', id, size)
    }
    arrange().catch(() => {})
  }

  /** Listens to a browser that was just started. */
  const watch = async (engine: Engine) => {
    const { browser, frames } = engine
    frames.on('page', ({ host, opener }) => {
      if (opener) return adoptChild(engine, host, opener)
      // The studio's windows begin empty; any other is the browser's own, as when Ctrl+N is pressed while a page loads.
      if (frames.url(host.id) !== 'about:blank') return host.session.tell('Page.close')
      host.session.send('Browser.getWindowForTarget', { targetId: host.id }).then(
        ({ windowId }) => {
          const waiting = arriving.get(windowId)
          if (waiting) waiting(host)
          else arrived.set(windowId, host)
        },
        () => {},
      )
    })
    frames.on('pageClosed', ({ host }) => byHost(host)?.gone())
    browser.extension.on('bounds', (place) => byId(engine, place.id)?.moved(place))
    // Read before a window opens: its place has to fit the screens.
    workAreas = await browser.extension.call('displays')
  }

  const windows: Windows = {
    create,
    all: listed,
    focused: () => listed().find((window) => window.focused()) ?? null,
    of: (page) => (page as StudioPage).stage?.window ?? null,
    workAreas: () => workAreas,
  }
  return {
    windows,
    watch,
    byHost,
    /** The browser ended: everything that stood in it is opened again. Answers whether there was anything. */
    reopen(lost: RunningEngine): boolean {
      for (const window of windowsIn(lost)) {
        window.lost()
        // A window that a page opened means nothing without that page.
        if (children.has(window) || boxes.has(window)) window.gone()
        else void open(window)
      }
      return windowsIn(lost).length > 0
    },
    /** The browser doesn't come back, and so neither do its windows. */
    giveUp: (lost: RunningEngine) => windowsIn(lost).forEach((window) => window.gone()),
    all: () => [...all],

    /** A window in which a box can be shown now: the one asked for, the one in front, else a small one of its own. */
    async forBox(parent?: Win): Promise<{ window: StudioWindow; done: () => void }> {
      const candidates = parent ? [parent as StudioWindow] : listed().toSorted((a, b) => +b.focused() - +a.focused())
      const standing = candidates.find((window) => window.hasShell && !hidden.has(window))
      if (standing) return { window: standing, done: () => {} }
      const over = parent?.bounds()
      const window = create({ bounds: { ...BOX, ...(over && middleOf(over, BOX)) } })
      boxes.add(window)
      await new Promise<void>((resolve) => {
        window.on('shell-ready', resolve)
        window.on('closed', resolve)
      })
      return { window, done: window.destroy }
    },
  }
}
export type StudioWindows = ReturnType<typeof createWindows>
