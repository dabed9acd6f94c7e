import type { Page } from 'playwright-core'
import { preview } from 'vite'
import { launchBrowser } from '../../runtime/testing'
import { endLater, type startCluster } from './studio'

/** Windows of several people on one cluster, each in a browser profile of its own. */
export async function startWindows(cluster: Awaited<ReturnType<typeof startCluster>>) {
  const pages = await preview({ preview: { host: 'localhost', port: 0 }, logLevel: 'silent' })
  endLater(() => pages.close())
  const browser = await launchBrowser()
  endLater(() => browser.close())
  const address = `${pages.resolvedUrls!.local[0]}${cluster.host}`

  /** `route` is what follows the cluster in the address, as "users/overview". */
  async function signIn(page: Page, user: string, route: string): Promise<Page> {
    await page.goto(`${address}/access_token/${await cluster.token(user)}`)
    await page.waitForURL((url) => !url.pathname.includes('access_token'))
    await page.goto(`${address}/${route}`)
    return page
  }

  return {
    signIn,
    async openWindow(user: string, route: string): Promise<Page> {
      const context = await browser.newContext({ viewport: { width: 1280, height: 800 } })
      return signIn(await context.newPage(), user, route)
    },
  }
}
