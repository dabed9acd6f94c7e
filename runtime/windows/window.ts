import { isShell, SHELL_ORIGIN } from '../addresses'
import type { Engine } from '../browser/engine'
import { createEvents } from '#libs/events'
import { capture } from './capture'
import { sizeOnScreen } from './free-place'
import type { NativeWindow, WindowChanges } from '../browser/extension'
import type { FrameHost, Frames } from '../browser/frames'
import { createPage, RUNTIME_WORLD } from '../pages/page'
import type { Shown, Stage, StudioPage } from '../pages/page'
import type { Shortcut } from '../desktop/shortcuts'
import type { Off, Rect, Win, WindowOptions } from '../types'

const CLOSE_AGAIN_MS = 1000

export interface NativePlace {
  engine: Engine
  host: FrameHost
  id: number
  tab: number | Promise<number>
}

/** A window as the runtime knows it; host modules see the `Win` in it. */
export interface StudioWindow extends Win {
  readonly page: StudioPage
  /** The studio's page that the operator sees: a view may lie over the window's own. */
  readonly front: StudioPage
  readonly native: NativePlace | null
  /** Tells the window where it will open. */
  placed(at: Rect): void
  /** The browser's window is there; `lost`: it is gone, and will have to be opened again. */
  opened(native: NativePlace): void
  lost(): void
  /** A new document stands where the shell page does. */
  navigated(url: string): void
  /** The shell page in it can be used. */
  shellReady(): void
  shellCrashed(): void
  sized(size: { width: number; height: number }): void
  moved(window: NativeWindow): void
  /** The keyboard came to the page, or moved between frames or windows. */
  checkFocus(page?: StudioPage): Promise<void>
  /** Whether the window may close. Asks the operator where a page holds something. */
  mayClose(): Promise<boolean>
  /** The window stays open after all: whoever agreed to lose something is asked again next time. */
  stay(): void
  /** Closes the window without asking. */
  closeNow(): void
  /** Tells that the window is about to close: its bounds are kept then. */
  announce(): void
  gone(): void
  retitle(title: string): void
  /** Adds a page above the others; `style` goes to its frame. */
  add(page: StudioPage, style: Style): void
  restyle(page: StudioPage, changes: Style): void
  remove(page: StudioPage): void
  /** Evaluates in the shell page; `asOperator`: as if pressed there. */
  shell(expression: string, asOperator?: boolean): Promise<unknown>
  /** The shell page is not there while the operator signs in. */
  readonly hasShell: boolean
  on: Win['on'] & ((event: 'shell-ready' | 'shell-left', listener: () => void) => Off)
  toggle(state: 'minimized' | 'maximized' | 'fullscreen'): void
  openDevTools(): void
  /** An editing command for whatever has the keyboard, by its keys: a page may have its own use for them. */
  edit(command: string, keys: Shortcut): void
}

type Style = Record<string, string>
const DEFAULT = { width: 1600, height: 1000 }
/** The modifier keys, as the browser's protocol numbers them. */
const [CTRL, META, SHIFT] = [2, 4, 8]
let lastId = 0

