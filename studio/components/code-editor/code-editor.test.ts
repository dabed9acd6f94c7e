// @vitest-environment happy-dom
import { completionStatus } from '@codemirror/autocomplete'
import { undo } from '@codemirror/commands'
import { EditorView, runScopeHandlers } from '@codemirror/view'
import { Text } from '@codemirror/state'
import { afterEach, expect, it } from 'vitest'
import { createApp } from 'vue'
import { createCodeEditor } from './code-editor'
import { markOf } from './code-errors'
import EditComponent from './EditComponent.vue'

let dispose = () => {}
afterEach(() => dispose())

function open(props: Record<string, unknown>): EditorView {
  const app = createApp(EditComponent, props)
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  dispose = () => app.unmount()
  return EditorView.findFromDOM(place)!
}

it('hands a text back with the line ends that it came with', () => {
  const handed: string[] = []
  const view = open({
    lang: 'html',
    value: '<p>\r\none</p>\n',
    emitOnChange: true,
    onSave: (text: string) => handed.push(text),
  })
  view.dispatch({ changes: { from: 0, insert: 'a' } })
  view.dispatch({ changes: { from: 0, to: 1 } })
  expect(handed).toEqual(['<p>\r\none</p>\n', 'a<p>\r\none</p>\r\n', '<p>\r\none</p>\n'])
})

it('takes back a text that was put in, then what was typed before it, and never the first text', () => {
  const parent = document.createElement('div')
  const editor = createCodeEditor({ parent, label: '', language: [], theme: [], changed: () => {} })
  dispose = editor.dispose
  const view = EditorView.findFromDOM(parent)!
  editor.setText('first')
  view.dispatch({ changes: { from: 5, insert: ', typed' } })
  editor.setText('second')
  const texts = [1, 2, 3].map(() => (undo(view), editor.text()))
  expect(texts).toEqual(['first, typed', 'first', 'first'])
})

it('leaves Escape to its page while no completions are shown', () => {
  const view = open({ lang: 'css' })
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

/** Types key by key, since the editor may answer each key with text of its own. */
function typeKeys(view: EditorView, keys: string): void {
  for (const key of keys) {
    if (key === '\n') {
      runScopeHandlers(view, new KeyboardEvent('keydown', { key: 'Enter' }), 'editor')
      continue
    }
    const { from, to } = view.state.selection.main
    const insertion = () => view.state.update(view.state.replaceSelection(key), { userEvent: 'input.type' })
    const isTaken = view.state.facet(EditorView.inputHandler).some((take) => take(view, from, to, key, insertion))
    if (!isTaken) view.dispatch(insertion())
  }
}

it.each([
  ['html', '<p>', '<p></p>'],
  ['html', '<div><div>a</div><b>x</b></div> <i>', '<div><div>a</div><b>x</b></div> <i></i>'],
  ['html', '<ul>\n<li>a</li>\n</ul>!', '<ul>\n  <li>a</li>\n</ul>!'],
  ['jsx', 'a = <><p>hi</p></>', 'a = <><p>hi</p></>'],
])('ends a tag in %s once, also for those who type it: %j', (lang, keys, text) => {
  const view = open({ lang })
  typeKeys(view, keys)
  expect(view.state.doc.toString()).toBe(text)
})

it('leaves an end tag that somebody else has written', () => {
  const view = open({ lang: 'html', value: '<p><p></p>' })
  view.dispatch({ selection: { anchor: 6 } })
  typeKeys(view, '</p>')
  expect(view.state.doc.toString()).toBe('<p><p></p></p>')
})
