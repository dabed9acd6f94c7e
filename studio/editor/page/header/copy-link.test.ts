// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import { expect, test, vi } from 'vitest'
import type { BlueprintRecord } from '../../model/records'
import { testGround } from '../../ground/test-ground'
import { createPanels } from '../panels'

// The test browser measures no text.
vi.mock('../../ground/text-width', () => ({ createTextWidth: () => () => 0 }))

test.each([
  ['the selected block', ['own'], ['shown'], 'bp?a=own'],
  ['the block that an agent points out', [], ['shown'], 'bp?a=shown'],
  ['the blueprint', [], [], 'bp'],
])('a link to %s is copied, also from the timeline', async (_, selected, pointedOut, end) => {
  const writeText = vi.fn(async (_text: string) => {})
  vi.stubGlobal('navigator', { clipboard: { writeText } })
  const hub = createEventhub()
  const ground = testGround({ cluster: {}, hub })
  const remote = { canvasSelectedGuids: { value: pointedOut } }
  const { dispose } = createPanels({ ...ground, remote, canvas: { layers: [] } } as never)
  ground.state.blueprint = { _meta: { guid: 'bp' }, tags: [] } as BlueprintRecord
  ground.state.timelineMode = true
  ground.selection.select(selected)

  hub.emit('bp:copy-link')
  await vi.waitFor(() => expect(writeText).toHaveBeenCalledOnce())
  expect(writeText.mock.calls[0]![0].split('/').at(-1)).toBe(end)
  dispose()
  vi.unstubAllGlobals()
})
