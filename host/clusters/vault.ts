import { fullToken } from '#libs/full-token'
import type { SavedSession, SessionRecord, VaultStatus } from '#libs/records'
import { fieldsOf, isObject, messageOf, textOf } from '#libs/values'
import type { Secrets } from '#runtime/types'
import { createJsonFile } from '../lib/json-file'
import type { HostBridge, Logger } from '../lib/types'

const STORE_VERSION = 1

interface VaultDocument {
  version?: number
  records: Record<string, unknown>
}

/** The saved sessions, one per cluster: the only place where tokens rest on disk, each encrypted on its own. */
export interface Vault {
  status(): VaultStatus
  list(): SavedSession[]
  /** The user who is signed in there; empty texts: nobody is, or nobody knows. */
  userOf(host: string): SavedUser
  get(host: string): SessionRecord | null
  /** Whether the token is of the user whose session is saved, as far as this run has seen it saved or read. */
  isOfSavedUser(host: string, token: string): boolean
  /** The session is whole, but the desktop's keyring doesn't give its key at the moment. */
  isLocked(host: string): boolean
  save(session: SessionRecord): boolean
  /** True when no session of the host is left, also when there was none. */
  remove(host: string): boolean
  /** Encrypts tokens anew that were saved while there was no keyring: the files alone give those away. */
  renew(): void
}

/** `user`: their guid. */
export type SavedUser = { username: string; user: string }

export function isSameUser(one: SavedUser, other: SavedUser): boolean {
  const by = one.user && other.user ? 'user' : 'username'
  return one[by] !== '' && one[by] === other[by]
}

export const isVault = (value: unknown): value is VaultDocument => isObject(value) && isObject(value.records)

const attempt = <T>(ask: () => T, otherwise: T): T => {
  try {
    return ask()
  } catch {
    return otherwise
  }
}

