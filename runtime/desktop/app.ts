import { homedir } from 'node:os'
import { join } from 'node:path'
import { createEvents } from '#libs/events'
import { takeLock } from './instance-lock'
import { registerScheme } from './scheme'
import type { App } from '../types'

export interface AppOptions {
  name: string
  version: string
  dataDir: string
  appDir: string
  /** A picture file. */
  icon: string
  home?: string
  log: (...parts: unknown[]) => void
  /** Runs when everything has been stopped. */
  exit: () => void
}

/** Quitting waits no longer than this, which is enough to end a program by force that ignores the request to end. */
const LONGEST_WAIT_MS = 5000

interface AppEvents {
  'second-instance': string[]
  'open-url': string
  'before-quit': void
  'will-quit': (end: Promise<unknown>) => void
  'all-closed': void
  activate: void
}

export function createApp(
  { name, version, dataDir, appDir, icon, home = homedir(), log, exit }: AppOptions,
  {
    webEngine,
    locked,
    ready,
    mayQuit,
    stop,
  }: Pick<App, 'webEngine'> & {
    /** This process is the only one on its data folder. */
    locked: () => void
    ready: () => Promise<void>
    /** Whether every window lets itself be closed. */
    mayQuit: () => Promise<boolean>
    stop: () => Promise<void>
  },
) {
  const events = createEvents<AppEvents>()
  const folders = {
    userData: dataDir,
    home,
    documents: join(home, 'Documents'),
    resources: appDir,
    app: appDir,
  }
  let quitting = false
  let ending = false
  let unlock = () => {}

  const quit = async () => {
    if (quitting) return
    quitting = true
    events.emit('before-quit')
    if (!(await mayQuit())) {
      quitting = false
      return
    }
    await end()
  }
  // A second interrupt ends the application without a question about unsaved work.
  const interrupt = () => void (quitting ? end() : quit())
  /** Tells everybody of the end, and waits for those who ask for time. */
  const announceEnd = async () => {
    const awaited: Promise<unknown>[] = []
    events.emit('will-quit', (end) => void awaited.push(end))
    let late: NodeJS.Timeout
    const patience = new Promise((resolve) => (late = setTimeout(resolve, LONGEST_WAIT_MS)))
    await Promise.race([Promise.allSettled(awaited), patience]).finally(() => clearTimeout(late))
  }
  const end = async () => {
    if (ending) return
    // Ended without asking the windows, as when the browser is lost: listeners hear of the quit all the same.
    if (!quitting) events.emit('before-quit')
    quitting = ending = true
    await announceEnd()
    process.off('SIGINT', interrupt).off('SIGTERM', interrupt)
    await stop()
    unlock()
    exit()
  }

  const app: App = {
    name,
    version,
    packaged: false,
    webEngine,
    path: (of) => folders[of],
    async lock() {
      const handedOver = (argv: string[]) => events.emit('second-instance', argv)
      const lock = await takeLock(dataDir, process.argv.slice(2), handedOver, log)
      if (!lock) return false
      unlock = lock.release
      locked()
      return true
    },
    async ready() {
      process.on('SIGINT', interrupt).on('SIGTERM', interrupt)
      await ready()
    },
    quit: () => void quit(),
    registerScheme: (scheme) => registerScheme({ scheme, name, icon }),
    setBadge() {
      throw new Error('this desktop shows no badge')
    },
    on: events.on as App['on'],
  }
  return {
    app,
    /** Ends without asking the windows, for when the browser cannot be kept running. */
    end: () => void end(),
    allClosed: () => void (quitting || events.emit('all-closed')),
  }
}
