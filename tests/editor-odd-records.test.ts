import { expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { settle } from './support/operator'

const editors = useEditors()

const ODD = [
  { custom_pins: [{ id: 'note', type: 'value', state: null }] },
  { custom_out_pins: 'none', extended_pins: 1e10, function: [], bp_fields: { field: null }, event: 7 },
  { content_pins: [null], options: 5, selected_functions: [7], storages: {}, width: 'wide', label: true },
]

it('blocks that a script has stored oddly are drawn, and stay as they are while others are changed', async () => {
  const { guid, stored } = await editors.newBlueprint(30)
  const blocks = (await stored()).filter(({ type }) => type !== 'group')
  const odd = ODD.map((fields, index) => ({ ...blocks[index]!, ...fields }))
  expect(await editors.asDemo('blueprintactions/bulkunsaved', odd, 'PUT')).toMatchObject({ updated: odd.length })

  const page = await editors.openWindow('demo', guid)
  for (const { _meta } of odd) {
    await page.evaluate((guid) => window.editor.canvas.focusAction(guid), _meta.guid)
    await page.locator(`.item[bp-action-guid="${_meta.guid}"]`).waitFor()
  }
  await page.evaluate(() => {
    const { blocks, drafts } = window.editor
    drafts.updateActions([...blocks.records.values()].map((block) => ({ ...block, note: 'edited' })))
  })
  await page.evaluate(settle)

  const rows: { _meta: { guid: string }; unsaved: object }[] = await editors.asDemo('blueprintactions/search', {
    term: { blueprint_guid: guid },
    limit: 5000,
  })
  const drafts = new Map(rows.map(({ _meta, unsaved }) => [_meta.guid, unsaved]))
  expect([...drafts.values()].filter((draft) => !('note' in draft))).toEqual([])
  for (const [index, { _meta }] of odd.entries()) expect(drafts.get(_meta.guid)).toMatchObject(ODD[index]!)
})
