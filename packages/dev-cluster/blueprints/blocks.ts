import { randomUUID } from 'node:crypto'
import type { Cluster } from '../cluster'
import { ApiError } from '../errors'
import type { UserRecord } from '../rights'
import type { Stored } from '../store'
import { changeOf, noticeableChanges, revisionsIn, type Change } from './changes'
import { committed, created, isDraftOf, isNeverSaved, isTombstone, savedOnly, signatureOf, written } from './drafts'
import { mappingConflict, shapeFindings, wiringFindings } from './findings'
import type { Block, BlockFields, BlockType, Blueprint, Draft } from './records'
import { danglingWires, duplicates, guidOf, orphanWires, shapeErrors, type WrittenBlock } from './validation'

/** The author of a change: user, the connection that broadcasts name as the cause, and whether it is an agent. */
export interface Author {
  user: UserRecord
  websocketId: string
  query?: Record<string, string>
}

export interface DraftChange {
  method: 'created' | 'updated' | 'removed' | 'undo' | 'component-updated'
  data: Stored<Block> | Pick<Stored<Block>, '_meta' | 'type' | 'blueprint_guid'>
  component_type?: string
  component_update_hash?: string
}

export interface SaveOrder {
  guids?: string[]
  commit_message?: string
  revisions?: unknown
  /** The hashes of the drafts as the caller last saw them, by block. With an old one among them nothing is saved. */
  expected_update_hashes?: Record<string, string>
}

export const updatesOf = (blueprint: string): string => `blueprintactions:updates:${blueprint}`

