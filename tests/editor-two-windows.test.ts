/*
 * Runs random edits in two windows at once against a troubled cluster, in two bouts with a reload
 * of the second window between them. On separate blocks the last edit of each block must be found
 * in the end; on the same blocks it is enough that store and windows agree, since either edit may
 * win.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { editLast, settle, work } from './support/operator'
import { brokenWires, differences, pictureOf } from './support/pictures'

const editors = useEditors()

it.each([
  { who: 'each on their own blocks: nothing is missing', isApart: true, edits: 250 },
  { who: 'both on the same blocks: everybody has the same in the end', isApart: false, edits: 35 },
])(
  'two windows on a cluster that refuses, delays and drops, $who',
  { timeout: 150_000 },
  async ({ isApart, edits }) => {
    const blueprint = await editors.newBlueprint(60)
    const windows = await Promise.all(['demo', 'tomas'].map((user) => editors.openWindow(user, blueprint.guid)))
    const all = (await blueprint.stored()).filter(({ type }) => type !== 'group').map(({ _meta }) => _meta.guid)
    // May be a fraction: slice cuts it down in both calls, so 57 blocks split into 28 and 29
    // without a gap or an overlap.
    const half = all.length / 2
    let guids = isApart ? [all.slice(0, half), all.slice(half)] : [all, all]
    const edited: Window['edited'] = {}
    const collect = async (page: Page) => Object.assign(edited, await page.evaluate(() => window.edited))

    for (const bout of [1, 2]) {
      const calm = editors.makeTrouble()
      const works = windows.map((page, who) => page.evaluate(work, { seed: 7 * bout + who, edits, guids: guids[who]! }))
      // The trouble ends even when the work in a window fails.
      guids = await Promise.all(works).finally(calm)
      if (bout === 1) {
        await windows[1]!.evaluate(settle)
        await windows[1]!.evaluate(editLast, guids[1]!)
      }
      // Has to come before the reload, which empties the globals of the page.
      await Promise.all(windows.map(collect))
      if (bout === 1) await editors.reload(windows[1]!)
    }

    // A wire that two edits have left half is mended once no other write can come.
    if (isApart) await expect.poll(async () => brokenWires(await blueprint.stored())).toEqual([])
    const kept = await blueprint.agreed(windows)
    if (!isApart) return
    const last = Object.fromEntries(Object.entries(kept).filter(([guid]) => guid in edited))
    expect(differences(pictureOf(Object.values(edited)), last)).toEqual({})
  },
)
