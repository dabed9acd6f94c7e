import { originOf, toHost } from '../addresses'
import type { Browser } from '../browser/browser'
import type { HeaderRule } from '../browser/extension'
import type { StudioPage } from './page'
import type { ClusterGrant, Net } from '../types'

const escape = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
const STUDIO_ORIGIN = 'kelm-studio://app'

/**
 * Header rules for one page and its own cluster: answers of that cluster allow the page to read them, and sockets to it
 * carry an origin that it accepts.
 */
export function grantRules(grant: ClusterGrant, tab: number, origin: string, nextId: () => number): HeaderRule[] {
  const page = { tabIds: [tab], initiatorDomains: [new URL(origin).hostname] }
  const headers = Object.entries(grant.addIfMissing).map(([name, value]) => ({ header: name.toLowerCase(), value }))
  const answers = headers.map(({ header, value }): HeaderRule => ({
    id: nextId(),
    condition: {
      ...page,
      // A domain condition would take in the domains below this one too.
      regexFilter: `^https?://${escape(grant.host)}(:[0-9]+)?/`,
      resourceTypes: ['xmlhttprequest', 'other'],
      excludedResponseHeaders: [{ header }],
    },
    action: {
      type: 'modifyHeaders',
      responseHeaders: [{ header, operation: 'set', value: value === STUDIO_ORIGIN ? origin : value }],
    },
  }))
  const sockets = grant.sockets.map(({ url, origin: value }): HeaderRule => ({
    id: nextId(),
    condition: { ...page, regexFilter: `^${escape(url)}([?].*)?$`, resourceTypes: ['websocket'] },
    action: { type: 'modifyHeaders', requestHeaders: [{ header: 'origin', operation: 'set', value }] },
  }))
  return [...answers, ...sockets]
}

export function createGrants(log: (...parts: unknown[]) => void) {
  interface Standing {
    browser: Browser
    key: string
    ids: number[]
    applied: Promise<void>
  }
  const standing = new WeakMap<StudioPage, Standing>()
  let ask: Parameters<Net['grants']>[0] = () => null
  let lastId = 0

  const settled = (page: StudioPage) => standing.get(page)?.applied ?? Promise.resolve()

  const grants = {
    use: ((choose) => void (ask = choose)) satisfies Net['grants'],

    /** Sets the rules for a page at this address, and resolves when they stand. A closed page has none. */
    settle(page: StudioPage, browser: Browser, url: string): Promise<void> {
      // A card asks no cluster for anything.
      const grant = page.destroyed || page.bridge === 'card' ? null : ask(toHost(url), page)
      const key = JSON.stringify(grant)
      const before = standing.get(page)
      const same = before?.browser === browser
      if (same ? before.key === key : !grant) return settled(page)
      if (!before) page.on('destroyed', () => void grants.settle(page, standing.get(page)!.browser, ''))
      const now: Standing = { browser, key, ids: [], applied: Promise.resolve() }
      standing.set(page, now)
      now.applied = (async () => {
        await before?.applied
        const old = same ? before.ids : []
        const tab = await page.place?.tab
        const rules = grant && tab !== undefined ? grantRules(grant, tab, originOf(page.name), () => ++lastId) : []
        const ids = rules.map(({ id }) => id)
        // The old ones stay when the browser refuses the change.
        now.ids = [...old, ...ids]
        await browser.extension.call('setRules', old, rules)
        now.ids = ids
      })().catch(
        (error: unknown) => void (page.destroyed || log('the cluster could not be granted to its window:', error)),
      )
      return now.applied
    },
    settled,
  }
  return grants
}
export type Grants = ReturnType<typeof createGrants>
