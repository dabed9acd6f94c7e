import type { Change, Noticeable } from '../../blueprints/changes'
import type { BlockFields } from '../../blueprints/records'
import type { Random } from '../../store/random'

type Step = { key: string; previousValue: unknown; newValue: unknown }

/**
 * Earlier saves of these blocks, oldest first: each moved some and changed a text, and the last one left them as they
 * are now, so that the timeline can go back through all of them.
 */
export function historyOf(blocks: ReadonlyMap<string, BlockFields>, times: readonly number[], random: Random) {
  const states = new Map(blocks)
  const guids = [...blocks.keys()].filter((guid) => blocks.get(guid)!.type !== 'group')
  return times
    .toReversed()
    .map((time): Partial<Change> & Pick<Change, 'changes_id'> => {
      const touched = [...new Set([random.pick(guids), random.pick(guids), random.pick(guids)])]
      const noticeable_changes: Noticeable[] = []
      const operations = touched.map((action_guid) => {
        const { type, position = [0, 0], value } = states.get(action_guid)!
        const before = [position[0] + 32 * random.int(1, 6), position[1] - 32 * random.int(0, 4)] as [number, number]
        const earlier: BlockFields = { ...states.get(action_guid), position: before }
        const changes: Step[] = [{ key: 'position', previousValue: before, newValue: position }]
        if (typeof value === 'string' && value.length < 100) {
          earlier.value = `${value} (draft)`
          changes.push({ key: 'value', previousValue: earlier.value, newValue: value })
          const [previous_value, current_value] = [earlier.value, value].map((text) => JSON.stringify(text))
          noticeable_changes.push({
            action_guid,
            action_type: type,
            type: 'changed_value',
            previous_value,
            current_value,
          })
        }
        states.set(action_guid, earlier)
        return { type: changes.length > 1 ? 'update' : 'move', actionGuid: action_guid, changes }
      })
      const counts = { actions_created: 0, actions_modified: touched.length, actions_deleted: 0 }
      const description = 'Changes since last save'
      return {
        ...{ changes_id: random.hex(16), action_guids: touched, ...counts, noticeable_changes },
        revisions: [
          {
            id: random.hex(16),
            timestamp: time * 1000,
            description,
            operations: JSON.stringify(operations),
            ...counts,
          },
        ],
      }
    })
    .toReversed()
}
