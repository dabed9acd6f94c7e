import { isObject } from '#libs/values'
import type { ActionRecord, PinEntry, Position } from './records'

/** A block as the cluster sends it, as the working copy that the canvas shows; null for a row that is no block. */
export function readBlock(row: unknown): ActionRecord | null {
  if (!isObject(row) || !isObject(row._meta) || typeof row._meta.guid !== 'string') return null
  const { unsaved: _, ...block } = isObject(row.unsaved) ? row.unsaved : row
  if (typeof block.type !== 'string' || !block.type) return null
  const { position, ...fields } = block
  return {
    ...fields,
    ...(isPosition(position) && { position }),
    _meta: row._meta as unknown as ActionRecord['_meta'],
    type: block.type,
    in_pins: entriesIn(block.in_pins),
    out_pins: entriesIn(block.out_pins),
  }
}

/** The mark of a wire that somebody drags, or dragged when their window went, holds no pin. */
const entriesIn = (pins: unknown): PinEntry[] =>
  Array.isArray(pins) ? pins.filter((entry) => isObject(entry) && !entry.dragging) : []

const isPosition = (value: unknown): value is Position =>
  Array.isArray(value) && value.length === 2 && value.every(Number.isFinite)
