import type { AboutFacts, DebugLogReport } from '#libs/records'
import { messageOf } from '#libs/values'
import type { Dialogs, Windows } from '#runtime/types'
import { rename, writeFile } from 'node:fs/promises'
import type { HostBridge, Logger } from '../../lib/types'
import type { DebugLog } from './debug-log'
import { buildReport, saveName } from './report'

/** Lets the pages of a cluster read and save the log as far as it is about them. */
export function registerDebugLog(
  bridge: HostBridge,
  options: {
    debugLog: DebugLog
    aboutFor(): AboutFacts
    home: string
    savedHosts(): string[]
    dialogs: Pick<Dialogs, 'save'>
    windows: Pick<Windows, 'of'>
    log: Logger
    now?(): number
  },
): void {
  const { debugLog, aboutFor, home, savedHosts, dialogs, windows, log, now = Date.now } = options

  const reportFor = (host: string): DebugLogReport => {
    try {
      debugLog.noteHosts(savedHosts())
    } catch {
      // The names of clusters seen earlier in this run are hidden all the same.
    }
    return buildReport({
      entries: debugLog.entries(),
      about: aboutFor(),
      home,
      host,
      hosts: debugLog.hosts(),
      trimmed: debugLog.trimmed(),
      now,
    })
  }

  bridge.handle('debugLogPreview', (_, host) => reportFor(host))

  bridge.handle('debugLogSave', async (from, host) => {
    // Made before the dialog opens: the operator hasn't seen lines that come while it stands open.
    const { text } = reportFor(host)
    try {
      const name = saveName(new Date(now()))
      const filters = [{ name: 'Text', extensions: ['txt'] }]
      const path = await dialogs.save({ name, filters }, windows.of(from.page) ?? undefined)
      if (!path) return false
      // Written under another name first: a file that is overwritten keeps its old access rights.
      const beside = `${path}.part`
      await writeFile(beside, text, { mode: 0o600 })
      await rename(beside, path)
      return true
    } catch (error) {
      log.warn('could not save the debug log:', messageOf(error))
      return false
    }
  })
}
