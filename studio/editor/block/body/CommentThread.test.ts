// @vitest-environment happy-dom
import { createApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { block } from '../../test-blocks'

/** On a page that was just loaded. */
async function open(username: string) {
  vi.resetModules()
  const [{ EDITOR }, { default: CommentThread }] = await Promise.all([
    import('../../use-editor'),
    import('./CommentThread.vue'),
  ])
  const app = createApp({ render: () => h(CommentThread, { action: block('a') }) })
  const drafts = { updateActionWithData: () => true }
  app.provide(EDITOR, { drafts, username: () => username, canEdit: () => true } as never)
  const page = document.createElement('div')
  app.mount(page)
  return page.querySelector('input')!
}

test('a comment that was not sent yet waits for its author, also after the session has ended', async () => {
  const field = await open('me')
  field.value = 'Ten minutes of thought'
  field.dispatchEvent(new Event('input'))
  expect((await open('ines')).value).toBe('')
  const again = await open('me')
  expect(again.value).toBe('Ten minutes of thought')
  again.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  expect((await open('me')).value).toBe('')
})
