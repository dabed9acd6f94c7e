import { spawn } from 'node:child_process'
import type { DesktopRuntime } from '../types'

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'open', win32: 'explorer' }
const OPENABLE = new Set(['http:', 'https:', 'mailto:'])

/** Hands addresses and folders to whatever the operator's desktop opens them with. */
export function createShell(opener = OPENERS[process.platform] ?? 'xdg-open'): DesktopRuntime['shell'] {
  const open = (what: string) =>
    new Promise<void>((resolve, reject) => {
      const child = spawn(opener, [what], { stdio: 'ignore', detached: true })
      child.once('error', reject)
      // Some openers stay as long as what they opened, so only a quick failure is told.
      child.once('exit', (code) =>
        code && opener !== 'explorer' ? reject(new Error(`nothing here can open ${what}`)) : resolve(),
      )
      child.unref()
    })
  return {
    async openExternal(url) {
      // Any other scheme could start a program that nobody asked for.
      if (!URL.canParse(url) || !OPENABLE.has(new URL(url).protocol)) throw new Error(`refused to open ${url}`)
      await open(new URL(url).href)
    },
    openPath: open,
  }
}
