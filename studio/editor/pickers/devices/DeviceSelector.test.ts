// @vitest-environment happy-dom
import { ClusterInfo } from '#core/cluster/cluster-info'
import { expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import type { Editor } from '../../editor'
import { block } from '../../ground/test-blocks'
import { EDITOR } from '../../use-editor'
import DeviceSelector from './DeviceSelector.vue'

it('says why there is no device to choose, also where the block has one', async () => {
  vi.spyOn(ClusterInfo, 'hasHomeAutomation').mockResolvedValue(false)
  const action = block('a', { device: { id: 'l1', name: 'Lamp' } })
  const app = createApp(DeviceSelector, { action })
  app.provide(EDITOR, { types: { types: {} }, blocks: { records: new Map([['a', action]]) } } as unknown as Editor)
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  await expect.poll(() => place.textContent).toContain('Lamp')
  expect(place.textContent).toContain('no local home automation')
  app.unmount()
})
