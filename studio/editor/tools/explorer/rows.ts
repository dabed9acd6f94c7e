import type { ActionRecord } from '../../model/records'
import type { ListedSection, Section } from './sections'

// The measures of the style sheet's `.explorer`: change them there and here together.
const HEADING = 28
export const ROW = 26
const BELOW_ROWS = 4
const BETWEEN = 9

/** A row for the arrow keys: a heading, or a block below it. */
export interface Row {
  readonly key: string
  readonly section: Section
  readonly block?: ActionRecord
  readonly top: number
}

export interface PlacedSection extends ListedSection {
  readonly isOpen: boolean
  /** The index of the heading among all rows. */
  readonly index: number
  /** The place of the first block. */
  readonly top: number
}

/** Computes the places of all rows, so that only visible ones have to be drawn. */
export function placeRows(sections: readonly ListedSection[], isOpen: (section: Section) => boolean) {
  const rows: Row[] = []
  let top = 0
  const placed = sections.map(({ section, blocks }): PlacedSection => {
    const index = rows.length
    const shown = isOpen(section) ? blocks : []
    rows.push({ key: section.key, section, top })
    const first = top + HEADING
    for (const [at, block] of shown.entries())
      rows.push({ key: `${section.key} ${block._meta.guid}`, section, block, top: first + at * ROW })
    top = first + shown.length * ROW + (shown.length && BELOW_ROWS) + BETWEEN
    return { section, blocks, isOpen: isOpen(section), index, top: first }
  })
  return { sections: placed, rows }
}

/** The blocks of a section between two heights, each with its index in the section. */
export function seenBlocks({ blocks, isOpen, top }: PlacedSection, from: number, to: number) {
  if (!isOpen) return []
  const [first, end] = [from, to].map((height) => Math.max(0, Math.ceil((height - top) / ROW)))
  return blocks.slice(first, end).map((block, at) => ({ block, at: first! + at }))
}
