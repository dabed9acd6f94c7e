import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { EditorView } from '@codemirror/view'
import { tags } from '@lezer/highlight'

const surface = EditorView.theme(
  {
    '&': { color: 'var(--text)', backgroundColor: 'var(--surface-page)' },
    '.cm-content': { caretColor: 'var(--text)' },
    '.cm-cursor': { borderLeftColor: 'var(--text)' },
    '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'var(--hover)' },
    '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
      backgroundColor: 'var(--selection)',
    },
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

/** The look of the code editor. It differs from others, since the text stands in place of the canvas. */
export const textFormLook = [surface, syntaxHighlighting(colors)]
