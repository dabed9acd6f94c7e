import { toBrowser, toHost, isOwn } from '../addresses'
import type { BridgeKind } from '../bridge-script'
import { bridgeMessage } from './bridge-messages'
import { createEvents } from '#libs/events'
import type { Frames } from '../browser/frames'
import { parseKeys } from '../desktop/shortcuts'
import type { Off, Page, PagePolicy, Win } from '../types'

interface PageEvents {
  loaded: void
  replaced: void
  destroyed: void
  'load-failed': { code: number; text: string; url: string; top: boolean }
  gone: { reason: string; exitCode: number }
  pressed: void
  'bridge-failed': { script: string; message: string }
  console: { level: string; text: string; source: string; line: number }
}

/** The frame in which a window shows a page at the moment. */
export interface Place {
  frames: Frames
  frame: string
  tab: number | Promise<number>
  /** In a frame of the shell page, in its stead while the operator signs in, or in a window that a page opened. */
  kind: 'frame' | 'away' | 'child'
}

/** What shows a page: a window, or a view in it. */
export interface Stage {
  readonly window: Win
  /** Shows the browser's address in the way that suits it; a window that is still opening does so then. */
  go(url: string): void
  focus(): void
  zoom(factor: number): void
  capture(share?: number): Promise<{ png: Uint8Array; width: number; height: number }>
}

/** A page as the runtime knows it; host modules see the `Page` in it. */
export interface StudioPage extends Page {
  /** The first part of its origin's name: each view of a window has one of its own. */
  readonly name: string
  readonly bridge: BridgeKind | 'none'
  readonly rules: PagePolicy
  place: Place | null
  stage: Stage | null
  /** The address that the window shows when it opens, perhaps for the second time, as the browser knows it. */
  wanted: string | null
  /** The address of a load by this process that has not sent its first request yet. It is not the page's own choice. */
  expected: string | null
  /** The address to which the page was last let go. A redirect speaks for that address, not for the page. */
  admitted: string
  /** This process sent the page somewhere, and nothing new has been shown yet. */
  loading: boolean
  /** An address that the page itself asked for and that has not been left for yet. */
  asked: string | null
  /** The page holds nothing, or the operator agreed to lose it. */
  leaving: boolean
  emit: ReturnType<typeof createEvents<PageEvents>>['emit']
  on: Page['on'] & ((event: 'pressed', listener: () => void) => Off)
  /** Whether the browser's address belongs to the studio and so is shown inside the window's own frame. */
  isHome(url: string): boolean
  /** The frame shows another address of the browser's; `address`: the same in the words of host modules. */
  navigated(url: string, address: string): void
  /** The operator pressed a key or button in one of its frames. */
  pressed(): void
  /** Tells the current document which keys are not for it. */
  takeKeys(): void
  /** The operator pressed some of them. */
  keysTaken(keys: string): void
  /** `reason`: as the browser names it, "net::ERR_...". */
  failed(reason: string, url: string): void
  mayLeave(): Promise<boolean>
  /** Whether the operator agrees to lose unsaved work. Whoever asks meanwhile gets the same answer. */
  mayLose(): Promise<boolean>
  destroy(): void
}

/** The world in which the runtime's own scripts run, out of the page's reach. */
export const RUNTIME_WORLD = 'kelm-runtime'

/** The browser's own numbers for the failures that operators meet. */
const FAILURES: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_EMPTY_RESPONSE: -324,
}

let lastId = 0

