import { getAppVersion, isDesktop } from '#core/window/desktop'
import { readPreference, writePreference } from '#core/window/preferences'
import { changelog } from './changelog'

const KEY = 'kelm_whats_new_seen_version'

/** Remembers on this computer the last release whose notes the operator has seen. */
export const WhatsNewStore = {
  isDesktop,

  /** The running version. A plain browser shows the build that the newest notes are about. */
  current: async (): Promise<string> => (await getAppVersion()) || changelog[0]!.version,

  seenVersion: (): string | null => readPreference(KEY),

  /** If the browser can't keep this, the notes show once more. */
  markSeen: (version: string): void => writePreference(KEY, version),

  /** Are there notes that the operator hasn't seen? On a first run nothing counts as new. */
  shouldShow(version: string): boolean {
    if (!version) return false
    const seen = WhatsNewStore.seenVersion()
    if (!seen) WhatsNewStore.markSeen(version)
    return Boolean(seen) && seen !== version
  },
}
