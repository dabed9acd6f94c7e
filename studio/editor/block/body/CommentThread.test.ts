// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { createApp, h } from 'vue'
import { expect, test } from 'vitest'
import { createTypedTexts } from '../../edits/drafts/typed-texts'
import { block } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { stubLocks } from '../../ground/test-locks'
import { EDITOR } from '../../use-editor'
import CommentThread from './CommentThread.vue'

/** Opens a page anew. */
async function open(user: string) {
  const ground = testGround({ cluster: {} as never, user: { username: user } })
  ground.blocks.put([block('a')])
  const texts = createTypedTexts({ ...ground, updateActions: () => true, isOpen: () => true, host: 'c.example', user })
  await texts.putBackTyped()
  function show() {
    const app = createApp({ render: () => h(CommentThread, { action: block('a') }) })
    const drafts = { ...texts, updateActionWithData: () => true }
    app.provide(EDITOR, { drafts, username: () => user, canEdit: () => true } as never)
    const page = document.createElement('div')
    app.mount(page)
    return { field: page.querySelector('input')!, hide: () => app.unmount() }
  }
  return { show, close: texts.closeTyped }
}

test('a comment that was not sent yet waits for its author, also after the session has ended', async () => {
  stubLocks()
  const mine = await open('me')
  const { field, hide } = mine.show()
  field.value = 'Ten minutes of thought'
  field.dispatchEvent(new Event('input'))
  hide()
  expect(mine.show().field.value).toBe('Ten minutes of thought')
  await mine.close()

  expect((await open('ines')).show().field.value).toBe('')
  const later = await open('me')
  const again = later.show().field
  expect(again.value).toBe('Ten minutes of thought')
  again.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  await later.close()
  expect((await open('me')).show().field.value).toBe('')
})