export function createPage({
  name = 'app',
  bridge = 'studio',
}: { name?: string; bridge?: StudioPage['bridge'] } = {}): StudioPage {
  const events = createEvents<PageEvents>()
  let destroyed = false
  let current = ''
  let zoom = 1
  let isPressed = false
  // In development the studio comes from a server of its own.
  let home: string | null = null
  let asking: Promise<boolean> | null = null
  const claims = new Set<{ keys: string; act: () => void }>()

  const page: StudioPage = {
    id: ++lastId,
    name,
    bridge,
    rules: {},
    place: null,
    stage: null,
    wanted: null,
    expected: null,
    admitted: '',
    loading: false,
    asked: null,
    leaving: false,
    on: events.on as StudioPage['on'],
    emit: events.emit,

    get destroyed() {
      return destroyed
    },
    url: () => current,
    isHome: (url) => isOwn(url) || (home !== null && new URL(url).origin === home),
    navigated(url, address) {
      current = address
      page.wanted = url
    },
    pressed() {
      isPressed = true
      events.emit('pressed')
    },
    async takePress() {
      // Waits until the page has answered: its message about the last press arrives before that.
      await page.place?.frames.evaluate(page.place.frame, RUNTIME_WORLD, '').catch(() => {})
      const answer = isPressed
      isPressed = false
      return answer
    },
    failed(reason, url) {
      const text = reason.replace('net::', '')
      events.emit('load-failed', { code: FAILURES[text] ?? FAILURES.ERR_FAILED!, text, url: toHost(url), top: true })
    },

    async load(url) {
      if (destroyed) return
      const target = toBrowser(url, name)
      if (!isOwn(target)) home = new URL(target).origin
      if (!(await page.mayLeave()) || destroyed) return
      const settled = new Promise<void>((resolve) => {
        const offs = (['loaded', 'load-failed', 'gone', 'destroyed'] as const).map((event) =>
          events.on(event, () => {
            offs.forEach((off) => off())
            resolve()
          }),
        )
      })
      page.wanted = target
      page.stage?.go(target)
      await settled
    },

    async reload() {
      // To load again what stands there now would stop the page that is on its way.
      if (page.place && (await page.mayLeave()) && !page.loading) run('location.reload()', RUNTIME_WORLD)
    },
    focus: () => page.stage?.focus(),
    send(channel, payload) {
      run(bridgeMessage({ ch: channel, data: payload }), '')
    },
    zoom: () => zoom,
    setZoom(factor) {
      zoom = factor
      page.stage?.zoom(factor)
    },
    capture: (share) => page.stage?.capture(share) ?? Promise.reject(new Error('the page is not shown')),
    policy(rules) {
      Object.assign(page.rules, rules)
      if (rules.keys) page.takeKeys()
    },
    takeKeys: () => tellKeys(page.rules.button),
    keysTaken(keys) {
      const act = [...claims].findLast((claim) => claim.keys === keys)?.act ?? page.rules.keys?.[keys]
      act?.()
    },
    claimKeys(keys, act): Off {
      const claim = { keys, act }
      claims.add(claim)
      tellKeys()
      return () => void (claims.delete(claim) && tellKeys())
    },

    async mayLeave() {
      if (page.leaving || !page.place || !page.rules.unload) return true
      page.leaving = (await reasonToStay()) === null || (await page.mayLose())
      return page.leaving
    },
    mayLose: () => (asking ??= askOperator().finally(() => (asking = null))),
    destroy() {
      if (destroyed) return
      destroyed = true
      page.place = page.stage = null
      events.emit('destroyed')
    },
  }
  const tellKeys = (button?: PagePolicy['button']) => {
    const all = [...Object.keys(page.rules.keys ?? {}), ...[...claims].map(({ keys }) => keys)]
    const taken = all.map((keys) => parseKeys(keys, keys))
    run(`kelmGuard.take(${JSON.stringify(taken)}, ${JSON.stringify(button)})`, RUNTIME_WORLD)
  }
  /** Why the page holds its window, null if it doesn't. `unheard`: the answer for a page that can't be asked. */
  const reasonToStay = async (unheard: string | null = null): Promise<string | null> => {
    if (!page.place) return null
    const { frames, frame } = page.place
    const asked = frames.evaluate(frame, RUNTIME_WORLD, 'kelmGuard.reasonToStay()')
    return asked.then(
      ({ value }) => value as string | null,
      () => unheard,
    )
  }
  const askOperator = async (): Promise<boolean> => {
    const reason = (await reasonToStay()) ?? ''
    // The window can be gone by now.
    if (!page.stage) return true
    return (await page.rules.unload!(page.stage.window, reason, () => reasonToStay(reason))) === 'leave'
  }
  const run = (expression: string, world: string) =>
    void page.place?.frames.evaluate(page.place.frame, world, expression).catch(() => {})
  return page
}

/**
 * The address of a frame's document, in the words of host modules. An address alone proves nothing, so one of the
 * studio is given only to a document that this process answered.
 */
export const documentAddress = (frames: Frames, frame: string) =>
  frames.isOurs(frame) ? toHost(frames.url(frame)) : frames.url(frame)

/** Which page stands in which frame of the browser. */
export function createShown() {
  const byFrame = new Map<string, StudioPage>()
  return {
    get: (frame: string) => byFrame.get(frame),
    place(page: StudioPage, place: Place | null) {
      if (page.place) byFrame.delete(page.place.frame)
      if (place) byFrame.set(place.frame, page)
      page.place = place
    },
    /** The page that a frame belongs to, however deep in it. */
    owner(frames: Frames, frame: string): { page: StudioPage; top: boolean } | null {
      for (const at of frames.outwards(frame)) {
        const page = byFrame.get(at)
        if (page) return { page, top: at === frame }
      }
      return null
    },
  }
}
export type Shown = ReturnType<typeof createShown>
