import { expect, it } from 'vitest'
import { createApp } from 'vue'
import { createBlocks } from '../ground/blocks'
import type { ActionRecord } from '../model/records'
import { block } from '../ground/test-blocks'
import { EDITOR } from '../use-editor'
import { editedFields, useBlockChange } from './block-change'

it('a popup that was closed while it waited changes the block as it is by then', () => {
  const blocks = createBlocks()
  const action = block('a')
  blocks.put([action])
  const updateActionWithData = (changed: ActionRecord) => (blocks.put([changed]), true)
  const app = createApp({}).provide(EDITOR, { blocks, drafts: { updateActionWithData } } as never)
  const change = app.runWithContext(() => useBlockChange({ action }))
  blocks.put([{ ...action, label: 'Parcel' }])
  change({ storages: ['orders'] })
  expect(blocks.records.get('a')).toMatchObject({ label: 'Parcel', storages: ['orders'] })
})

it('a form writes the fields that were edited in it, not those that only stood there', () => {
  const opened = block('a', { max: 5, seconds: 5, kind: 'url', isOn: false })
  const form = { max: 77, seconds: 5, kind: undefined, isOn: undefined, key: '' }
  expect(editedFields(opened, form)).toEqual({ max: 77, kind: undefined })
})
