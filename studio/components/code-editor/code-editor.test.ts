// @vitest-environment happy-dom
import { EditorView } from '@codemirror/view'
import { afterEach, expect, it } from 'vitest'
import { createApp } from 'vue'
import EditComponent from './EditComponent.vue'

let dispose = () => {}
afterEach(() => dispose())

it('hands a text back with the line ends that it came with', () => {
  const handed: string[] = []
  const app = createApp(EditComponent, {
    ...{ lang: 'html', value: '<p>\r\none</p>\n', emitOnChange: true },
    onSave: (text: string) => handed.push(text),
  })
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  dispose = () => app.unmount()
  const view = EditorView.findFromDOM(place)!
  view.dispatch({ changes: { from: 0, insert: 'a' } })
  view.dispatch({ changes: { from: 0, to: 1 } })
  expect(handed).toEqual(['<p>\r\none</p>\n', 'a<p>\r\none</p>\r\n', '<p>\r\none</p>\n'])
})
