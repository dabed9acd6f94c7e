import { closeCompletion } from '@codemirror/autocomplete'
import { indentWithTab, isolateHistory, undoDepth } from '@codemirror/commands'
import { setDiagnostics, type Diagnostic } from '@codemirror/lint'
import { search } from '@codemirror/search'
import { Compartment, EditorState, Prec, type Extension } from '@codemirror/state'
import { EditorView, keymap, type KeyBinding } from '@codemirror/view'
import { basicSetup } from 'codemirror'
import { markOf, type CodeError } from './code-errors'

/** Styles for every theme. All themes are dark. */
const frame = EditorView.theme({
  '&': { height: '100%', fontSize: '13px' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--mono)', lineHeight: '20px', backgroundColor: 'inherit' },
  '.cm-scroller::-webkit-scrollbar-corner': { background: 'transparent' },
  // The numbers need a background, as a long line that is scrolled goes under them.
  '.cm-gutters': { color: 'var(--text-faint)', backgroundColor: 'inherit', border: 'none' },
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
  '.cm-panel.cm-search': {
    padding: '6px 40px 6px 12px',
    font: '400 12px/16px var(--sans)',
    '& input, & button, & label': { font: 'inherit' },
    '& [type=checkbox]': { verticalAlign: 'middle' },
    '& [name=close]': { top: '8px', right: '16px', fontSize: '16px' },
  },
})

/** Lets Escape through while completions are only looked for: nobody sees any that it could be meant for. */
const escapeBeforeCompletions: KeyBinding = {
  key: 'Escape',
  run(view) {
    if (!view.dom.querySelector('.cm-tooltip-autocomplete')) closeCompletion(view)
    return false
  },
}

export interface CodeEditorOptions {
  parent: HTMLElement
  /** The name of the editor for screen readers. */
  label: string
  text?: string
  /** The language, with whatever belongs to it alone. */
  language: Extension
  theme: Extension
  /** Commands by the name of their key. They come before the editor's own. */
  commands?: Readonly<Record<string, () => unknown>>
  isReadOnly?: boolean
  changed(): void
}

/** An editor with line numbers, colours, marks and a search. A key that it has a use for goes no further. */
export function createCodeEditor(options: CodeEditorOptions) {
  const { parent, label, language, theme, commands = {}, changed } = options
  const setup = new Compartment()
  const access = new Compartment()
  const look = new Compartment()
  const speech = new Compartment()
  const accessOf = (isReadOnly = false) => EditorState.readOnly.of(isReadOnly)
  const bindings = Object.entries(commands).map(([key, command]) => ({
    key,
    preventDefault: true,
    run: () => (command(), true),
  }))
  const view = new EditorView({
    parent,
    doc: options.text,
    extensions: [
      Prec.highest(keymap.of([escapeBeforeCompletions, ...bindings])),
      setup.of(basicSetup),
      keymap.of([indentWithTab]),
      search({ top: true }),
      speech.of(language),
      look.of(theme),
      frame,
      access.of(accessOf(options.isReadOnly)),
      // In a dialog the editor has the keyboard first, and Tab comes back to it.
      EditorView.contentAttributes.of({ 'aria-label': label, 'data-autofocus': '', tabindex: '0' }),
      EditorView.updateListener.of(({ docChanged }) => docChanged && changed()),
    ],
  })
  // Fonts that load late may change the height of lines, and the numbers are placed by measured heights.
  const measure = (): void => view.requestMeasure()
  document.fonts?.addEventListener('loadingdone', measure)
  view.dom.addEventListener('keydown', (event) => event.defaultPrevented && event.stopPropagation())
  const setMarks = (marks: readonly Diagnostic[]): void => view.dispatch(setDiagnostics(view.state, marks))

  return {
    text: (): string => view.state.doc.toString(),
    /** Replaces the text. Undo brings the old one back, unless this is a new beginning, as the first text always is. */
    setText(text: string, isBeginning = view.state.doc.length + undoDepth(view.state) === 0): void {
      const changes = { from: 0, to: view.state.doc.length, insert: text }
      // A step of its own for undo, apart from what was typed a moment ago.
      view.dispatch({ changes, annotations: isolateHistory.of('full') })
      // Removing the setup and adding it again clears the undo history.
      if (isBeginning) for (const part of [[], basicSetup]) view.dispatch({ effects: setup.reconfigure(part) })
    },
    /** Marks places in the text, and scrolls to the first one: a long text shows few of its lines. */
    setMarks(marks: readonly Diagnostic[]): void {
      setMarks(marks)
      if (marks[0]) view.dispatch({ effects: EditorView.scrollIntoView(marks[0].from, { yMargin: 50 }) })
    },
    setErrors: (errors: readonly CodeError[]): void => setMarks(errors.map((error) => markOf(error, view.state.doc))),
    setReadOnly: (isReadOnly: boolean): void => view.dispatch({ effects: access.reconfigure(accessOf(isReadOnly)) }),
    setTheme: (next: Extension): void => view.dispatch({ effects: look.reconfigure(next) }),
    setLanguage: (next: Extension): void => view.dispatch({ effects: speech.reconfigure(next) }),
    focus: (): void => view.focus(),
    dispose(): void {
      document.fonts?.removeEventListener('loadingdone', measure)
      view.destroy()
    },
  }
}

export type CodeEditor = ReturnType<typeof createCodeEditor>
