import vue from '@vitejs/plugin-vue'
import { join } from 'node:path'
import { build } from 'vite'
import { launchBrowser } from '../../runtime/testing'
import { endLater, newDataDir } from './studio'

const PAGE = join(import.meta.dirname, '../museum')

/** Opens the museum of charts, built as the studio's pages are. `cleanUp` closes it. */
export async function openMuseum(query = '') {
  const outDir = newDataDir()
  await build({
    configFile: false,
    logLevel: 'warn',
    root: PAGE,
    base: './',
    plugins: [vue()],
    // Within tests Vue would check itself, which takes long.
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { outDir, emptyOutDir: true },
  })
  const browser = await launchBrowser()
  endLater(() => browser.close())
  const page = await browser.newPage({ viewport: { width: 1700, height: 1000 }, timezoneId: 'Europe/Amsterdam' })
  // Of all pages without a server, only one at localhost may copy.
  await page.route('http://museum.localhost/**', (route) =>
    route.fulfill({ path: join(outDir, new URL(route.request().url()).pathname) }),
  )
  await page.goto(`http://museum.localhost/index.html${query}`)
  await page.locator('.viz-item').first().waitFor()
  return page
}
