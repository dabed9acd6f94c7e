import { indentWithTab } from '@codemirror/commands'
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { lintGutter, setDiagnostics } from '@codemirror/lint'
import { Compartment, EditorState, Prec } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { tags } from '@lezer/highlight'
import { basicSetup } from 'codemirror'
import type { SourceMark } from './compile-result'
import { blueprintLanguage } from './language'

const theme = EditorView.theme(
  {
    '&': { height: '100%', fontSize: '13px', color: 'var(--text)', backgroundColor: 'transparent' },
    '&.cm-focused': { outline: 'none' },
    '.cm-scroller': { fontFamily: 'var(--mono)', lineHeight: '20px' },
    '.cm-content': { caretColor: 'var(--text)' },
    '.cm-cursor': { borderLeftColor: 'var(--text)' },
    // A long line that is scrolled goes under the numbers.
    '.cm-gutters': { color: 'var(--text-faint)', backgroundColor: 'var(--surface-page)', border: 'none' },
    '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'var(--hover)' },
    '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
      backgroundColor: 'var(--selection)',
    },
    '.cm-panels, .cm-tooltip': {
      color: 'var(--text)',
      backgroundColor: 'var(--surface-float)',
      border: '1px solid var(--line-strong)',
    },
    '.cm-textfield, .cm-button': {
      padding: '3px 8px',
      border: '1px solid var(--line-strong)',
      borderRadius: 'var(--r1)',
      background: 'var(--surface-page)',
    },
    '.cm-button:hover': { background: 'var(--press)' },
  },
  { dark: true },
)

const colors = HighlightStyle.define([
  { tag: tags.meta, color: '#4fb3a9', fontStyle: 'italic' },
  { tag: tags.comment, color: 'var(--text-faint)' },
  { tag: [tags.keyword, tags.atom], color: '#c9a2f2' },
  { tag: tags.string, color: '#a5d08a' },
  { tag: tags.number, color: '#e9b558' },
  { tag: tags.definition(tags.variableName), color: '#8fbcff', fontWeight: '600' },
  { tag: tags.typeName, color: '#7cc7d8' },
  { tag: [tags.propertyName, tags.attributeName], color: '#d9b38c' },
  { tag: [tags.operator, tags.bracket], color: 'var(--text-soft)' },
])

export interface CodeEditorOptions {
  parent: HTMLElement
  /** By the name of the key. They come before the editor's own. */
  commands: Readonly<Record<string, () => unknown>>
  changed(): void
}

/** A text with line numbers, colours and marks. Refuses changes until it is told otherwise. */
export function createCodeEditor({ parent, commands, changed }: CodeEditorOptions) {
  const access = new Compartment()
  const accessOf = (isReadOnly: boolean) => EditorState.readOnly.of(isReadOnly)
  const bindings = Object.entries(commands).map(([key, command]) => ({
    ...{ key, preventDefault: true },
    run: () => (command(), true),
  }))
  const view = new EditorView({
    parent,
    extensions: [
      Prec.highest(keymap.of(bindings)),
      basicSetup,
      keymap.of([indentWithTab]),
      ...[blueprintLanguage, lintGutter(), theme, syntaxHighlighting(colors), access.of(accessOf(true))],
      EditorView.contentAttributes.of({ 'aria-label': 'Blueprint Language' }),
      EditorView.updateListener.of(({ docChanged }) => docChanged && changed()),
    ],
  })

  return {
    text: (): string => view.state.doc.toString(),
    /** Undo brings back what stood there before. */
    setText(text: string): void {
      view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: text } })
    },
    setMarks: (marks: readonly SourceMark[]): void => view.dispatch(setDiagnostics(view.state, marks)),
    setReadOnly: (isReadOnly: boolean): void => view.dispatch({ effects: access.reconfigure(accessOf(isReadOnly)) }),
    focus: (): void => view.focus(),
    dispose: (): void => view.destroy(),
  }
}

export type CodeEditor = ReturnType<typeof createCodeEditor>
