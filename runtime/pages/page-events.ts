import { toHost } from '../addresses'
import { BRIDGE_SOURCE } from './bridge-messages'
import type { Engine } from '../browser/engine'
import type { FrameHost } from '../browser/frames'
import type { Grants } from './grants'
import { documentAddress } from './page'
import type { Shown } from './page'
import type { PageDialog } from '../browser/protocol-types'
import type { StudioWindows } from '../windows/windows'

/** Turns what happens in the browser's frames into the events of the pages in them. */
export function watchPages({
  engine,
  shown,
  grants,
  windows,
  headless,
}: {
  engine: Engine
  shown: Shown
  grants: Grants
  windows: StudioWindows
  headless: boolean
}): void {
  const { browser, frames } = engine
  /** The page whose root frame runs in this host. */
  const pageOf = (host: FrameHost) => shown.get(host.id)
  const windowAround = (top: string) => windows.all().find(({ native }) => native?.host.id === top)

  frames.on('navigated', ({ frame, url, inPlace, unreachable }) => {
    const page = shown.get(frame)
    if (!page) return void (inPlace || windowAround(frame)?.navigated(url))
    page.navigated(url, documentAddress(frames, frame))
    if (inPlace) return void grants.settle(page, browser, url)
    page.asked = null
    page.leaving = false
    page.emit('replaced')
    // The answer to a load by this process says more.
    if (unreachable && !page.loading) page.failed('net::ERR_FAILED', url)
    page.loading = false
  })

  frames.on('loaded', ({ host }) => pageOf(host)?.emit('loaded'))
  frames.on('asked', ({ frame, url }) => {
    const page = shown.get(frame)
    if (page) page.asked = url
  })
  frames.on('started', ({ frame }) => {
    const page = shown.get(frame)
    if (page) page.asked = null
  })

  frames.on('crashed', ({ host }) => {
    const page = pageOf(host)
    if (page) {
      // A page that has crashed can't be asked about unsaved work.
      page.leaving = true
      page.emit('gone', { reason: 'crashed', exitCode: 1 })
    } else windows.byHost(host)?.shellCrashed()
  })

  frames.on('console', ({ host, level, text, source, line }) => {
    const page = pageOf(host)
    if (source === BRIDGE_SOURCE) page?.emit('bridge-failed', { script: source, message: text })
    else page?.emit('console', { level, text, source: source && toHost(source), line })
  })

  const answer = (host: FrameHost, accept: boolean) => host.session.tell('Page.handleJavaScriptDialog', { accept })

  frames.on('dialog', ({ host, dialog }) => {
    if (dialog.type === 'beforeunload') void confirmLeaving(host, dialog)
    // Without a screen nobody can answer the dialog.
    else if (headless) answer(host, false)
  })

  /** Something tries to close the window or to go elsewhere while the page holds unsaved work. */
  const confirmLeaving = async (host: FrameHost, { frameId }: PageDialog) => {
    const page = shown.owner(frames, frameId)?.page
    const window = windows.byHost(host)
    if (!page || page.leaving) return answer(host, true)
    if (!page.rules.unload) return headless && answer(host, false)
    const { asked } = page
    page.asked = null
    // The browser's own question goes away at once; ours says what is at stake.
    answer(host, false)
    if (!(await page.mayLose())) return
    // The operator has agreed to the way that was asked about first, not to one that a script took meanwhile.
    const isLed = page.leaving
    page.leaving = true
    if (asked === null) await window?.close()
    else if (!isLed) await frames.evaluate(frameId, '', `location.href = ${JSON.stringify(asked)}`)
  }
}
