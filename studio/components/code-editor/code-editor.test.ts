// @vitest-environment happy-dom
import { completionStatus } from '@codemirror/autocomplete'
import { EditorView, runScopeHandlers } from '@codemirror/view'
import { Text } from '@codemirror/state'
import { afterEach, expect, it } from 'vitest'
import { createApp } from 'vue'
import { markOf } from './code-errors'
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

it('leaves Escape to its page while no completions are shown', () => {
  const place = document.body.appendChild(document.createElement('div'))
  const app = createApp(EditComponent, { lang: 'css' })
  app.mount(place)
  dispose = () => app.unmount()
  const view = EditorView.findFromDOM(place)!
  view.dispatch({ changes: { from: 0, insert: 'a' }, selection: { anchor: 1 }, userEvent: 'input.type' })
  expect(completionStatus(view.state)).toBe('pending')
  expect(runScopeHandlers(view, new KeyboardEvent('keydown', { key: 'Escape' }), 'editor')).toBe(false)
})

it.each([
  ['the word', { line: 2, column: 2 }, 'useEffect'],
  ['the sign', { line: 2, column: 11 }, '(()'],
  ['a line that was deleted since', { line: 9, column: 4 }, ''],
  ['no place at all', {}, 'const'],
])('marks %s that an error is about', (_, place, marked) => {
  const text = Text.of(['const a', '  useEffect(() => {', ''])
  const { from, to } = markOf({ message: '', ...place } as Parameters<typeof markOf>[0], text)
  expect(text.sliceString(from, to)).toBe(marked)
})
