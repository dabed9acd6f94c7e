import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import type { Browser, Frame, Page } from 'playwright-core'
import { findBrowsers } from './browser/find-browser'
import { createDesktopRuntime } from './index'

/** The installed browser alone, for pages without the desktop around them. */
export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({ executablePath: findBrowsers(process)[0], chromiumSandbox: process.getuid?.() !== 0 })

/** A studio on a data folder of its own, without windows on a screen, and a way to press and type in it. */
export async function startRuntime(more: { browser?: string } = {}) {
  const dataDir = mkdtempSync(join(tmpdir(), 'kelm-runtime-'))
  const logged: string[] = []
  let exited = () => {}
  const gone = new Promise<void>((resolve) => (exited = resolve))
  const runtime = createDesktopRuntime({
    name: 'Kelm Studio',
    version: '0',
    dataDir,
    appDir: join(import.meta.dirname, '..'),
    headless: true,
    debugPort: 0,
    ...more,
    log: (...parts) => void logged.push(parts.join(' ')),
    exit: exited,
  })
  await runtime.app.ready()

  return {
    runtime,
    dataDir,
    logged,
    gone,
    inspect: () => inspect(dataDir),
    async stop() {
      runtime.windows.all().forEach((window) => window.destroy())
      runtime.app.quit()
      await gone
      rmSync(dataDir, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
    },
  }
}

/** Looks into a running studio as a second client of its browser; the runtime must have been given a `debugPort`. */
export async function inspect(dataDir: string) {
  const [port] = readFileSync(join(dataDir, 'browser', 'DevToolsActivePort'), 'utf8').split('\n')
  const driver: Browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const pages = () => driver.contexts().flatMap((context) => context.pages())
  // Left to itself the driver agrees to every "Leave?" before the studio can ask its own.
  const listen = (page: Page) => page.on('dialog', () => {})
  for (const context of driver.contexts()) {
    context.pages().forEach(listen)
    context.on('page', listen)
  }

  return {
    /** The studio's frame, or a sign-in page, whose address holds the text. */
    async frame(part: string): Promise<Frame> {
      for (;;) {
        const found = pages()
          .flatMap((page) => page.frames())
          .find((frame) => frame.url().includes(part))
        if (found) return found
        await new Promise((resolve) => setTimeout(resolve, 10))
      }
    },
    close: () => driver.close(),
  }
}
