import { spawn } from 'node:child_process'
import { rmSync, statfsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { originOf, SHELL_ORIGIN } from '../addresses'
import { createExtension } from './extension'
import type { Extension } from './extension'
import { connect } from './protocol'
import type { Connection } from './protocol'

export interface BrowserOptions {
  profile: string
  /** Folder of the extension that adds what the protocol lacks. */
  extensionDir: string
  headless: boolean
  debugPort?: number
}

export interface Browser extends Connection {
  pid: number
  version: string
  extension: Extension
  /** Resolves when the process has ended. */
  quit(): Promise<void>
}

const READY_WITHIN_MS = 20_000
const QUIT_WITHIN_MS = 3000
/** The least room on the disk, in bytes. With less a browser neither starts nor says why. */
const LEAST_ROOM = 2 ** 16

/**
 * Clusters can stand in the operator's own network, or on this machine. Other pages, as a cluster's sign-in page on the
 * internet, reach nothing there unless the operator allows it. Older browsers know one name for both.
 */
const OWN_NETWORK = ['local-network', 'loopback-network', 'local-network-access']

const flags = ({ profile, headless, debugPort }: BrowserOptions) => [
  '--remote-debugging-pipe',
  ...(debugPort === undefined ? [] : [`--remote-debugging-port=${debugPort}`]),
  `--user-data-dir=${profile}`,
  '--no-startup-window',
  '--enable-unsafe-extension-debugging',
  '--class=kelm-studio',
  '--force-dark-mode',
  // It keeps pages that were left, and would show them again without asking this process.
  '--disable-features=BackForwardCache',
  // All windows would share one process, and stand still or crash together.
  '--enable-features=DisableProcessReuse',
  // Over either of them requests share connections, whatever their headers say: see the end of `extension/worker.js`.
  '--disable-http2',
  '--disable-quic',
  '--host-resolver-rules=MAP *.kelm-studio.localhost ~NOTFOUND',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--password-store=basic',
  // Keeps the address of a hovered link from covering the window's corner; on other systems it does more than that.
  ...(process.platform === 'linux' ? ['--kiosk'] : []),
  // Linux has most of the browser's languages in a package of their own; without it every page is told English.
  ...(process.platform === 'linux' ? [`--accept-lang=${Intl.DateTimeFormat().resolvedOptions().locale}`] : []),
  // The browser's own sandbox cannot work for root and would end the process.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  // Without a screen of its own the browser believes in a small one and refuses larger windows.
  ...(headless ? ['--headless=new', '--screen-info={1920x1200}'] : []),
]

/** Starts the first program that lets itself be driven. It shows nothing yet, and ends when this process does. */
export async function startBrowser(commands: string[], options: BrowserOptions): Promise<Browser> {
  if (commands.length === 0) throw new Error('no browser found: install Chromium, Chrome, Edge or Brave')
  const refusals: string[] = []
  for (const command of commands) {
    checkRoom(options.profile)
    try {
      return await start(command, options)
    } catch (error) {
      refusals.push((error as Error).message)
    }
  }
  // The browser's new profile may have filled the disk.
  checkRoom(options.profile)
  throw new Error(refusals.join('\n'))
}

function checkRoom(profile: string): void {
  const { bavail, bsize } = statfsSync(dirname(profile))
  if (bavail * bsize < LEAST_ROOM) throw new Error(`the disk that holds ${profile} is full`)
}

async function start(command: string, options: BrowserOptions): Promise<Browser> {
  // From here the browser would go on with the extension's script of an earlier version.
  rmSync(join(options.profile, 'Default/Service Worker'), { recursive: true, force: true })
  const child = spawn(command, flags(options), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Ctrl+C in a terminal is meant for this process, which then ends the browser in order.
    detached: process.platform !== 'win32',
  })
  let lastWords = ''
  child.stderr!.on('data', (text: Buffer) => (lastWords = (lastWords + text.toString()).slice(-2000)))
  const ended = new Promise<void>((resolve) => {
    child.once('error', (error) => {
      lastWords = error.message
      resolve()
    })
    child.once('exit', () => resolve())
  })

  const connection = connect(child.stdio[3] as Writable, child.stdio[4] as Readable)
  let timer: NodeJS.Timeout | undefined
  const failed = (reason: string) => new Error(`${command} ${reason}${lastWords && `: ${lastWords.trim()}`}`)
  try {
    const [extension, { product }] = await Promise.race([
      Promise.all([createExtension(connection, options.extensionDir), connection.browser.send('Browser.getVersion')]),
      ended.then(() => Promise.reject(failed('ended at once'))),
      new Promise<never>((_, reject) => {
        timer = setTimeout(() => reject(failed('does not let itself be driven')), READY_WITHIN_MS)
      }),
    ])
    // The browser would ask in the name of a page that nobody knows. Which frames may read is said where they are made.
    for (const name of ['clipboard-read', ...OWN_NETWORK])
      for (const origin of [SHELL_ORIGIN, originOf('app')])
        connection.browser.tell('Browser.setPermission', { permission: { name }, setting: 'granted', origin })
    // A browser without it is of no use. Killed, it comes back with its windows; closed in order, without.
    extension.on('crashed', () => child.kill('SIGKILL'))
    return {
      ...connection,
      pid: child.pid!,
      // The product reads like "Chrome/156.0.7890.2".
      version: product.replace(/^.*\//, ''),
      extension,
      async quit() {
        connection.browser.tell('Browser.close')
        const late = setTimeout(() => child.kill('SIGKILL'), QUIT_WITHIN_MS)
        await ended
        clearTimeout(late)
      },
    }
  } catch (error) {
    child.kill('SIGKILL')
    throw error
  } finally {
    clearTimeout(timer)
  }
}
