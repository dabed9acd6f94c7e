import type { Page } from 'playwright-core'
import { preview } from 'vite'
import { afterAll, beforeAll } from 'vitest'
import { launchBrowser } from '../../runtime/testing'
import { cleanUp, endLater, ownAddress, startCluster } from './studio'

type Cluster = Awaited<ReturnType<typeof startCluster>>

/** Windows of several people on one cluster, each in a browser profile of its own. */
export async function startWindows(cluster: Cluster) {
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

/** A cluster and windows on it for all tests of a file: there when the first test begins, gone after the last. */
export function useWindows() {
  const cluster = {} as Cluster
  let windows: Awaited<ReturnType<typeof startWindows>>
  beforeAll(async () => {
    Object.assign(cluster, await startCluster(ownAddress()))
    windows = await startWindows(cluster)
  })
  afterAll(cleanUp)
  return { cluster, openWindow: (user: string, route: string): Promise<Page> => windows.openWindow(user, route) }
}
