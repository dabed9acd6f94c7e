import { beginOf } from '#libs/letters'

export interface TextPiece {
  readonly text: string
  /** The approximate number of lines on the screen. */
  readonly lines: number
}

const LONGEST = 10_000
const LINE_LENGTH = 120

/** Cuts a long text into pieces that are shown below each other. It is cut at line ends where possible. */
export function cutText(text: string): TextPiece[] {
  const pieces: TextPiece[] = []
  for (let start = 0; start < text.length;) {
    const lineEnd = text.length - start > LONGEST ? text.lastIndexOf('\n', start + LONGEST) : text.length
    const isLineEnd = lineEnd > start
    // A single letter can have any number of marks. Such a letter is cut through.
    const most = beginOf(text.slice(start, start + 2 * LONGEST), LONGEST).length || LONGEST
    const end = isLineEnd ? lineEnd : start + most
    const piece = text.slice(start, end)
    const lines = piece.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / LINE_LENGTH)), 0)
    pieces.push({ text: piece, lines })
    // The next piece begins after the line end.
    start = isLineEnd ? end + 1 : end
  }
  return pieces
}
