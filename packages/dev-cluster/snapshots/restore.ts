import { isDeepStrictEqual } from 'node:util'
import { savedOnly } from '../blueprints/drafts'
import type { Block, BlockFields } from '../blueprints/records'
import type { Stored } from '../store'
import type { Kept } from './pack'

export interface RestorePlan {
  /** The blocks that differ from the snapshot, or have unsaved work. */
  rewrite: { now: Stored<Block>; kept: Kept }[]
  recreate: Kept[]
  remove: Stored<Block>[]
}

/** What has to happen so that the saved blocks are those of the snapshot and nobody has unsaved work. */
export function planRestore(snapshot: readonly Kept[], blocks: readonly Stored<Block>[]): RestorePlan {
  const now = new Map(blocks.map((block) => [block._meta.guid, block]))
  const wanted = new Set(snapshot.map(({ _meta }) => _meta.guid))
  return {
    rewrite: snapshot.flatMap((one) => {
      const block = now.get(one._meta.guid)
      if (!block || (!block.unsaved && isDeepStrictEqual(fieldsOf(block), fieldsOf(one)))) return []
      return [{ now: block, kept: one }]
    }),
    recreate: snapshot.filter(({ _meta }) => !now.has(_meta.guid)),
    remove: blocks.filter(({ _meta }) => !wanted.has(_meta.guid)),
  }
}

/** All of a block but what the blueprint gives it. */
export function fieldsOf(block: Stored<Block>): BlockFields {
  const { _meta, unsaved: _, blueprint_guid: _guid, blueprint_title: _title, ...fields } = block
  return fields
}

/** The restore as an edit that the timeline can take back like any other. */
export function operationsOf({ rewrite, recreate, remove }: RestorePlan) {
  return [
    ...rewrite.map(({ now, kept }) => {
      const [before, after] = [fieldsOf(savedOnly(now) ?? now), fieldsOf(kept)]
      const changes = [...new Set([...Object.keys(before), ...Object.keys(after)])]
        .filter((key) => !isDeepStrictEqual(before[key], after[key]))
        .map((key) => ({ key, previousValue: before[key], newValue: after[key] }))
      return { type: 'update', actionGuid: now._meta.guid, changes }
    }),
    ...recreate.map(({ _meta }) => ({ type: 'create', actionGuid: _meta.guid, changes: removal(true, undefined) })),
    ...remove.map(({ _meta }) => ({ type: 'delete', actionGuid: _meta.guid, changes: removal(undefined, true) })),
  ]
}

const removal = (previousValue?: boolean, newValue?: boolean) => [{ key: 'is_removed', previousValue, newValue }]
