import { randomUUID } from 'node:crypto'
import type { Page } from '#runtime/types'
import type { HostBridge } from '../lib/types'
import type { Vault } from './vault'

/**
 * The tokens of open windows, for their next pages. In memory alone: what a page stores itself, the browser writes to the
 * disk in the clear. They also tell whose a page is: somebody else may have signed in to its cluster since, and is the one
 * whose session is saved.
 */
export function registerHeldTokens(bridge: HostBridge, vault: Pick<Vault, 'isOfSavedUser'>): void {
  const tickets = new Map<string, string>()
  const tokens = new Map<string, string>()
  const holders = new WeakMap<Page, string>()
  bridge.handle('holdToken', ({ page }, token) => {
    if (typeof token !== 'string' || !token) return null
    const ticket = tickets.get(token) ?? randomUUID()
    tickets.set(token, ticket)
    tokens.set(ticket, token)
    holders.set(page, token)
    return ticket
  })
  bridge.handle('heldToken', ({ page }, ticket) => {
    const token = tokens.get(ticket)
    if (token === undefined) return null
    holders.set(page, token)
    return token
  })
  bridge.identifyBy((page, host) => {
    const token = holders.get(page)
    return token !== undefined && vault.isOfSavedUser(host, token)
  })
}
