// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createApp, nextTick } from 'vue'
import { createEventhub } from '../events/eventhub'
import NotificationMessages from '../../frame/notices/NotificationMessages.vue'
import { createNotify, notify, type Notice } from './notify'

test.each<Notice['tone']>(['green', 'yellow', 'red', 'blue', 'deactivated'])(
  'in a %s notice a text stays a text',
  async (tone) => {
    const app = createApp(NotificationMessages)
    const page = document.createElement('div')
    app.mount(page)
    notify({ title: 'a <b>', text: '"<5>" &amp; <img src=x>', tone })
    await nextTick()
    const notice = page.querySelector(`.notification-${tone}`)!
    expect([notice.textContent, notice.querySelector('b, img')]).toEqual(['a <b>"<5>" &amp; <img src=x>', null])
    app.unmount()
  },
)

test.each([
  [{ title: 'Saved', text: 'all <of> it' }, '<strong>Saved</strong><br />all &lt;of&gt; it'],
  [{ title: 'Saved' }, '<strong>Saved</strong>'],
  [{ text: 'Saved' }, 'Saved'],
])('%j becomes %s', (notice, markup) => {
  const hub = createEventhub()
  const bodies: string[] = []
  hub.on('notifications:open', ({ body }) => bodies.push(String(body)))
  createNotify(hub)({ ...notice, tone: 'green' })
  expect(bodies).toEqual([markup])
})
