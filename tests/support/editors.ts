import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect } from 'vitest'
import type { ActionRecord } from '../../studio/editor/model/records'
import { readBlock } from '../../studio/editor/model/read-block'
import { holdEditor, settle } from './operator'
import { differences, pictureOf, type Picture } from './pictures'
import { cleanUp, ownAddress, startCluster } from './studio'
import { createTrouble } from './trouble'
import { startWindows } from './windows'

/** Editor windows of several people on one cluster, each in a browser profile of its own. */
export async function startEditors() {
  const cluster = await startCluster(ownAddress())
  const windows = await startWindows(cluster)

  async function opened(page: Page): Promise<Page> {
    await page.waitForFunction(holdEditor)
    return page
  }

  return {
    ...cluster,

    async newBlueprint(blocks: number) {
      const original = await cluster.guidOf('Load test 2000')
      const {
        title,
        _meta: { guid },
      } = await cluster.control('clone', { guid: original, blocks })
      const search = { term: { blueprint_guid: guid }, limit: 5000 }
      async function stored(): Promise<ActionRecord[]> {
        const rows: unknown[] = await cluster.asDemo('blueprintactions/search', search)
        return rows.flatMap((row) => readBlock(row) ?? [])
      }
      return {
        guid: guid as string,
        title: title as string,
        stored,
        /** Waits until every window shows the blocks that the cluster has stored, and answers those. */
        async agreed(windows: readonly Page[]): Promise<Picture> {
          let kept: Picture = {}
          async function differing(): Promise<unknown> {
            await Promise.all(windows.map((page) => page.evaluate(settle)))
            kept = pictureOf(await stored())
            const blocks = () => [...window.editor.blocks.records.values()]
            const canvases = await Promise.all(windows.map((page) => page.evaluate(blocks)))
            return canvases.map((canvas) => differences(kept, pictureOf(canvas)))
          }
          await expect.poll(differing, { timeout: 20_000, interval: 200 }).toEqual(windows.map(() => ({})))
          return kept
        },
      }
    },

    openWindow: async (user: string, blueprint: string): Promise<Page> =>
      opened(await windows.openWindow(user, `blueprints/view/${blueprint}`)),
    /** Signs in as somebody else, or anew after a session has ended. */
    signIn: async (page: Page, user: string, blueprint: string): Promise<Page> =>
      opened(await windows.signIn(page, user, `blueprints/view/${blueprint}`)),

    async reload(page: Page): Promise<Page> {
      await page.reload()
      await page.waitForFunction(holdEditor)
      return page
    },

    /** Ends the page's process before the page can do anything. The operator opens the same address again. */
    async crash(page: Page): Promise<Page> {
      const url = page.url()
      await page.goto('chrome://crash').catch(() => {})
      const next = await page.context().newPage()
      await next.goto(url)
      await next.waitForFunction(holdEditor)
      return next
    },

    /** Refuses, delays and drops until the answer is called. */
    makeTrouble: createTrouble(cluster.control),
  }
}

/** The same for all tests of a file: there when the first test begins, gone after the last. */
export function useEditors() {
  const editors = {} as Awaited<ReturnType<typeof startEditors>>
  beforeAll(async () => void Object.assign(editors, await startEditors()))
  afterAll(cleanUp)
  return editors
}
