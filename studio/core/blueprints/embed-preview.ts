import { isGuid } from '#libs/blueprint-guid'
import { isDesktop } from '../window/desktop'

type Frame = Pick<Window, 'self' | 'parent' | 'top'>

/** Does this page run as a live preview inside another studio page? */
export function isEmbedPreview(page: Frame & Pick<Window, 'location'> = window): boolean {
  return isFramed(page) && new URLSearchParams(page.location.search).get('embed') === 'preview'
}

/** Does another page show this one? A desktop window itself shows its page in a frame; that one doesn't count. */
export function isFramed(page: Frame = window): boolean {
  try {
    return page.self !== page.top && !(isDesktop() && page.parent === page.top)
  } catch {
    return true
  }
}

const VIEW_HOST = /^[a-z0-9.-]+(?::[0-9]{1,5})?$/

export function blueprintViewPath(host: unknown, guid: unknown): string | null {
  if (typeof host !== 'string' || typeof guid !== 'string') return null
  return VIEW_HOST.test(host) && isGuid(guid) ? `/${host}/blueprints/view/${guid}` : null
}

/** The address of a live preview: of what is saved, or with the drafts. */
export function blueprintEmbedUrl(host: unknown, guid: unknown, withDrafts = false): string | null {
  const path = blueprintViewPath(host, guid)
  return path && `${path}?embed=preview&skip_activity=true${withDrafts ? '&production=false' : ''}`
}

/** The page around a preview says that it can't be shown: a dialog in here would take the keyboard from that page. */
export const tellPreviewFailed = (): void =>
  window.parent.postMessage({ type: 'kelm-embed-failed' }, window.location.origin)
