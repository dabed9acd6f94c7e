import type { SavedSession, SessionRecord, VaultStatus } from '#libs/records'
import { isDesktop, vaultGet, vaultList, vaultRemove, vaultSave, vaultStatus } from '../window/desktop'
import { getBrowserSession, listKnownClusters, removeBrowserSession, saveBrowserSession } from './session-registry'

export interface SessionStoreStatus extends VaultStatus {
  backing: 'vault' | 'localStorage'
}

/** The saved sign-ins, one per cluster: in the desktop's vault, or in a plain browser's own storage. */
export const SessionStore = {
  async list(): Promise<SavedSession[]> {
    const sessions = isDesktop()
      ? await vaultList()
      : listKnownClusters().map(({ host }) => ({ host, username: getBrowserSession(host)?.username ?? '' }))
    return sessions.toSorted((a, b) => (a.host < b.host ? -1 : Number(a.host > b.host)))
  },

  async get(host: string): Promise<SessionRecord | null> {
    return isDesktop() ? vaultGet(host) : getBrowserSession(host)
  },

  async save(session: SessionRecord & { lastSeen?: number }): Promise<boolean> {
    if (typeof session?.host !== 'string' || !session.host) return false
    return isDesktop() ? vaultSave(session) : saveBrowserSession(session)
  },

  /** `forget`: a deliberate sign-out, which also deletes the cluster's Assistant conversations. */
  async remove(host: string, forget = false): Promise<boolean> {
    return isDesktop() ? vaultRemove(host, forget) : removeBrowserSession(host)
  },

  async status(): Promise<SessionStoreStatus> {
    if (!isDesktop()) return { available: true, backend: 'localStorage', encrypted: false, backing: 'localStorage' }
    const status = await vaultStatus()
    return {
      available: status?.available === true,
      backend: status?.backend ?? null,
      encrypted: typeof status?.encrypted === 'boolean' ? status.encrypted : null,
      isLocked: status?.isLocked,
      backing: 'vault',
    }
  },
}
