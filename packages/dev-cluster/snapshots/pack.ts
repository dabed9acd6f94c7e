import { gunzipSync, gzipSync } from 'node:zlib'
import { committed, savedOnly } from '../blueprints/drafts'
import type { Block } from '../blueprints/records'
import type { Stored } from '../store'

/** A block as a snapshot keeps it: as if the canvas had just been saved. */
export type Kept = Stored<Block>

export interface Packed {
  action_count: number
  raw_bytes: number
  compressed_bytes: number
  /** The blocks, compressed; base64, so that it can stand in a JSON file. */
  packed: string
}

export function kept(record: Stored<Block>): Kept[] {
  // A removal by somebody else that is not saved yet has not happened.
  const fields = (record.unsaved && committed(record)) ?? savedOnly(record)
  return fields ? [{ ...fields, _meta: record._meta }] : []
}

export function pack(blocks: readonly Kept[]): Packed {
  const text = JSON.stringify(blocks)
  const compressed = gzipSync(text)
  return {
    action_count: blocks.length,
    raw_bytes: Buffer.byteLength(text),
    compressed_bytes: compressed.length,
    packed: compressed.toString('base64'),
  }
}

export const unpack = ({ packed }: Pick<Packed, 'packed'>): Kept[] =>
  JSON.parse(gunzipSync(Buffer.from(packed, 'base64')).toString()) as Kept[]
