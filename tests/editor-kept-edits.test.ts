import { afterAll, beforeAll, expect, it } from 'vitest'
import { startEditors } from './support/editors'
import { work } from './support/operator'
import { brokenWires, differences, pictureOf } from './support/pictures'
import { cleanUp } from './support/studio'

let editors: Awaited<ReturnType<typeof startEditors>>
beforeAll(async () => void (editors = await startEditors()))
afterAll(cleanUp)

it('a window that is killed with refused, unanswered and unsent edits loses none', { timeout: 120_000 }, async () => {
  const blueprint = await editors.newBlueprint(40)
  let page = await editors.openWindow('demo', blueprint.guid)
  let guids = (await blueprint.stored()).filter(({ type }) => type !== 'group').map(({ _meta }) => _meta.guid)
  for (const seed of [1, 2, 3]) {
    const calm = editors.makeTrouble()
    guids = await page.evaluate(work, { seed, edits: 20, guids })
    const shown = pictureOf(await page.evaluate(() => [...window.editor.blocks.records.values()]))
    const isCalm = calm()
    page = await editors.crash(page)
    await isCalm
    // They come back a moment after the blocks.
    const lost = async () => differences(shown, await blueprint.agreed([page]))
    await expect.poll(lost, { timeout: 20_000 }).toEqual({})
    expect(brokenWires(await blueprint.stored())).toEqual([])
  }
})