export function createVault(options: {
  path: string
  secrets: Secrets
  log: Logger
  platform?: NodeJS.Platform
}): Vault {
  const { path, secrets, log, platform = process.platform } = options
  const file = createJsonFile({ path, what: 'vault', log, isValid: isVault })

  // A map, since hosts come from pages: as a plain key "__proto__" would read and write something else.
  const read = (): Map<string, unknown> => new Map(Object.entries(file.read()?.records ?? {}))
  const documentOf = (records: Map<string, unknown>): VaultDocument => ({
    version: STORE_VERSION,
    records: Object.fromEntries(records),
  })
  const write = (records: Map<string, unknown>): boolean => file.write(documentOf(records))

  /** Whose each token is. One that another user's has replaced may still be that of an open window. */
  const owners = new Map<string, { host: string; username: string; user: string }>()
  const noteOwner = ({ host, username, user = '', token }: SessionRecord) =>
    void owners.set(fullToken(token), { host: host.toLowerCase(), username, user })

  const encrypt = (token: string): string => Buffer.from(secrets.encrypt(token)).toString('base64')

  /** All keys of one host: older versions kept hosts as they were typed. */
  const spellingsOf = (records: Map<string, unknown>, host: string): string[] =>
    [...records.keys()].filter((key) => key.toLowerCase() === host.toLowerCase())

  const vault: Vault = {
    status() {
      const backend = attempt(() => secrets.backend(), null)
      const available = attempt(() => secrets.available(), false)
      // "basic_text" stores without protecting, and a Linux that can't name its store may be using just that.
      const encrypted = available && backend !== 'basic_text' && !(backend === null && platform === 'linux')
      return { available, backend, encrypted, ...(secrets.isRingLocked() && { isLocked: true }) }
    },

    list: () =>
      [...read()].flatMap(([host, record]) => (isObject(record) ? [{ host, username: textOf(record.username) }] : [])),

    userOf(host) {
      const records = read()
      const record = records.get(spellingsOf(records, host)[0] ?? '')
      const { username, user } = fieldsOf(record)
      return { username: textOf(username), user: textOf(user) }
    },

    get(host) {
      const records = read()
      const wanted = host.toLowerCase()
      const key = records.has(wanted) ? wanted : spellingsOf(records, host)[0]
      if (key === undefined) return null
      const record = records.get(key)
      let session: SessionRecord
      try {
        if (!isObject(record) || typeof record.token !== 'string') throw new Error('the record is malformed')
        const token = secrets.decrypt(Buffer.from(record.token, 'base64'))
        const user = textOf(record.user)
        session = { host, username: textOf(record.username), token, ...(user && { user }) }
        noteOwner(session)
      } catch (error) {
        log.warn('vault record for', host, 'could not be decrypted:', messageOf(error))
        return null
      }
      if (key !== wanted) {
        records.delete(key)
        write(records.set(wanted, record))
      }
      return session
    },

    isOfSavedUser(host, token) {
      const owner = owners.get(fullToken(token))
      if (owner?.host !== host.toLowerCase()) return false
      return isSameUser(vault.userOf(host), owner)
    },

    isLocked(host) {
      const records = read()
      const record = records.get(spellingsOf(records, host)[0] ?? '')
      return isObject(record) && secrets.isLocked(Buffer.from(textOf(record.token), 'base64'))
    },

    save({ host, username, user, token }) {
      if (typeof host !== 'string' || host === '' || typeof token !== 'string') return false
      if (!attempt(() => secrets.available(), false)) {
        log.error('refusing to store a session: no usable storage backend')
        return false
      }
      let encrypted: string
      try {
        encrypted = encrypt(token)
      } catch (error) {
        log.error('session could not be encrypted:', messageOf(error))
        return false
      }
      noteOwner({ host, username: textOf(username), user: textOf(user), token })
      const records = read()
      const wanted = host.toLowerCase()
      for (const key of spellingsOf(records, host)) if (key !== wanted) records.delete(key)
      return write(records.set(wanted, { username: textOf(username), user: user || undefined, token: encrypted }))
    },

    remove(host) {
      const records = read()
      const keys = spellingsOf(records, host)
      if (keys.length === 0) return true
      if (keys.length > 1) {
        log.warn('vault remove for', host, 'deleted', keys.length, 'case-variant records for the same cluster')
      }
      for (const key of keys) records.delete(key)
      // On a full disk the file is changed in place, or the next start would sign the operator in again.
      return write(records) || file.writeInPlace(documentOf(records))
    },

    renew() {
      const records = read()
      // A file that can't be read today may hold tokens of the old key.
      if (records.size === 0) return
      let renewed = false
      for (const [host, record] of records) {
        if (!isObject(record)) continue
        const bytes = Buffer.from(textOf(record.token), 'base64')
        if (!secrets.outdated(bytes)) continue
        try {
          records.set(host, { ...record, token: encrypt(secrets.decrypt(bytes)) })
          renewed = true
        } catch (error) {
          log.warn('vault record for', host, 'could not be decrypted:', messageOf(error))
        }
      }
      if (!renewed || write(records)) secrets.dropOldKey()
    },
  }
  return vault
}

export interface VaultHooks {
  /** Somebody signs in. The session before is still the newest that was there. */
  beforeSave(host: string, by: SavedUser): void
  /** The credentials of a cluster changed. */
  onSave(host: string): void | Promise<void>
  /** The session of a user is gone. `forget`: they signed out, so their Assistant conversations go as well. */
  onRemove(host: string, by: SavedUser, how: { forget: boolean }): void
}

/** To be called when the runtime is ready: before that it can't name the store of its encryption. */
export function registerVault(bridge: HostBridge, vault: Vault, hooks: VaultHooks, log: Logger): void {
  bridge.handle('vaultStatus', () => vault.status())
  bridge.handle('vaultList', () => vault.list())
  bridge.handle('vaultGet', (_, host) => (typeof host === 'string' ? vault.get(host) : null))
  bridge.handle('vaultSave', async (_, session) => {
    if (!isObject(session)) return false
    const host = textOf(session.host)
    const by = { username: textOf(session.username), user: textOf(session.user) }
    hooks.beforeSave(host, by)
    const saved = vault.save({ host, ...by, token: textOf(session.token) })
    if (saved) await hooks.onSave(host)
    return saved
  })
  bridge.handle('vaultRemove', (_, host, forget) => {
    if (typeof host !== 'string') return false
    const by = vault.userOf(host)
    const removed = vault.remove(host)
    if (!removed) {
      log.warn(`vault record for ${host} could not be removed (the write failed) — tearing down its sync engine anyway`)
    }
    hooks.onRemove(host, by, { forget: forget === true })
    return removed
  })
}
