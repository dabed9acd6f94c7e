import { isSafeHost } from '#libs/safe-host'
import { isObject, textOf } from '#libs/values'
import type { Dialogs } from '#runtime/types'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Logger } from '../../lib/types'
import type { WindowManager } from '../windows/window-manager'

// Takes what other applications hand over through the share sheet of macOS. The share extension leaves it in a drop box
// (a folder of its own) and rings the doorbell: it opens the link "kelm://share". Nothing in the box is to be trusted.

export const SHARE_MAX_AGE_SECONDS = 90

export const shareFolder = (home: string): string =>
  join(home, 'Library/Containers/com.kelm.studio.ShareExtension/Data/Library/Application Support/pending-share')

export interface ShareItem {
  type: string
  value: string
}

export type ShareDecision = { action: 'deep-link'; url: string } | { action: 'refuse'; reason: string }

export function createShareInbox({
  folder,
  read = () => readFileSync(join(folder, 'share.json'), 'utf8'),
  remove = () => rmSync(folder, { recursive: true, force: true }),
  now = () => Math.floor(Date.now() / 1000),
  log,
}: {
  folder: string
  read?(): string
  remove?(): void
  /** In seconds. */
  now?(): number
  log: Logger
}): { take(): ShareItem[] } {
  const parse = (text: string): ShareItem[] => {
    let manifest: unknown
    try {
      manifest = JSON.parse(text)
    } catch {
      log.warn('the share manifest was not readable JSON')
      return []
    }
    if (!isObject(manifest) || !Array.isArray(manifest.items)) {
      log.warn('the share manifest had no items')
      return []
    }
    const at = Number(textOf(manifest.at) || Number.NaN)
    if (!Number.isFinite(at)) {
      log.warn('the share manifest had no usable timestamp')
      return []
    }
    const age = now() - at
    if (age > SHARE_MAX_AGE_SECONDS) {
      log.info(`dropping a share that is ${Math.round(age)}s old`)
      return []
    }
    return manifest.items
      .filter((item) => isObject(item) && typeof item.value === 'string')
      .map(({ type, value }) => ({ type: textOf(type), value }))
  }

  return {
    take() {
      let text: string
      try {
        text = read()
      } catch {
        // The link was opened although nothing has been shared.
        return []
      }
      try {
        // Removed before anything else, so that nothing is ever acted on twice.
        remove()
      } catch {
        log.warn('could not clear the share drop box; it will be overwritten by the next share')
      }
      return parse(text)
    },
  }
}

const refuse = (reason: string): ShareDecision => ({ action: 'refuse', reason })
const NOTHING = refuse('Nothing was shared.')
const NO_CLUSTER = refuse('That link does not name a cluster.')

const linkTo = (host: string, path = '/'): ShareDecision => ({
  action: 'deep-link',
  url: `kelm://${host}${path.startsWith('/') ? path : `/${path}`}`,
})
/** Whether the text can name a cluster. It needs a dot: a single word may be a part of any address. */
const namesCluster = (text: string): boolean => text.includes('.') && isSafeHost(text)

export function resolveShareTarget(item: unknown): ShareDecision {
  if (!isObject(item)) return NOTHING
  const value = typeof item.value === 'string' ? item.value.trim() : ''
  if (value === '') return NOTHING
  if (item.type !== 'url' && item.type !== 'text') return refuse('Only links and text can be shared into the studio.')
  const url = URL.parse(value)
  if (!url) {
    const name = value.toLowerCase()
    return namesCluster(name) ? linkTo(name) : refuse('That is not a cluster link.')
  }

  const host = url.hostname.toLowerCase()
  if (url.protocol === 'kelm:' && host === 'auth') {
    return refuse('Session handoff links cannot be shared into the studio. Use the button in the web app.')
  }
  if (url.protocol !== 'kelm:' && url.protocol !== 'https:') {
    return refuse('Only https links and kelm:// links can be shared into the studio.')
  }
  if (url.protocol === 'https:') {
    // An address of the studio in a browser has its cluster in front of the route.
    const [first = '', ...route] = url.pathname.split('/').filter(Boolean)
    const cluster = first.toLowerCase()
    if (namesCluster(cluster)) return linkTo(cluster, `/${route.join('/')}${url.search}`)
  }
  return isSafeHost(host) ? linkTo(host, url.pathname + url.search) : NO_CLUSTER
}

/** The first item that leads somewhere wins: one share opens one cluster at most. */
export function resolveShare(items: unknown): ShareDecision {
  if (!Array.isArray(items) || items.length === 0) return NOTHING
  const [first, ...others] = items.map(resolveShareTarget)
  return [first!, ...others].find(({ action }) => action === 'deep-link') ?? first!
}

/** Opens what was shared when the share extension opens its link. */
export function createShareDoorbell({
  inbox,
  manager,
  dialogs,
  openLink,
  log,
}: {
  inbox: ReturnType<typeof createShareInbox>
  manager: Pick<WindowManager, 'getMainWindow'>
  dialogs: Pick<Dialogs, 'message'>
  openLink(link: string): void
  log: Logger
}): () => void {
  return () => {
    const decision = resolveShare(inbox.take())
    if (decision.action === 'deep-link') return openLink(decision.url)
    log.info('nothing shareable arrived:', decision.reason)
    const main = manager.getMainWindow()
    if (!main) return
    main.focus()
    void dialogs.message({ kind: 'info', message: 'Nothing to open', detail: decision.reason, buttons: ['OK'] }, main)
  }
}
