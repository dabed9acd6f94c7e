/*
 * Lists, makes and restores copies of a whole blueprint. Listing and making are a single request
 * each. Restoring passes several checks before its one write: the copy has to belong to the
 * blueprint, an empty one needs a confirmation, and no unsaved work of others may be lost. Only
 * after the cluster has restored are the drafts forgotten in the memory that the tools share.
 */
import { flag, guid, needed, oneOf, text } from '../arguments'
import { hashesOf, readBlueprint } from '../cluster/blocks'
import { Refusal } from '../refusals'
import { settle, stagedRows } from '../staging'
import { defineTool } from '../tool'

interface Snapshot {
  _meta: { guid: string; created: number }
  label: string
  action_count: number
  created_by?: { user?: { username?: string } }
}

export const snapshotTools = [
  defineTool({
    name: 'blueprint_snapshot',
    description: 'Keeps copies of a whole blueprint, and returns to one. Make one before a large change.',
    acts: 'live',
    // Listing only reads, so it alone does not count as production.
    production: ({ action }) => action !== 'list',
    args: {
      blueprintGuid: needed(guid('The blueprint.')),
      action: needed(oneOf(['list', 'create', 'restore'], 'What to do.')),
      snapshot: guid('The copy to return to, as "list" names it.'),
      label: text('What a new copy is called.'),
      confirm_empty: flag('Returns to a copy without any blocks.'),
    },
    async run({ blueprintGuid, action, snapshot, label = '', confirm_empty }, workshop) {
      const { cluster } = workshop
      const path = `blueprints/snapshots/${blueprintGuid}`
      // `created` counts seconds while Date takes milliseconds, so 60 is passed as 60000. `by`
      // stays undefined when no user is recorded.
      const shown = ({ _meta, action_count, created_by, ...one }: Snapshot) => ({
        guid: _meta.guid,
        label: one.label,
        blocks: action_count,
        by: created_by?.user?.username,
        at: new Date(_meta.created * 1000).toISOString(),
      })
      if (action === 'create') {
        return {
          created: true,
          snapshot: shown(await cluster.write<Snapshot>('POST', path, { body: { label }, expects: '_meta' })),
        }
      }
      const all = await cluster.read<Snapshot[]>('GET', path)
      if (action === 'list') return { snapshots: all.map(shown) }

      // The path of the restore names only the copy, not the blueprint. Looking it up in this
      // blueprint's own list keeps out a copy of another one, and also refuses a call without
      // `snapshot`.
      const wanted = all.find(({ _meta }) => _meta.guid === snapshot)
      if (!wanted) throw new Refusal('This blueprint has no such copy. "list" names them.')
      if (wanted.action_count === 0 && !confirm_empty) {
        // In a conversation the hint must not name `confirm_empty`, since the studio takes out
        // arguments that decide for the operator.
        const next = workshop.isConversation
          ? 'The operator can do it in the studio.'
          : 'Only when the operator wants that, pass `confirm_empty` true.'
        throw new Refusal(`This copy has no blocks: returning to it removes all. ${next}`)
      }
      // To return drops every draft on the blueprint, whoever's it is.
      const { rows } = await readBlueprint(cluster, blueprintGuid)
      const staged = await stagedRows(workshop, blueprintGuid, rows)
      const byHand = await workshop.memory.byHand.read(blueprintGuid)
      // A draft of one's own also counts as the work of others when `byHand` has an entry for its
      // block. The user told is then the one of that entry.
      const others = staged
        // Nothing is lost of a block that was made and removed again.
        .filter((one) => !(one.is_created && one.is_removed) && (!one.mine || Object.hasOwn(byHand, one.guid)))
        .map(({ guid: block, name, modified_user }) => ({
          name,
          modified_user: byHand[block]?.modified_user ?? modified_user,
        }))
      if (others.length > 0) {
        throw new Refusal(
          'There is unsaved work of others on this blueprint, which would be lost. They have to save or undo it first.',
          { left_alone: others },
        )
      }
      // The revisions are those of the rows that were checked for drafts above, not of a later
      // read, so they stand for the state in which the restore was found to be allowed.
      const answer = await cluster.write<object>('POST', `blueprints/snapshot/${wanted._meta.guid}/restore`, {
        body: { confirm: true, expected_update_hashes: hashesOf(rows) },
        expects: 'restored',
      })
      // Has to follow the write: when the restore fails, the drafts still exist and must stay
      // remembered.
      await workshop.memory.forget(
        blueprintGuid,
        staged.map((one) => one.guid),
      )
      await settle(workshop, blueprintGuid)
      return { ...answer }
    },
  }),
]
