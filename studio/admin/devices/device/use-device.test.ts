// @vitest-environment happy-dom
import { ClusterInfo } from '#core/cluster-info'
import { NoAnswerError } from '#core/cluster-rest'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { useDevice } from './use-device'

test('a cluster that does not answer is not taken for one without home automation', async () => {
  vi.spyOn(ClusterInfo, 'loadInfo').mockResolvedValue(null)
  let page!: ReturnType<typeof useDevice>
  const app = createApp({
    setup() {
      page = useDevice(() => 'lamp')
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await vi.waitFor(() => expect(page.record.error).toEqual(new NoAnswerError()))
  expect(page.hasHomeAutomation).toBe(true)
  app.unmount()
})