export function createWindow({
  options,
  shown,
  areas,
  closed,
  log,
  child,
}: {
  options: WindowOptions
  shown: Shown
  /** The usable part of each screen. */
  areas: () => readonly Rect[]
  closed: (window: StudioWindow) => void
  log: (...parts: unknown[]) => void
  /** A window that a page opened shows that page alone, without a shell. */
  child?: NativePlace
}): StudioWindow {
  type Told = 'opened' | 'closing' | 'closed' | 'resized' | 'focus' | 'shell-ready' | 'shell-left'
  const events = createEvents<Record<Told, void>>()
  const main = createPage({ bridge: options.bridge })
  const pages = new Map<StudioPage, Style>([[main, {}]])
  let native: NativePlace | null = child ?? null
  let shellStands = false
  let fresh = true
  let frames = new Map<StudioPage, Promise<string>>()
  let bounds: Partial<Rect> & typeof DEFAULT = { ...DEFAULT, ...options.bounds }
  let content: { width: number; height: number } = bounds
  let state: NativeWindow['state'] = 'normal'
  let focused = false
  let focusChecks = 0
  /** The page that had the keyboard last. */
  let typedIn = main
  let announced = false
  let destroyed = false

  const shell = async (expression: string, asOperator = false) => {
    if (!native || !shellStands) throw new Error('the shell page is not there')
    const { value } = await native.engine.frames.evaluate(native.host.id, RUNTIME_WORLD, expression, { asOperator })
    return value as unknown
  }
  const tellShell = (expression: string) => void shell(expression).catch(() => {})
  const update = (changes: WindowChanges) =>
    void native?.engine.browser.extension.call('updateWindow', native.id, changes).catch(() => {})

  /** The browser tells of new bounds only: a window can be minimised, or come back, without any. */
  const lookAtState = async () => {
    if (!native) return
    const { host } = native
    const found = await host.session.send('Browser.getWindowForTarget', { targetId: host.id }).catch(() => null)
    if (found) state = found.bounds.windowState
  }

  /** Makes the page's frame in the shell, empty at first. */
  const addFrame = async (page: StudioPage) => {
    const { engine, host, tab } = native!
    const add = `kelmShell.add(${page.id}, ${page === main && page.rules.open !== undefined}, ${JSON.stringify(pages.get(page))})`
    const element = await engine.frames.evaluate(host.id, RUNTIME_WORLD, add, { byValue: false })
    const { node } = await host.session.send('DOM.describeNode', { objectId: element.objectId! })
    shown.place(page, { frames: engine.frames, frame: node.frameId!, tab, kind: 'frame' })
    return node.frameId!
  }

  /** Sends a frame to an address. False: the load was stopped on the way, and what stood there still does. */
  const send = async (page: StudioPage, url: string, frameId?: string) => {
    page.loading = true
    // The address as the browser will write it: one without a path gets one.
    const expected = (page.expected = new URL(url).href)
    const { errorText } = await native!.host.session.send('Page.navigate', { url, frameId })
    // No request was sent, as on the way to another part of the same page.
    if (page.expected === expected) {
      page.expected = null
      page.loading = errorText !== undefined
    }
    if (!errorText) return true
    if (errorText === 'net::ERR_ABORTED') page.loading = false
    page.failed(errorText, url)
    return errorText !== 'net::ERR_ABORTED'
  }

  const showInFrame = async (page: StudioPage, url: string) => {
    const known = frames
    const adding = known.get(page) ?? addFrame(page)
    known.set(page, adding)
    const frameId = await adding
    // The shell may have been left, or the page sent elsewhere, in the meantime.
    if (known !== frames || page.wanted !== url) return
    await send(page, url, frameId)
    if (page === main) native?.host.session.tell('Page.resetNavigationHistory')
  }

  const leaveShell = () => {
    if (shellStands) {
      shellStands = false
      events.emit('shell-left')
    }
    frames = new Map()
    for (const page of pages.keys()) shown.place(page, null)
  }
  const enterShell = () => native!.host.session.tell('Page.navigate', { url: `${SHELL_ORIGIN}/` })
  const report = (error: unknown) => void (native && log('a page could not be shown:', error))

  const stageOf = (page: StudioPage): Stage => ({
    window,
    go(url) {
      const before = page.wanted
      page.wanted = url
      if (!native) return
      if (child) return void send(page, url).catch(report)
      if (page.isHome(url)) {
        if (shellStands) showInFrame(page, url).catch(report)
        else if (page.place) {
          leaveShell()
          enterShell()
        }
        return
      }
      if (page !== main) return log('a view may not leave the studio')
      const { engine, host, tab } = native
      const comesBack = shellStands
      leaveShell()
      shown.place(page, { frames: engine.frames, frame: host.id, tab, kind: 'away' })
      const left = async () => {
        if ((await send(page, url)) || !comesBack || page.wanted !== url) return
        // The load was stopped, as when the sign-in goes on in another browser: the page that was left is loaded again.
        page.wanted = before
        leaveShell()
        enterShell()
      }
      left().catch(report)
    },
    focus: () => tellShell(`kelmShell.focus(${page.id})`),
    zoom: (factor) => window.restyle(page, { zoom: String(factor) }),
    async capture(share) {
      if (!native) throw new Error('the window is not open')
      const place = shellStands ? (shell(`kelmShell.place(${page.id})`) as Promise<Rect>) : null
      const picture = await capture(native, place, share)
      if (shellStands && (await shell('kelmShell.isAsking()')))
        throw new Error('a question to the operator covers the window — try again once they have answered it')
      return picture
    },
  })

  const window: StudioWindow = {
    id: ++lastId,
    page: main,
    get front() {
      const isSeen = ([{ bridge }, { visibility }]: [StudioPage, Style]) =>
        bridge === 'studio' && visibility !== 'hidden'
      return [...pages].findLast(isSeen)?.[0] ?? main
    },
    on: events.on as StudioWindow['on'],
    shell,
    get hasShell() {
      return shellStands
    },
    get native() {
      return native
    },
    get destroyed() {
      return destroyed
    },
    bounds: () => ({ x: 0, y: 0, ...bounds }),
    contentSize: () => content,
    focused: () => focused && !destroyed,
    minimized: () => state === 'minimized',
    visible: () => native !== null && state !== 'minimized',

    show: () => window.focus(),
    focus() {
      if (!native) return
      // One that is minimised comes back as large as it was.
      update({ focused: true })
      // Without this the keyboard stays elsewhere.
      native.host.session.tell('Page.bringToFront')
    },
    askForAttention: () => update({ drawAttention: true }),
    async close() {
      window.announce()
      if (await window.mayClose()) window.closeNow()
    },
    destroy: () => window.closeNow(),

    async mayClose() {
      for (const page of pages.keys()) {
        if (await page.mayLeave()) continue
        window.stay()
        return false
      }
      return true
    },
    stay() {
      for (const page of pages.keys()) page.leaving = false
      announced = false
    },
    closeNow() {
      for (const page of pages.keys()) page.leaving = true
      if (!native) return window.gone()
      native.host.session.tell('Page.close')
      // The browser forgets to close a window in which a page is being led elsewhere.
      setTimeout(() => destroyed || window.closeNow(), CLOSE_AGAIN_MS).unref()
    },
    announce() {
      if (announced || destroyed) return
      announced = true
      events.emit('closing')
    },
    gone() {
      if (destroyed) return
      window.announce()
      leaveShell()
      destroyed = true
      native = null
      for (const page of pages.keys()) page.destroy()
      closed(window)
      events.emit('closed')
    },

    placed: (at) => void (bounds = at),
    opened(place) {
      // The window was closed before it was there.
      if (destroyed) return place.host.session.tell('Page.close')
      native = place
      events.emit('opened')
      enterShell()
    },
    lost() {
      native = null
      leaveShell()
    },
    navigated(url) {
      leaveShell()
      // For F5 in an opening window the browser loads the empty page again that the window began with.
      if (!isShell(url)) enterShell()
    },
    shellReady() {
      if (child || shellStands) return
      shellStands = true
      native!.host.session.tell('Page.resetNavigationHistory')
      // A new window has the keyboard, but the page in it has not.
      if (fresh && !options.hidden) native!.host.session.tell('Page.bringToFront')
      fresh = false
      window.retitle('')
      events.emit('shell-ready')
      for (const page of pages.keys()) if (page.wanted !== null) page.stage!.go(page.wanted)
    },
    shellCrashed() {
      leaveShell()
      enterShell()
    },
    sized(size) {
      content = size
      events.emit('resized')
    },
    moved(to) {
      state = to.state
      // A minimised window reports a place where it is not.
      if (to.state !== 'normal') return
      const { x, y, width, height } = to
      bounds = { x, y, width, height }
      const least = sizeOnScreen(to, { width: options.minWidth ?? 0, height: options.minHeight ?? 0 }, areas())
      if (least.width > width || least.height > height) {
        update({ width: Math.max(width, least.width), height: Math.max(height, least.height) })
      }
    },
    async checkFocus(page) {
      if (!native) return
      const check = ++focusChecks
      if (page) typedIn = page
      const looking = lookAtState()
      // A page that has the keyboard says so before it tells what was pressed there: nothing may be waited for.
      const now = page !== undefined || (await hasKeyboard(native.engine.frames, native.host.id))
      if (page === undefined) await looking
      if (check !== focusChecks || now === focused || destroyed) return
      focused = now
      if (focused) events.emit('focus')
    },

    async toggle(to) {
      await lookAtState()
      update({ state: state === to ? 'normal' : to })
    },
    openDevTools() {
      if (native) native.engine.browser.browser.tell('Target.openDevTools', { targetId: native.host.id })
    },
    edit(command, { key, shift }) {
      const letter = key.toUpperCase()
      native?.host.session.tell('Input.dispatchKeyEvent', {
        type: 'rawKeyDown',
        key,
        code: `Key${letter}`,
        windowsVirtualKeyCode: letter.charCodeAt(0),
        modifiers: (process.platform === 'darwin' ? META : CTRL) | (shift ? SHIFT : 0),
        commands: [command],
      })
    },

    retitle(title) {
      const text = JSON.stringify(title || (options.title ?? 'Kelm Studio'))
      // The browser takes no notice of a title that the shell page has already.
      tellShell(`document.title = ''; document.title = ${text}`)
    },
    add(page, style) {
      pages.set(page, style)
      page.stage = stageOf(page)
      if (shellStands && page.wanted !== null) page.stage.go(page.wanted)
    },
    restyle(page, changes) {
      pages.set(page, { ...pages.get(page), ...changes })
      tellShell(`kelmShell.style(${page.id}, ${JSON.stringify(changes)})`)
    },
    remove(page) {
      const below = [...pages].slice(0, [...pages.keys()].indexOf(page))
      pages.delete(page)
      frames.delete(page)
      shown.place(page, null)
      page.stage = null
      // Before it can be lost with the frame, the keyboard goes to the page below: nobody has typed in one above yet.
      if (page === typedIn) below.findLast(([, { visibility }]) => visibility !== 'hidden')?.[0].focus()
      tellShell(`kelmShell.remove(${page.id})`)
    },
  }
  main.stage = stageOf(main)
  main.on('loaded', async () => {
    const { place } = main
    // An operator who types in the page already keeps the keyboard there.
    if (place && !(await hasKeyboard(place.frames, place.frame))) main.focus()
  })
  if (child) {
    const { engine, host, tab } = child
    shown.place(main, { frames: engine.frames, frame: host.id, tab, kind: 'child' })
  }
  return window
}

const hasKeyboard = (frames: Frames, frame: string): Promise<boolean> =>
  frames.evaluate(frame, RUNTIME_WORLD, 'document.hasFocus()').then(
    ({ value }) => value === true,
    () => false,
  )
