import { setDiagnosticsEffect, type Diagnostic } from '@codemirror/lint'
import { StateField, type Extension, type Text } from '@codemirror/state'
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view'

/** An error that the cluster found in a code. Lines count from 1, columns from 0. */
export interface CodeError {
  message: string
  line: number
  column: number
}

/** Marks the word with the error. The code may have become shorter than the one that was refused. */
export function markOf({ message, line, column }: CodeError, text: Text): Diagnostic {
  const place = text.line(Math.min(Math.max(1, Math.trunc(line) || 1), text.lines))
  const start = Math.min(Math.max(0, Math.trunc(column) || 0), place.length)
  const [word = ''] = /^(?:\w+|[^\w\s]+)/.exec(place.text.slice(start)) ?? []
  const from = place.from + start
  return { from, to: from + word.length, severity: 'error', message }
}

const errorLine = Decoration.line({ class: 'has-error' })

const lines = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(shown, { changes, effects, newDoc }) {
    const marks = effects.find((effect) => effect.is(setDiagnosticsEffect))
    if (!marks) return shown.map(changes)
    const starts = new Set((marks.value as Diagnostic[]).map(({ from }) => newDoc.lineAt(from).from))
    return Decoration.set(
      [...starts].map((start) => errorLine.range(start)),
      true,
    )
  },
  provide: (field) => EditorView.decorations.from(field),
})

/** Colours the lines with an error in them. */
export const errorLines: Extension = [
  lines,
  EditorView.theme({ '.has-error': { backgroundColor: 'var(--bad-soft)', boxShadow: 'inset 2px 0 var(--bad-solid)' } }),
]
