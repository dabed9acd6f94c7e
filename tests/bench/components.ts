import { afterAll, it } from 'vitest'
import type { ActionTypeDefinition } from '../../studio/editor/model/records'
import { startEditors } from '../support/editors'
import { load, median } from '../support/figures'
import { createHand, noteFrames, type Smoothness } from '../support/gestures'
import { cleanUp } from '../support/studio'

const MOVED = 200
const ELEMENTS = 100
const RUNS = 7

afterAll(cleanUp)

it('component blocks', async () => {
  const editors = await startEditors()
  const page = await editors.openWindow('demo', (await editors.newBlueprint(1000)).guid)
  const hand = createHand(page, await page.context().newCDPSession(page))
  await page.evaluate(noteFrames)

  const kinds = [
    { name: 'blocks', type: '', frames: [] as Smoothness[] },
    { name: 'component blocks', type: 'component_button', frames: [] as Smoothness[] },
  ]
  const guids = await page.evaluate(chooseMany, MOVED)
  const hub = page.locator(`.item[bp-action-guid="${guids[0]}"]`)
  // The same blocks in turn: what else the machine does slows both.
  for (let run = 0; run < RUNS; run++)
    for (const { type, frames } of kinds) {
      const before = await page.evaluate(become, [guids, type] as const)
      await hand.settle()
      const head = (await hub.boundingBox())!
      frames.push(await hand.swing(1500, [head.x + 30, head.y + 8], [200, 120]))
      if ((await page.evaluate(become, [guids, type] as const)) === before) throw new Error('The drag moved nothing')
    }
  for (const { name, frames } of kinds) {
    const [late, worst] = [frames.map((one) => one.late), frames.map((one) => one.worst)].map(median)
    console.log(`drag ${MOVED} ${name}: ${late!.toFixed(1)} % late, longest ${worst!.toFixed(0)} ms`)
  }
  const times = await page.evaluate(rebuild, ELEMENTS)
  const [middle, best] = [median(times), Math.min(...times)].map((ms) => ms.toFixed(1))
  console.log(`build of ${ELEMENTS} elements: ${middle} ms, at best ${best} ms; load ${load()}`)
})

// These run in the page.

function chooseMany(count: number): string[] {
  const solid = [...window.editor.blocks.records.values()].filter(({ type }) => type !== 'group')
  return solid.slice(0, count).map(({ _meta }) => _meta.guid)
}

/** Selects the blocks, all of this type or as they were once. Answers where the first one stands, in view by now. */
async function become([guids, type]: readonly [string[], string]): Promise<string> {
  const { blocks, canvas, drafts, selection, types } = window.editor
  if (type) await types.getType(type)
  const all = guids.map((guid) => blocks.records.get(guid)!)
  const typeOf = (was: unknown) => type || String(was)
  drafts.updateActions(
    all.map((block) => ({
      ...block,
      type: typeOf(block.was ?? block.type),
      sub_type: type,
      was: block.was ?? block.type,
    })),
  )
  await drafts.drain()
  const [top, left] = all[0]!.position!
  canvas.camera.show({ x: left, y: top }, { x: 500, y: 250 }, 0.5)
  selection.select(guids)
  return `${top} ${left}`
}

function rebuild(elements: number): number[] {
  const { blocks, components, types } = window.editor
  const names = Array.from({ length: elements - 1 }, (_, index) => `part${index}`)
  const own = names.map((element) => `<p bp-element="${element}"><b>text</b></p>`)
  const definition: ActionTypeDefinition = {
    type: 'component_large',
    html: `<div bp-element="main">${own.join('')}</div>`,
    contents: names.map((element) => ({ content: element, element, type: 'value' })),
  }
  Object.assign(types.types, { component_large: definition })
  const [any] = blocks.records.values()
  const block = { ...any!, type: 'component_large', sub_type: 'component_large', outlet: 'shop' }
  const attributes = names.map((element) => ({ element, key: 'title', type: 'value', value: element }))
  const built = components.rebuilt({ ...block, attributes, in_pins: names.map((in_id) => ({ in_id, value: 1 })) })
  return Array.from({ length: 200 }, (_, run) => {
    const edited = { ...built, attributes: attributes.with(0, { ...attributes[0]!, value: `${run}` }) }
    const from = performance.now()
    components.rebuilt(edited, built)
    return performance.now() - from
  })
}
