import { isDesktop, rememberCluster } from '../window/desktop'
import type { Logger } from '../events/logger'
import { SIGN_INS } from './session-registry'
import { SessionStore } from './session-store'
import { migrateSessions, trackSessionMigration } from './session-migration'

/** Brings sessions that earlier builds kept in browser storage into the vault. The sign-in page waits for it. */
export async function moveBrowserSessions(log: Logger): Promise<void> {
  const migration = migrateSessions({
    isDesktop: isDesktop(),
    readPlaintext,
    clearPlaintext: () => localStorage.removeItem(SIGN_INS),
    save: SessionStore.save,
    rememberSeen: rememberCluster,
    log: (text) => log.info(text),
  })
  void trackSessionMigration(migration)
  try {
    const { migrated, skipped } = await migration
    if (migrated + skipped > 0) log.info(`Session migration: ${migrated} migrated, ${skipped} skipped`)
  } catch (error) {
    log.warn('Session migration failed', error)
  }
}

function readPlaintext(): unknown {
  try {
    return JSON.parse(localStorage.getItem(SIGN_INS) ?? '{}')
  } catch {
    return {}
  }
}
