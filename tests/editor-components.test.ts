/*
 * Checks that what is derived from a component block stays in step with the block itself. The
 * first test rebuilds the component blocks of a blueprint and compares their pins before and
 * after. The second lets two windows run furnish on one block at the same time, then compares what
 * look reads in both with the stored row. The five fields are put into JSON in the same order in
 * look and in the test, so a change to one list has to be made in the other.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { settle } from './support/operator'
import { brokenWires } from './support/pictures'

const editors = useEditors()

it.each(['Customer portal', 'Block museum'])(
  'the components of "%s" keep their pins when built again',
  async (title) => {
    const page = await editors.openWindow('demo', await editors.guidOf(title))
    const [count, changed] = await page.evaluate(() => {
      const { blocks, components, shapes } = window.editor
      const own = [...blocks.records.values()].filter(({ sub_type }) => sub_type?.startsWith('component_'))
      const pinsOf = (guid: string) => JSON.stringify([shapes.of(guid).in, shapes.of(guid).out])
      // The pins are kept as text, taken before blocks.put replaces the blocks. Comparing text
      // makes their order count too.
      const before = new Map(own.map(({ _meta }) => [_meta.guid, pinsOf(_meta.guid)]))
      blocks.put(own.map((block) => components.rebuilt(block)))
      return [
        own.length,
        own.filter(({ _meta }) => pinsOf(_meta.guid) !== before.get(_meta.guid)).map(({ type }) => type),
      ]
    })
    // Without a least number, a blueprint with no component blocks would pass, having nothing that
    // could change.
    expect(count).toBeGreaterThan(8)
    expect(changed).toEqual([])
  },
)

it(
  'two windows at work on one component block, and the cluster, have the same in the end',
  { timeout: 90_000 },
  async () => {
    const blueprint = await editors.newBlueprint(30)
    const windows = await Promise.all(['demo', 'tomas'].map((user) => editors.openWindow(user, blueprint.guid)))
    const guid = await windows[0]!.evaluate(async () => {
      const type = 'component_bootstrap_grid_row_with_columns'
      const grid = await window.editor.wiring.createAction(null, [50_000, 50_000], { type })
      return grid!._meta.guid
    })
    // furnish takes the block from the records without asking whether it is there, so the second
    // window must have received it first.
    await expect.poll(() => windows[1]!.evaluate((guid) => window.editor.blocks.records.has(guid), guid)).toBe(true)

    const calm = editors.makeTrouble()
    // The trouble ends even when one of the windows fails, and before the comparison begins.
    await Promise.all(windows.map((page, who) => page.evaluate(furnish, { guid, who }))).finally(calm)

    const shown = (page: Page) => page.evaluate(look, guid)
    async function differing() {
      for (const page of windows) await page.evaluate(settle)
      const [one, other] = await Promise.all(windows.map(shown))
      const stored = (await blueprint.stored()).find(({ _meta }) => _meta.guid === guid)!
      const kept = JSON.stringify([
        stored.html,
        stored.attributes,
        stored.content_pins,
        stored.outlet,
        stored.custom_pins,
      ])
      // Answers the windows that differ from the stored row or would still change on a rebuild. An
      // empty list means agreement, and a failing poll prints the odd ones.
      return [one, other].filter((seen) => seen!.block !== kept || !seen!.isSettled)
    }
    await expect.poll(differing, { timeout: 30_000, interval: 300 }).toEqual([])
    expect(brokenWires(await blueprint.stored())).toEqual([])
    const { block } = await shown(windows[0]!)
    // Agreement alone is not enough: all three could agree on a state in which one user's work was
    // lost.
    for (const who of [0, 1]) expect(block).toContain(`data-of-${who}=`)
  },
)

// These run in the page.

/** Changes attributes, columns and outlet, and goes back on some of it. */
async function furnish({ guid, who }: { guid: string; who: number }): Promise<void> {
  const { blocks, drafts, history } = window.editor
  for (let turn = 0; turn < 60; turn++) {
    const block = blocks.records.get(guid)!
    const { attributes = [], content_pins = [] } = block
    const key = `data-of-${who}`
    const own = { element: 'main', key, custom: true, exposed: turn % 9 === 4, type: 'value', value: `${turn}` }
    // The turn picks the change: 3 writes the attribute, 4 the column counts, 5 the outlet. For
    // window 1, turn 4 gives a count of (4 + 1) % 4 = 1. Turns 7, 17 and so on undo instead.
    const change = [
      { attributes: [...attributes.filter((entry) => entry.key !== key), own] },
      { content_pins: content_pins.map((pin) => ({ ...pin, duplicate_count: (turn + who) % 4 })) },
      { outlet: `shop-${turn}-${who}` },
    ][turn % 3]
    if (turn % 10 === 7) history.undoRecent()
    else drafts.updateActionWithData({ ...block, ...change })
    // Pauses of 60 and 110 ms keep the windows out of step, so their changes meet in varying
    // order.
    await new Promise((resolve) => setTimeout(resolve, 60 + 50 * who))
  }
  // The block is read afresh, as the other window may have changed it during the pause. This last
  // write puts the attribute back whatever the undos removed.
  const block = blocks.records.get(guid)!
  const last = { element: 'main', key: `data-of-${who}`, custom: true, type: 'value', value: 'last' }
  const others = (block.attributes ?? []).filter(({ key }) => key !== last.key)
  drafts.updateActionWithData({ ...block, attributes: [...others, last] })
}

/**
 * rebuilt hands back the very same object when there is nothing to change, so identity tells that
 * html and pins fit the block's data.
 */
function look(guid: string) {
  const { blocks, components } = window.editor
  const block = blocks.records.get(guid)!
  const { html, attributes, content_pins, outlet, custom_pins } = block
  return {
    block: JSON.stringify([html, attributes, content_pins, outlet, custom_pins]),
    isSettled: components.rebuilt(block) === block,
  }
}
