// @vitest-environment happy-dom
import { questions } from '#core/question'
import { EditorView } from '@codemirror/view'
import { afterEach, expect, test } from 'vitest'
import { createApp, shallowReactive } from 'vue'
import type { Editor } from '../editor'
import { EDITOR } from '../use-editor'
import BpSourceView from './BpSourceView.vue'
import { createEventhub } from '#core/eventhub'
import { createTextForm } from './text-form'

let dispose = () => {}
afterEach(() => dispose())

test('an edited text is not left by accident', async () => {
  const state = shallowReactive({ blueprint: { _meta: { guid: 'bp' } }, timelineMode: false })
  const textForm = createTextForm({
    hub: createEventhub(),
    notify() {},
    panels: [],
    state: state as never,
    loading: { refresh: async () => {} },
  })
  const request = async (method: string) => (method === 'GET' ? { source: 'a = b()' } : { staged: 1 })
  const editor = {
    ...{ cluster: { request }, drafts: { drain: async () => true }, state, views: { textForm } },
    ...{ isEditor: () => true, isReadOnly: { value: false } },
  }
  const app = createApp(BpSourceView).provide(EDITOR, editor as unknown as Editor)
  const page = document.body.appendChild(document.createElement('div'))
  dispose = () => app.unmount()
  textForm.setViewMode('code')
  app.mount(page)
  const mayClose = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await expect.poll(() => page.textContent).toContain('a = b()')
  expect([await textForm.mayLeave(), mayClose()]).toEqual([true, true])

  const text = EditorView.findFromDOM(page)!
  text.dispatch({ changes: { from: 0, insert: 'c = d()\n' } })
  await expect.poll(mayClose).toBe(false)
  const leaving = textForm.mayLeave()
  questions.value[0]!.answer(false)
  expect(await leaving).toBe(false)

  page.querySelector<HTMLElement>('.btn-primary')!.click()
  await expect.poll(mayClose).toBe(true)
  expect(await textForm.mayLeave()).toBe(true)
})
