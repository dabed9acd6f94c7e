import type { SetupState, VersionReason } from '#libs/assistant/engines'
import type { createLocator } from './locator'

export type EngineLocator = ReturnType<typeof createLocator>

export interface SetupStatus {
  state: SetupState
  reason?: VersionReason
}

/** How far an engine is set up. Every answer is a fresh look: the operator installs and signs in outside the studio. */
export function createSetup(locator: EngineLocator) {
  return {
    async status(): Promise<SetupStatus> {
      const found = await locator.locate()
      if (found.state === 'not-installed') return { state: found.unsupported ? 'unsupported' : 'not-installed' }
      if (found.state === 'untrusted') return { state: 'untrusted' }
      // Before the version: who has to sign in and to update does the one that they see first.
      if (!(await locator.signedIn(found.path))) return { state: 'not-signed-in' }
      return found.checked ? { state: 'ready' } : { state: 'version-unchecked', reason: found.reason }
    },

    /** The program, for its own sign-in. */
    async locate(): Promise<string | null> {
      const found = await locator.locate()
      return found.state === 'found' ? found.path : null
    },

    /** The program, when it may run. */
    async engine(): Promise<{ path: string; version: string } | null> {
      const found = await locator.locate()
      if (found.state !== 'found' || !found.checked) return null
      const { path, version } = found
      return (await locator.signedIn(path)) ? { path, version } : null
    },

    /** The next look asks the program again. */
    forgetSignIn: (): void => locator.forgetSignIn(),
  }
}

export type EngineSetup = ReturnType<typeof createSetup>
