import { beginOf } from '#libs/letters'

export interface TextPiece {
  readonly text: string
  /** About how many lines it takes on the screen. */
  readonly lines: number
}

const LONGEST = 10_000
const LINE_LENGTH = 120

/** A long text in pieces that stand below each other, cut at line ends wherever there are any. */
export function cutText(text: string): TextPiece[] {
  const pieces: TextPiece[] = []
  for (let start = 0; start < text.length;) {
    const lineEnd = text.length - start > LONGEST ? text.lastIndexOf('\n', start + LONGEST) : text.length
    const isLineEnd = lineEnd > start
    // A letter with marks without end is cut through.
    const most = beginOf(text.slice(start, start + 2 * LONGEST), LONGEST).length || LONGEST
    const end = isLineEnd ? lineEnd : start + most
    const piece = text.slice(start, end)
    const lines = piece.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / LINE_LENGTH)), 0)
    pieces.push({ text: piece, lines })
    // The line end itself is where the next piece begins.
    start = isLineEnd ? end + 1 : end
  }
  return pieces
}
