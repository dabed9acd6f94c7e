import type { Page } from '#runtime/types'
import type { DevServer } from './dev-server'
import { hostFromUrl } from '../../lib/request-host'
import type { StudioTest } from '../../lib/request-host'
import { showStatusPage } from './status-page'
import { hideToken } from '../../lib/token-address'

/** An aborted load: a redirect, or one that the host replaced itself. */
const ABORTED = -3
const CONSOLE_LEVELS: Record<string, 'warn' | 'error'> = { warning: 'warn', error: 'error' }

/** One console line of a page; `host`: the cluster that its window was on. */
export type ConsoleLine = (level: 'warn' | 'error', text: string, host: string | null) => void

/** A window that cannot show the studio says why, and the page's errors reach the log. */
export function createWindowDiagnostics({
  devServer,
  isStudioUrl,
  onSignInFailed,
  onConsole,
}: {
  devServer: DevServer | null
  isStudioUrl: StudioTest
  /** A cluster's own page did not load. Nothing is wrong with the studio, and there the operator can try again. */
  onSignInFailed(page: Page, url: string, failure: string): void
  onConsole: ConsoleLine
}): (shown: { page: Page }) => void {
  /** Only the studio's own addresses begin with a cluster: that of a login page doesn't. */
  const hostOf = (url: string): string | null => (isStudioUrl(url) ? hostFromUrl(url) : null)

  return ({ page }) => {
    page.on('load-failed', ({ code, text, url, top }) => {
      if (!top || code === ABORTED) return
      const failure = `${text} (${code})`
      if (/^https?:/.test(url) && !isStudioUrl(url)) return onSignInFailed(page, url, failure)
      if (devServer) return devServer.lost(page, failure)
      void showStatusPage(page, {
        title: 'Kelm Studio could not load',
        hint: 'The application bundle did not load. Reinstalling the app should restore it.',
        details: [hideToken(url), failure],
      })
    })

    page.on('gone', ({ reason, exitCode }) => {
      if (reason === 'clean-exit') return
      void showStatusPage(page, {
        badge: 'Stopped responding',
        title: 'The studio stopped responding',
        hint:
          'The renderer process exited unexpectedly. Close this window and open the cluster again from ' +
          'File > Open Cluster.',
        details: [`Reason: ${reason}`, `Exit code: ${exitCode}`],
      })
    })

    page.on('bridge-failed', ({ script, message }) => {
      void showStatusPage(page, {
        badge: 'Failed to start',
        title: 'The desktop bridge failed to start',
        hint: 'The script that connects this window to the application threw before the studio could load.',
        details: [script, message],
      })
    })

    page.on('console', ({ level, text, source, line }) => {
      const known = CONSOLE_LEVELS[level]
      // Messages of the runtime's own scripts in the page would repeat themselves at every start.
      if (!known || source.startsWith('chrome-extension:')) return
      onConsole(known, hideToken(source ? `${text} (${source}:${line})` : text), hostOf(page.url()))
    })
  }
}
