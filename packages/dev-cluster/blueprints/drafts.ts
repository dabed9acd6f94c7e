// The rules for changing, saving and resetting a block. Each takes the stored block and gives the next one.

import { isDeepStrictEqual } from 'node:util'
import type { Collection, Stored } from '../store'
import type { Block, BlockFields, Draft, PinEntry } from './records'

/** The end of an agent's signature, behind the name of the user for whom it works. */
const AGENT = ' - AI'

/** The name that a draft is signed with: the user's, or with `agent=1` in the query that of the user's agent. */
export const signatureOf = (user: { username: string }, query: Record<string, string> = {}): string =>
  query.agent === '1' ? user.username + AGENT : user.username

type Header = Pick<Block, 'blueprint_guid' | 'blueprint_title'>

/** A draft of the user, or of an agent that works for the user. */
export const isDraftOf = (username: string, { unsaved }: Block): boolean =>
  unsaved?.modified_user === username || unsaved?.modified_user === username + AGENT

/** Signs the drafts of a renamed user, and of their agent, anew: under the earlier name nobody could save them. */
export function renameAuthor(blocks: Collection<Block>, earlier: string, username: string): void {
  for (const block of blocks.all()) {
    if (!isDraftOf(earlier, block)) continue
    const modified_user = username + block.unsaved!.modified_user!.slice(earlier.length)
    blocks.replace(block._meta.guid, { ...block, unsaved: { ...block.unsaved, modified_user } })
  }
}

export const isNeverSaved = (block: Block): boolean => block.unsaved?.is_created === true

/** A removed block whose removal was saved. It stays, so that copies elsewhere learn of it. */
export const isTombstone = (block: Stored<Block>): boolean => block._meta.removed > 0

/** A block for readers who see no unsaved work: none when it was never saved. */
export function savedOnly(block: Stored<Block>): Stored<Block> | undefined {
  if (isNeverSaved(block)) return undefined
  if (!block.unsaved) return block
  const { unsaved: _, ...saved } = block
  return saved
}

export function created(body: Draft, header: Header, modified_user: string): Block {
  const { type, active = false } = body
  return { type, ...header, active, unsaved: { ...workingCopy(body), modified_user, is_created: true } }
}

/** Takes over a whole block as a page wrote it. The last write wins, whatever state its copy began from. */
export function written(block: Stored<Block>, header: Header, copy: Draft, username: string, signature: string): Block {
  const modified_user = copy.modified_user === username + AGENT ? copy.modified_user : signature
  if (isTombstone(block) || isNeverSaved(block)) return created(copy, header, modified_user)
  const { _meta, unsaved: _, ...saved } = block
  const { is_created: _created, ...draft } = workingCopy(copy)
  if (copy.modified_user === undefined && isDeepStrictEqual(content(draft), content(saved))) return saved
  return { ...saved, unsaved: { ...draft, modified_user } }
}

/** The draft as the saved state; nothing when the draft removed the block. */
export function committed({ unsaved = {}, blueprint_guid, blueprint_title }: Block): Block | undefined {
  const { modified_user: _, is_created: _created, is_removed, ...fields } = unsaved
  if (is_removed) return undefined
  return { ...fields, ...pinsOf(fields, settled), blueprint_guid, blueprint_title }
}

function workingCopy(body: Draft): Draft {
  const { _meta, unsaved: _, searchresults: _results, ...draft } = body
  return draft
}

/** Fields that are nobody's work: the cluster writes them itself, or a page measures them as it draws a block. */
const NO_CONTENT = new Set([
  'blueprint_guid',
  'blueprint_title',
  'searchresults',
  'is_created',
  'placeholder_width',
  'placeholder_height',
  'min_width',
])

function content(block: BlockFields): Record<string, unknown> {
  const plain = (pins: PinEntry[]) => settled(pins).map((entry) => ({ ...entry, out_state: undefined }))
  const fields = { ...block, ...pinsOf(block, plain) }
  const isContent = ([key, value]: [string, unknown]) =>
    !NO_CONTENT.has(key) && !/^(?:_|modified_)/.test(key) && !(key === 'is_removed' && !value)
  return Object.fromEntries(Object.entries(fields).filter(isContent))
}

const pinsOf = ({ in_pins = [], out_pins = [] }: BlockFields, clean: (pins: PinEntry[]) => PinEntry[]) => ({
  in_pins: clean(in_pins),
  out_pins: clean(out_pins),
})

/** The pins without the marks of wires that are being dragged: saved, these would hold their pins for good. */
const settled = (pins: PinEntry[]): PinEntry[] => pins.filter((entry) => !entry.dragging)
