import { LEAVING, type LeavingReason } from '#libs/leaving'
import { messageOf } from '#libs/values'
import type { BoxOptions, Dialogs, Page, PagePolicy } from '#runtime/types'
import { hideToken } from '../../lib/token-address'
import type { Logger } from '../../lib/types'
import { openerOf } from './navigation-policy'

export interface WaysOutOptions {
  dialogs: Dialogs
  openExternal(url: string): Promise<void>
  openLink(url: string): void
  /** The operator kept a window open that was to close. */
  onStayed(): void
  log: Logger
}

/** How a page is left: for an address outside of the studio, or with unsaved work in it. */
export function createWaysOut({ dialogs, openExternal, openLink, onStayed, log }: WaysOutOptions) {
  const unload: NonNullable<PagePolicy['unload']> = async (asking, reason, askAgain) => {
    let now: string | null = reason
    const over = new AbortController()
    // A save may be on its way: once it is done, the question is, too. If it fails, there may be another one.
    const look = async () => {
      now = await askAgain()
      if (now !== reason) over.abort()
    }
    // Each time that a canvas is asked, it sends and keeps its work. So it is asked again only while a save waits.
    const isWatched = reason === SAVING || !CANVAS.test(asking.page.url())
    const looking = isWatched ? setInterval(look, LOOKS_EVERY_MS) : undefined
    const question = { ...boxOf(reason), signal: over.signal }
    const { button } = await dialogs.message(question, asking).finally(() => clearInterval(looking))
    if (button === LEAVE || now === null) return 'leave'
    if (over.signal.aborted) return unload(asking, now, askAgain)
    onStayed()
    return 'stay'
  }

  return {
    unload,

    /** Each press of the operator opens one address at most: what opens by itself could go on for ever. */
    async openOutside(url: string | null, page: Page): Promise<void> {
      if (url === null) return log.warn('refused a credential-bearing navigation this window did not start')
      if (!(await page.takePress())) return log.warn('refused to open an address that nobody pressed for')
      const opener = openerOf(url)
      if (opener === 'deep-link') return openLink(url)
      if (!opener) return log.warn('refused to open an address of the kind', URL.parse(url)?.protocol ?? 'unknown')
      log.info('sending an off-origin navigation to the browser')
      openExternal(url).catch((error: unknown) =>
        log.warn('the address could not be opened:', hideToken(messageOf(error))),
      )
    },
  }
}

const LEAVE = 1
const LOOKS_EVERY_MS = 250
const SAVING: LeavingReason = 'saving'
const CANVAS = /\/blueprints?\/(view|create)\b/
const UNSAVED: BoxOptions = {
  kind: 'warning',
  buttons: ['Stay', 'Leave'],
  cancelId: 0,
  message: 'Your changes on this page are not saved',
  detail: 'Leaving now loses them.',
}
function boxOf(reason: string): BoxOptions {
  if (!Object.hasOwn(LEAVING, reason)) return UNSAVED
  const { title, text } = LEAVING[reason as LeavingReason]
  return { ...UNSAVED, message: title, detail: text }
}