/** Reads and changes the blocks of all blueprints. Every window that shows a block is told of its changes. */
export function createBlocks({ store, channels, profile }: Cluster) {
  const blocks = store.collection<Block>('blueprintactions')
  const types = store.collection<BlockType>('blueprintactiontypes')
  const blueprints = store.collection<Blueprint>('blueprints')
  const changes = store.collection<Change>('blueprintchanges')

  const find = (guid: string): Stored<Block> | undefined => {
    const block = blocks.find(guid)
    return block && !isTombstone(block) ? block : undefined
  }
  const current = (guid: string): BlockFields | undefined => {
    const block = find(guid)
    return block?.unsaved ?? block
  }
  const headerOf = (blueprint_guid: string) => ({
    blueprint_guid,
    blueprint_title: blueprints.find(blueprint_guid)?.title,
  })
  const typeByName = () => {
    const byName = new Map(types.all().map((type) => [type.type, type]))
    return (type: string) => byName.get(type)
  }

  function announce(made: readonly DraftChange[], cause = 'system'): void {
    for (const blueprint of new Set(made.map(({ data }) => data.blueprint_guid))) {
      const list = made.filter(({ data }) => data.blueprint_guid === blueprint)
      if (list.length > 1) channels.publish(updatesOf(blueprint), 'bulk-unsaved', list, cause)
      else channels.publish(updatesOf(blueprint), 'guid-unsaved', list[0], cause)
    }
  }

  /**
   * Refuses when one of these blocks has changed since the caller read it. The answer says that this was checked: an
   * older core takes any state, and says nothing.
   */
  function checkDrafts(expected: unknown): { draft_checked?: true } {
    if (!profile.checksDrafts || typeof expected !== 'object' || expected === null) return {}
    const old = Object.entries(expected).filter(([guid, hash]) => blocks.find(guid)?._meta.update_hash !== hash)
    if (old.length > 0) throw new ApiError('DRAFT_CHANGED', { guids: old.map(([guid]) => guid) }, 409)
    return { draft_checked: true }
  }

  /** Removes a block. Its guid and the time stay. */
  function bury({ _meta: { guid }, type, blueprint_guid }: Stored<Block>): DraftChange {
    const { _meta } = blocks.replace(guid, { blueprint_guid }, { removed: store.seconds() })
    return { method: 'removed', data: { _meta, type, blueprint_guid } }
  }

  function check(copies: readonly WrittenBlock[]) {
    const known = typeByName()
    const twice = duplicates(copies)
    const results = copies.map((copy) => ({
      errors: [
        ...(twice.has(copy) ? [{ path: '_meta.guid', code: 'duplicate_guid' }] : []),
        ...shapeErrors(copy, known),
      ],
    }))
    const sent = new Set(copies.map(guidOf))
    return { results, graph_errors: danglingWires(copies, (guid) => sent.has(guid) || find(guid) !== undefined) }
  }

  const wiring = (copies: readonly WrittenBlock[], find: typeof current) => [
    ...orphanWires(copies, find),
    ...wiringFindings(copies, find),
  ]

  /** Records what somebody did to a blueprint, which also counts as changed now. */
  function record(guid: string, user: UserRecord, change: Partial<Change>): Stored<Change> {
    const { title } = blueprints.replace(guid, blueprints.get(guid))
    return changes.create(changeOf({ guid, title }, user, { changes_id: randomUUID(), ...change }))
  }

  /**
   * Takes whole blocks as drafts and asks nothing about what they hold: a layout also moves blocks with old faults.
   * A block that no longer exists fails. An agent is told the hash of each write, by which it knows its work again.
   */
  function stage(copies: readonly (Draft & WrittenBlock)[], { user, websocketId, query }: Author) {
    const signature = signatureOf(user, query)
    const failed: Record<string, string> = {}
    const made = copies.flatMap((copy): DraftChange[] => {
      const guid = guidOf(copy)
      const block = blocks.find(guid)
      if (!block) failed[guid] = 'message=This block no longer exists.'
      // A removal that is sent again after its save finds its work done.
      if (!block || (isTombstone(block) && copy.is_removed)) return []
      const draft = written(block, headerOf(block.blueprint_guid), copy, user.username, signature)
      return [{ method: 'updated', data: blocks.replace(guid, draft, { removed: 0 }) }]
    })
    announce(made, websocketId)
    const hashes = made.map(({ data }) => [data._meta.guid, (data as Stored<Block>)._meta.update_hash])
    const told = signature === user.username ? {} : { update_hashes: Object.fromEntries(hashes) }
    return { updated: made.length, failed, ...told }
  }

  return {
    find,
    record,
    stage,
    announce,
    bury,
    checkDrafts,

    /** The faults for which a write of these blocks would be refused. */
    check,

    /** The same faults, and whatever else the blocks' author should look at. */
    validate(copies: readonly WrittenBlock[]) {
      const known = typeByName()
      const sent = new Map(copies.map((copy) => [guidOf(copy), copy]))
      const { results, graph_errors } = check(copies)
      return {
        results: results.map(({ errors }, i) => ({ errors: [...errors, ...shapeFindings(copies[i]!, known)] })),
        graph_errors,
        graph_warnings: wiring(copies, (guid) => sent.get(guid) ?? current(guid)),
      }
    },

    /** Sets fields for the cluster itself, in the saved block and in its draft alike. The change is nobody's work. */
    set(guid: string, fields: BlockFields): void {
      const block = blocks.get(guid)
      const { unsaved } = block
      const saved = isNeverSaved(block) ? block : { ...block, ...fields }
      const data = blocks.replace(guid, { ...saved, ...(unsaved && { unsaved: { ...unsaved, ...fields } }) })
      announce([{ method: 'updated', data }])
    },

    create(body: Draft, { user, websocketId, query }: Author): Stored<Block> {
      const blueprint = String(body.blueprint_guid ?? '')
      if (!blueprints.find(blueprint)) throw new ApiError('INVALID_BODY', { fields: ['blueprint_guid'] })
      // The wires are not followed: a pasted block has those of its original until the next write gives it its own.
      const validation_errors = shapeErrors(body, typeByName())
      if (validation_errors.length > 0) {
        throw new ApiError('VALIDATION_FAILED', { index: 0, key: body.type, validation_errors })
      }
      const data = blocks.create(created(body, headerOf(blueprint), signatureOf(user, query)))
      announce([{ method: 'created', data }], websocketId)
      return data
    },

    /**
     * Takes whole blocks as drafts, all of them or, where one is refused, none. With `guarded=1` in the query also
     * none when a block has changed since its copy was read.
     */
    write(copies: readonly (Draft & WrittenBlock)[], author: Author) {
      if (author.query?.guarded === '1') {
        checkDrafts(Object.fromEntries(copies.map(({ _meta }) => [_meta?.guid, _meta?.update_hash])))
      }
      const { results, graph_errors } = check(copies)
      const items = results.flatMap(({ errors }, index) =>
        errors.length > 0 ? [{ guid: guidOf(copies[index]!), index, errors }] : [],
      )
      if (items.length > 0) throw new ApiError('VALIDATION_FAILED', { items })
      if (graph_errors.length > 0) throw new ApiError('STRICT_VALIDATION_FAILED', { items: graph_errors })

      const unfit: Record<string, string> = Object.fromEntries(
        copies.flatMap((copy) => {
          const reason = mappingConflict(copy)
          return reason ? [[guidOf(copy), reason]] : []
        }),
      )
      const { failed, ...made } = stage(
        copies.filter((copy) => !unfit[guidOf(copy)]),
        author,
      )
      return { ...made, warnings: wiring(copies, current), failed: { ...failed, ...unfit }, conflicts: [] }
    },

    /** Makes drafts of the caller, and of the caller's agent, the saved state. May be asked twice. */
    save(blueprint: string, order: SaveOrder, { user }: Author) {
      const { guids = [], commit_message = '' } = order
      const checked = checkDrafts(order.expected_update_hashes)
      const failed: Record<string, string> = {}
      const drafts = [...new Set(guids)].flatMap((guid) => {
        const block = blocks.find(guid)
        if (!block?.unsaved || block.blueprint_guid !== blueprint) return []
        if (isDraftOf(user.username, block)) return [block]
        failed[guid] = `message=The unsaved work on this block belongs to ${block.unsaved.modified_user}.`
        return []
      })
      const counts = { actions_created: 0, actions_modified: 0, actions_deleted: 0 }
      const noticeable: Change['noticeable_changes'] = []
      const made = drafts.map((block): DraftChange => {
        const fields = committed(block)
        const before = savedOnly(block)
        if (!fields) {
          // A block that was never saved changes nothing by going.
          if (before) {
            counts.actions_deleted++
            noticeable.push(...noticeableChanges(before, undefined))
          }
          return bury(block)
        }
        const data = blocks.replace(block._meta.guid, fields)
        if (before) noticeable.push(...noticeableChanges(before, data))
        counts[before ? 'actions_modified' : 'actions_created']++
        return { method: 'updated', data }
      })

      const own = (change: Change) =>
        change.blueprint_guid === blueprint && change.created_by.user_guid === user._meta.guid
      if (made.length === 0) return { change_doc: changes.all().findLast(own) ?? null, failed, ...checked }
      const change_doc = record(blueprint, user, {
        message: commit_message,
        action_guids: made.map(({ data }) => data._meta.guid),
        ...counts,
        noticeable_changes: noticeable,
        revisions: revisionsIn(order.revisions),
      })
      announce(made)
      return { change_doc, failed, ...checked }
    },

    /** Drops the drafts of the caller, or of the caller's agent: all, or those that are named. */
    reset(blueprint: string, { user, websocketId, query }: Author, guids?: readonly string[]): void {
      const signature = signatureOf(user, query)
      const drafts = blocks
        .all()
        .filter((block) => block.blueprint_guid === blueprint && block.unsaved?.modified_user === signature)
        .filter(({ _meta }) => !guids || guids.includes(_meta.guid))
      const made = drafts.map((block): DraftChange => {
        if (isNeverSaved(block)) return bury(block)
        const { unsaved: _, ...saved } = block
        return { method: 'undo', data: blocks.replace(block._meta.guid, saved) }
      })
      announce(made, websocketId)
    },
  }
}
