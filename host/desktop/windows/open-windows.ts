import { isObject } from '#libs/values'
import { isSafeHost } from '#libs/safe-host'
import type { Settings } from '../../lib/settings'
import type { WindowManager } from './window-manager'

const KEY = 'windows'

/** Remembers which clusters have a window, so that the next start opens them again. */
export function createOpenWindows({
  settings,
  manager,
  quitsWithLastWindow,
}: {
  settings: Settings
  manager: Pick<WindowManager, 'listOpen' | 'openCluster' | 'createWindow' | 'getMainWindow'>
  quitsWithLastWindow: boolean
}) {
  let quitting = false
  /** Whether the operator has quit by closing the last window. A console, say, can outlive that. */
  const ended = (): boolean => quitsWithLastWindow && !manager.getMainWindow()

  const persist = (): void => {
    if (!quitting && !ended()) settings.set(KEY, { lastOpen: manager.listOpen().map(({ host }) => host) })
  }

  return {
    persist,

    reopen(): void {
      const stored = settings.get(KEY)
      const hosts = isObject(stored) && Array.isArray(stored.lastOpen) ? stored.lastOpen.filter(isSafeHost) : []
      for (const host of hosts) manager.openCluster(host)
      if (hosts.length === 0) manager.createWindow()
    },

    /** The windows that a quit closes are the ones to open again. */
    quitBegins(): void {
      persist()
      quitting = true
    },

    /** A window refused to close, so the application runs on with the windows that are left. */
    quitCancelled(): void {
      if (!quitting) return
      quitting = false
      persist()
    },
  }
}
