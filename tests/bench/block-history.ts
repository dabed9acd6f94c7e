import { afterAll, it } from 'vitest'
import { startEditors } from '../support/editors'
import { load } from '../support/figures'
import { noteFrames } from '../support/gestures'
import { cleanUp } from '../support/studio'

const BLOCKS = 2000
const SAVES = 100

afterAll(cleanUp)

it('the history of a block', async () => {
  const editors = await startEditors()
  const { guid, stored } = await editors.newBlueprint(BLOCKS)
  const rows = await stored()
  const guids = rows.map(({ _meta }) => _meta.guid)
  for (let save = 1; save <= SAVES; save++) {
    const moved = rows.map((row) => {
      const [top, left] = row.position!
      return { ...row, position: [top + save, left] as const }
    })
    await editors.asDemo('blueprintactions/bulkunsaved', moved, 'PUT')
    const operations = moved.map(({ _meta, position: newValue }) => ({
      type: 'move',
      actionGuid: _meta.guid,
      changes: [{ key: 'position', previousValue: [newValue[0] - 1, newValue[1]], newValue }],
    }))
    const revisions = [{ timestamp: Date.now(), operations: JSON.stringify(operations) }]
    await editors.asDemo(`blueprintactions/unsaved/${guid}`, { guids, revisions })
  }
  const page = await editors.openWindow('demo', guid)
  await page.evaluate(noteFrames)
  const first = await page.evaluate(async (guid) => {
    window.benchFrames.length = 0
    const start = performance.now()
    window.editor.hub.emit('bp:historymodal', window.editor.blocks.records.get(guid)!)
    while (!document.querySelector('.history ol li')) await new Promise(requestAnimationFrame)
    return performance.now() - start
  }, guids[0]!)
  await page.waitForFunction(() => !document.querySelector('.history footer .kelm-spinner'), null, { timeout: 60_000 })
  const { worst, whole, shown } = await page.evaluate(() => {
    const frames = window.benchFrames
    const took = frames.slice(1).map((time, index) => time - frames[index]!)
    const shown = document.querySelectorAll('.history ol > li').length
    return { worst: Math.max(...took), whole: frames.at(-1)! - frames[0]!, shown }
  })
  console.log(
    `block with ${SAVES} saves of ${BLOCKS} blocks: first after ${first.toFixed()} ms, all ${shown} entries after ${whole.toFixed()} ms, ` +
      `longest frame ${worst.toFixed()} ms, load ${load()}`,
  )
})
