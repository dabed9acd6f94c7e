import { readFile } from 'node:fs/promises'
import { isData, isOwn, isShell, originIn, originOf, SHELL_ORIGIN, toHost } from '../addresses'
import type { Engine } from '../browser/engine'
import type { FrameHost } from '../browser/frames'
import type { Grants } from './grants'
import type { Shown, StudioPage } from './page'
import type { PausedRequest } from '../browser/protocol-types'
import { SHELL_FONT, SHELL_HEADERS, shellHtml } from '../windows/shell/page'
import type { Net, Served } from '../types'

const withoutFragment = (url: string) => url.split('#', 1)[0]
/** No page from outside may show the studio in a frame and have the operator press there. */
const FRAMED_BY_OURS = `frame-ancestors 'self' ${SHELL_ORIGIN}`
/** Pages with a text of the host process load and run nothing. */
const DATA_POLICY = "default-src 'none'; style-src 'unsafe-inline'"

/** Answers the studio's own addresses and decides on every document before it is asked for, redirects included. */
export function createRequests({
  shown,
  grants,
  icon,
  font,
  shellStands,
  log,
}: {
  shown: Shown
  grants: Grants
  icon: string
  /** A file in the WOFF2 format. */
  font?: string
  /** Whether a window's shell page stands there, and needs no loading. */
  shellStands: (host: FrameHost) => boolean
  log: (...parts: unknown[]) => void
}) {
  let serve: (url: string) => Promise<Served> = async () => ({ status: 404, headers: {}, body: new Uint8Array() })

  const serveOwn = async (url: string): Promise<Served> => {
    if (url === SHELL_FONT && font) {
      return { status: 200, headers: { 'content-type': 'font/woff2' }, body: await readFile(font) }
    }
    if (isShell(url)) {
      return { status: 200, headers: SHELL_HEADERS, body: Buffer.from(shellHtml(icon)) }
    }
    const address = toHost(url)
    if (!isData(url)) return serve(address)
    const content = await fetch(address)
    const type = content.headers.get('content-type') ?? 'text/html'
    const headers = { 'content-type': type, 'content-security-policy': DATA_POLICY }
    return { status: 200, headers, body: new Uint8Array(await content.arrayBuffer()) }
  }

  /** Whether the page may go there in the frame it is in; other ways of getting there are taken here. */
  const admits = (page: StudioPage, { request: { url }, redirectedRequestId }: PausedRequest) => {
    if (isShell(url)) return false
    // There it would have the storage of other pages.
    if (isOwn(url) && !isData(url) && originIn(url) !== originOf(page.name)) return false
    const isRedirect = redirectedRequestId !== undefined
    if (!isRedirect && page.expected !== null && withoutFragment(page.expected) === url) page.expected = null
    else if (isData(url)) return false
    else {
      // A service worker redirects in its server's place, before any request was sent for what this process loads.
      const sender = isRedirect ? page.admitted : page.expected === null ? page.url() : toHost(page.expected)
      const from = { page, url: sender }
      if (page.rules.navigate?.(toHost(url), from) === 'deny') return false
    }
    page.admitted = url
    const { kind } = page.place!
    if (kind === 'child' || (kind === 'frame') === page.isHome(url)) return true
    // A sign-in page may refuse to stand in a frame, so it gets the whole window; afterwards the studio comes back.
    page.stage?.go(url)
    return false
  }

  return {
    serve: ((answer) => void (serve = answer)) satisfies Net['serve'],

    async answer({ browser, frames }: Engine, host: FrameHost, paused: PausedRequest): Promise<void> {
      const { session } = host
      const { requestId, frameId, resourceType } = paused
      const { url } = paused.request
      // An aborted document leaves the page as it was; any other failure replaces it.
      const stop = (errorReason: 'Aborted' | 'Failed') => session.tell('Fetch.failRequest', { requestId, errorReason })
      try {
        const page = resourceType === 'Document' ? shown.get(frameId) : undefined
        if (page) {
          if (!admits(page, paused)) {
            stop('Aborted')
            // A window that a page opened for an address that it may not open has nothing to show.
            if (page.place?.kind === 'child' && page.url() === '') page.stage!.window.destroy()
            return
          }
          await grants.settle(page, browser, url)
        } else if (isData(url)) return stop('Aborted')
        // A page that has only just begun hears no keys yet. The browser takes F5 then, and means the whole window.
        else if (resourceType === 'Document' && isShell(url) && shellStands(host)) return stop('Aborted')
        if (!isOwn(url)) return session.tell('Fetch.continueRequest', { requestId })
        const { status, headers, body } = await serveOwn(url)
        const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }))
        if (resourceType === 'Document') {
          frames.answering(frameId, url)
          // Each origin gets a process of its own, so a busy view holds up no other.
          responseHeaders.push({ name: 'origin-agent-cluster', value: '?1' })
          responseHeaders.push({ name: 'content-security-policy', value: FRAMED_BY_OURS })
        }
        session.tell('Fetch.fulfillRequest', {
          requestId,
          responseCode: status,
          responseHeaders,
          body: Buffer.from(body).toString('base64'),
        })
      } catch (error) {
        log(`could not serve ${toHost(url)}:`, error)
        stop('Failed')
      }
    },
  }
}
