import type { AboutFacts } from '#libs/records'
import type { App } from '#runtime/types'
import type { HostBridge } from '../lib/types'

/** The plain facts of this build. They also head every log report, so they name no path, account or cluster. */
export function aboutFacts(from: {
  app: Pick<App, 'version' | 'packaged' | 'webEngine'>
  process: Pick<NodeJS.Process, 'platform' | 'arch' | 'versions'>
  osVersion: string | null
}): AboutFacts {
  const { app, process, osVersion } = from
  return {
    version: app.version,
    packaged: app.packaged,
    platform: process.platform,
    arch: process.arch,
    osVersion,
    runtime: process.versions.node ?? null,
    webEngine: app.webEngine(),
    scriptEngine: process.versions.v8 ?? null,
  }
}

export function registerAppInfo(bridge: HostBridge, app: Pick<App, 'version'>): void {
  bridge.handle('getAppVersion', () => app.version)
}

/** `checkNow` answers false where there is nothing to check; its outcome is shown by the host, not by the page. */
export function registerAbout(
  bridge: HostBridge,
  { aboutFor, checkNow }: { aboutFor(): AboutFacts; checkNow(): boolean },
): void {
  bridge.handle('aboutInfo', () => aboutFor())
  bridge.handle('checkForUpdates', () => checkNow())
}
