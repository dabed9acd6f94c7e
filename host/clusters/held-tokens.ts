import { randomUUID } from 'node:crypto'
import type { HostBridge } from '../lib/types'

/**
 * The tokens of open windows, for their next pages. In memory alone: what a page stores itself, the browser writes to the
 * disk in the clear.
 */
export function registerHeldTokens(bridge: HostBridge): void {
  const tickets = new Map<string, string>()
  const tokens = new Map<string, string>()
  bridge.handle('holdToken', (_, token) => {
    if (typeof token !== 'string' || !token) return null
    const ticket = tickets.get(token) ?? randomUUID()
    tickets.set(token, ticket)
    tokens.set(ticket, token)
    return ticket
  })
  bridge.handle('heldToken', (_, ticket) => tokens.get(ticket) ?? null)
}
