import type { UpdateStatus } from '#libs/records'
import type { DesktopRuntime, Page } from '#runtime/types'
import { join } from 'node:path'
import type { HostBridge, Logger } from '../../lib/types'
import { createFeedClient } from './feed-client'
import { systemInstaller } from './installer'
import { createPreviewAutoUpdater, PREVIEW_INITIAL_DELAY_MS, previewScenario } from './preview'
import { describeOutcome } from './texts'
import type { UpdateOutcome } from './texts'
import { createUpdater } from './updater'
import type { Updater } from './updater'

/** Starts the application's updater and connects it with the windows, the menu and the operator. */
export function startUpdater({
  runtime,
  bridge,
  preview,
  ownsContents,
  onItemChanged,
  log,
}: {
  runtime: Pick<DesktopRuntime, 'app' | 'windows' | 'dialogs' | 'net'>
  bridge: HostBridge
  /** The scenario that a development build plays in place of the feed. */
  preview: string | undefined
  /** Is this the page of a studio window? Only those show the update bar. */
  ownsContents(page: Page): boolean
  /** Called when the menu's entry for updates has to change, so not for each percent of a download. */
  onItemChanged(): void
  log: Logger
}): Updater {
  const { app, windows, dialogs, net } = runtime
  const { platform, arch, execPath } = process
  const scenario = previewScenario(preview, app.packaged)
  let item = ''

  const broadcast = (status: UpdateStatus): void => {
    for (const { page } of windows.all()) bridge.push(page, 'onUpdateEvent', status)
    const next = `${status.state} ${status.version}`
    if (next === item) return
    item = next
    onItemChanged()
  }

  const tell = async (outcome: UpdateOutcome): Promise<void> => {
    const { button } = await dialogs.message(describeOutcome(outcome, app.version), windows.focused() ?? undefined)
    if (outcome.kind === 'downloaded' && button === 0) updater.installNow()
  }
  const common = { broadcast, notify: (outcome: UpdateOutcome) => void tell(outcome).catch(() => {}), log }

  if (scenario) log.info(`update preview: running the "${scenario}" scenario instead of the real feed`)
  const updater = scenario
    ? createUpdater({
        ...common,
        autoUpdater: createPreviewAutoUpdater(scenario, { log }),
        isPackaged: true,
        platform: 'darwin',
        initialDelayMs: PREVIEW_INITIAL_DELAY_MS,
      })
    : createUpdater({
        ...common,
        autoUpdater: createFeedClient({
          app,
          platform,
          arch,
          folder: join(app.path('userData'), 'updates'),
          installer: systemInstaller(platform, platform === 'darwin' ? app.path('app') : execPath),
          fetch: net.fetch,
        }),
        isPackaged: app.packaged,
      })

  bridge.handle('updateStatus', (from) => ({ ...updater.status(), here: ownsContents(from.page) }))
  bridge.handle('installUpdate', () => updater.installNow())
  bridge.handle('dismissUpdate', () => updater.dismiss())
  updater.start()
  return updater
}
