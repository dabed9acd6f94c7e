import { getAppVersion, isDesktop } from '#core/window/desktop'
import { readPreference, writePreference } from '#core/window/preferences'
import { changelog } from './changelog'

const KEY = 'kelm_whats_new_seen_version'

/** Which release's notes the operator has seen on this computer. */
export const WhatsNewStore = {
  isDesktop,

  /** The running version. A plain browser shows the build that the newest notes are about. */
  current: async (): Promise<string> => (await getAppVersion()) || changelog[0]!.version,

  seenVersion: (): string | null => readPreference(KEY),

  /** Where that can't be kept, the notes show once more. */
  markSeen: (version: string): void => writePreference(KEY, version),

  /** A first run has nothing that would be new. */
  shouldShow(version: string): boolean {
    if (!version) return false
    const seen = WhatsNewStore.seenVersion()
    if (!seen) WhatsNewStore.markSeen(version)
    return Boolean(seen) && seen !== version
  },
}
