import { RangeSet, RangeValue, StateField, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

/** A mark that stays around the same text, whatever is typed at its ends. */
const mark = new (class extends RangeValue {
  override startSide = 1
  override endSide = -1
})()

/** The end tags that the editor has written behind the cursor by itself. */
const ownTags = StateField.define<RangeSet<RangeValue>>({
  create: () => RangeSet.empty,
  update(tags, transaction) {
    const { changes, newSelection } = transaction
    let now = tags.map(changes)
    if (!transaction.isUserEvent('input.complete')) return now
    changes.iterChanges((_from, _to, from, to, text) => {
      const isOwn = newSelection.ranges.some(({ head }) => head === from) && text.toString().startsWith('</')
      if (isOwn) now = now.update({ add: [mark.range(from, to)] })
    })
    return now
  },
})

const typedInFull = EditorView.inputHandler.of((view, from, to, text, insertion) => {
  const { doc, selection } = view.state
  const typed = /<(?:\/[^<>]*)?$/.exec(doc.sliceString(doc.lineAt(from).from, from))?.[0]
  if (!typed || selection.ranges.length > 1) return false
  if (text === '/' && typed === '<') {
    // No completion here: if the operator typed on, the name of the tag would stand there twice.
    view.dispatch(insertion())
    return true
  }
  const next = view.state.field(ownTags).iter(to)
  const isTwice = next.value !== null && doc.sliceString(to, next.to).trimStart() === `${typed}>`
  if (text !== '>' || !isTwice) return false
  view.dispatch({
    changes: { from, to: next.to, insert: text },
    selection: { anchor: from + 1 },
    userEvent: 'input.type',
  })
  return true
})

/** Ends each tag that the operator begins. Typed in full, the end tag still stands there only once. */
export const endTags: Extension = [ownTags, typedInFull]
