import type { SessionRecord } from '#libs/records'

export interface MigrationResult {
  migrated: number
  skipped: number
  empty: number
}

export interface MigrationOptions {
  isDesktop: boolean
  readPlaintext(): unknown
  clearPlaintext(): void
  save(session: SessionRecord): Promise<boolean>
  log(text: string): void
  rememberSeen?(host: string, lastSeen: number): Promise<void>
}

interface BrowserSession {
  hostname?: string
  username?: string
  access_token?: string
  last_connected_timestamp?: number
}

/** Moves sessions that earlier builds kept in the clear in browser storage into the vault. */
export async function migrateSessions(options: MigrationOptions): Promise<MigrationResult> {
  const result: MigrationResult = { migrated: 0, skipped: 0, empty: 0 }
  if (!options.isDesktop) return result

  for (const [key, value] of Object.entries(plainObject(options.readPlaintext()))) {
    const session = plainObject(value) as BrowserSession
    const host = session.hostname || key
    if (!session.access_token) {
      result.empty += 1
      options.log(`session-migration: nothing to migrate for ${host} — no access token`)
      continue
    }
    const record = { host, username: session.username ?? '', token: session.access_token }
    if ((await options.save(record).catch(() => false)) !== true) {
      result.skipped += 1
      options.log(`session-migration: failed to save ${host}`)
      continue
    }
    result.migrated += 1
    const seconds = session.last_connected_timestamp
    if (typeof seconds === 'number' && seconds > 0) await options.rememberSeen?.(host, seconds * 1000).catch(() => {})
  }

  // One failed save keeps the whole registry for the next page load: the vault keeps one record per host anyway.
  if (result.skipped === 0 && result.migrated > 0) options.clearPlaintext()
  return result
}

function plainObject(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {}
}

let pending: Promise<unknown> = Promise.resolve()

/** The sign-in page lists sessions only after the running migration has settled, however it ended. */
export function trackSessionMigration(migration: Promise<unknown>): Promise<unknown> {
  pending = migration.catch(() => {})
  return pending
}

export const awaitSessionMigration = (): Promise<unknown> => pending
