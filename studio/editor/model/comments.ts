import { isObject } from '#libs/values'
import type { TextWidth } from './block-shape'
import type { ActionRecord } from './records'

export interface Comment {
  readonly username: string
  readonly text: string
  /** Unix time in seconds. */
  readonly timestamp: number
}

const KEPT = 20

export const commentsOf = ({ comment_messages: messages }: ActionRecord): readonly Comment[] =>
  Array.isArray(messages) ? messages.filter((message): message is Comment => isObject(message)) : []

export const addComment = (block: ActionRecord, comment: Comment): ActionRecord => ({
  ...block,
  comment_messages: [...commentsOf(block), comment].slice(-KEPT),
})

export const removeComment = (block: ActionRecord, index: number): ActionRecord => ({
  ...block,
  comment_messages: commentsOf(block).toSpliced(index, 1),
})

export const THREAD_WIDTH = 248
const PADDING = 12
const GAP = 8
const LINE = 16
const INPUT = 28

/** The height of a thread. Each comment has a line for its author and time, and its text below. */
export const threadHeight = (block: ActionRecord, textWidth: TextWidth): number =>
  commentsOf(block).reduce(
    (height, { text }) => height + LINE + LINE * lineCount(String(text), THREAD_WIDTH - 2 * PADDING, textWidth) + GAP,
    2 * PADDING + INPUT,
  )

/** How many lines a text takes. It is broken between words, and within a word that is too long for a line. */
function lineCount(text: string, room: number, textWidth: TextWidth): number {
  const blank = textWidth('a a', 'label') - textWidth('aa', 'label')
  let lines = 0
  for (const paragraph of text.split('\n')) {
    lines++
    let taken = 0
    for (const word of paragraph.split(' ')) {
      const width = textWidth(word, 'label')
      if (taken && taken + width > room) {
        lines++
        taken = 0
      }
      lines += Math.max(0, Math.ceil(width / room) - 1)
      taken += (width % room) + blank
    }
  }
  return lines
}
