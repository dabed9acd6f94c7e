// @vitest-environment happy-dom
import { eventhub } from '#core/events/eventhub'
import { expect, test } from 'vitest'
import { createApp, nextTick } from 'vue'
import OfflineBanner from './OfflineBanner.vue'

test('a cluster that is only slow is not called offline', async () => {
  const page = document.createElement('div')
  const app = createApp(OfflineBanner)
  app.mount(page)
  const told = []
  for (const state of ['open', 'closed'] as const) {
    eventhub.emit('connection:state', state)
    await nextTick()
    told.push(page.textContent.trim())
  }
  app.unmount()
  const what = 'showing the last version loaded on this device.'
  expect(told).toEqual([`Loading server data: ${what}`, `Offline: ${what}`])
})
