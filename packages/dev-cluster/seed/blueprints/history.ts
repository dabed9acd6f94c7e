import { noticeableChanges, type Change, type Noticeable } from '../../blueprints/changes'
import type { BlockFields, PinEntry } from '../../blueprints/records'
import type { Random } from '../../store/random'

type Blocks = ReadonlyMap<string, BlockFields>

/** What a save did to one block; `after` is missing where it removed the block. */
interface Edit {
  guid: string
  before: BlockFields
  after?: BlockFields
}

/** Tells from the blocks after a save what it did to some of them; nothing where none of them fits. */
type Past = (blocks: Blocks, random: Random) => Edit[]

/** The first block that has the field held something else in it. */
const otherwise =
  (field: string, earlier: (now: unknown) => unknown): Past =>
  (blocks) => {
    const [guid, after] = [...blocks].find(([, block]) => block[field] !== undefined) ?? []
    return guid && after ? [{ guid, after, before: { ...after, [field]: earlier(after[field]) } }] : []
  }

const oneMore = (entry: unknown) => (list: unknown) => [...(list as unknown[]), entry]

/** An earlier state with one wire less. A wire stands on both its blocks. */
const withoutWire: Past = (blocks) => {
  const isData = ({ type }: PinEntry) => type !== 'flow'
  for (const [source, from] of blocks) {
    const wire = from.out_pins?.find(isData)
    const to = blocks.get(wire?.action_guid ?? '')
    if (!wire || !to) continue
    const isIt = (pin: PinEntry) => pin.action_guid === source && pin.in_id === wire.in_id
    return [
      { guid: source, after: from, before: { ...from, out_pins: from.out_pins!.filter((pin) => pin !== wire) } },
      { guid: wire.action_guid!, after: to, before: { ...to, in_pins: to.in_pins!.filter((pin) => !isIt(pin)) } },
    ]
  }
  return []
}

const removed =
  (type: string): Past =>
  (_, random) => [{ guid: random.guid(), before: { type } }]

/** Earlier states that are spread over the saves of a blueprint. */
const PAST: readonly Past[] = [
  withoutWire,
  otherwise('bp_fields', oneMore({ field: 'note', type: 'value' })),
  removed('function_log'),
  otherwise('storages', () => ['old_catalogue']),
  otherwise('active', (active) => !active),
  otherwise('scopes', oneMore('public')),
  otherwise('bp_field_type', () => 'number'),
  otherwise('fields', (list) => (list as unknown[]).slice(1)),
]

/** An earlier state in which some blocks stood elsewhere, and their texts were different. */
const moved: Past = (blocks, random) => {
  const guids = [...blocks.keys()].filter((guid) => blocks.get(guid)!.type !== 'group')
  return [...new Set([random.pick(guids), random.pick(guids), random.pick(guids)])].map((guid) => {
    const after = blocks.get(guid)!
    const [top, left] = after.position ?? [0, 0]
    const before: BlockFields = { ...after, position: [top + 32 * random.int(1, 6), left - 32 * random.int(0, 4)] }
    if (typeof after.value === 'string' && after.value.length < 100) before.value = `${after.value} (draft)`
    return { guid, after, before }
  })
}

/**
 * The save that began the trouble of last night. The shop sends what an order costs twice: `amount` is a text, `total` a
 * number, but for Danes the same text. With `total` in place of `amount` the block that made a number of it is gone. So
 * the next one fails, and the node keeps those orders in its memory to try them again.
 */
export const CAUSE = {
  message: 'The shop sends "total" as a number now: the text "amount" is no longer read. Failed orders are tried again',
  past(blocks: Blocks, random: Random): Edit[] {
    const converting = random.guid()
    const [checking, check] = [...blocks].find(([, { type }]) => type === 'condition_higher')!
    const total = check.in_pins!.find(({ in_id }) => in_id === 'first')!
    const reading = total.action_guid!
    const order = blocks.get(reading)!
    const text = { type: 'value', out_id: 'amount', in_id: 'value' }
    const number = { type: 'number', out_id: 'number', in_id: 'first' }

    const fields = order.bp_fields as { field: string }[]
    const read: BlockFields = {
      ...order,
      bp_fields: fields.map((one) => (one.field === 'total' ? { field: 'amount', type: 'value' } : one)),
      out_pins: order.out_pins!.map((pin) =>
        pin.action_guid === checking ? { action_guid: converting, ...text } : pin,
      ),
    }
    const convert: BlockFields = {
      ...check,
      type: 'number_from_value',
      position: [check.position![0] - 256, check.position![1]],
      in_pins: [{ action_guid: reading, ...text }],
      out_pins: [{ action_guid: checking, ...number }],
    }
    const in_pins = check.in_pins!.map((pin) => (pin === total ? { action_guid: converting, ...number } : pin))
    return [
      { guid: reading, before: read, after: order },
      { guid: checking, before: { ...check, in_pins }, after: check },
      { guid: converting, before: convert },
    ]
  },
}

/** Kinds of changes that only older clusters wrote down. */
const OLD_KINDS = ['added_page', 'removed_validation', 'renamed']

export function oldChanges(blocks: Blocks): Noticeable[] {
  const [action_guid, { type: action_type }] = [...blocks][0]!
  return OLD_KINDS.map((type) => ({ action_guid, action_type, type }))
}

function operationOf({ guid, before, after = { is_removed: true } }: Edit) {
  const changes = Object.keys({ ...before, ...after })
    .filter((key) => before[key] !== after[key])
    .map((key) => ({ key, previousValue: before[key], newValue: after[key] }))
  const type = after.is_removed ? 'delete' : changes.every(({ key }) => key === 'position') ? 'move' : 'update'
  return { type, actionGuid: guid, changes }
}

/**
 * Earlier saves of these blocks, oldest first. The last one left them as they are now, so that the timeline can go back
 * through all of them; `last` tells what that one did, when it isn't just any.
 */
export function historyOf(blocks: Blocks, times: readonly number[], random: Random, last?: Past) {
  const states = new Map(blocks)
  return times
    .toReversed()
    .map((time, age): Partial<Change> & Pick<Change, 'changes_id'> => {
      const pasts = [moved, ...PAST.filter((_, i) => i % times.length === age)]
      const edits: Edit[] = []
      for (const past of age === 0 && last ? [last] : pasts) {
        for (const edit of past(states, random)) {
          edits.unshift(edit)
          if (edit.after) states.set(edit.guid, edit.before)
        }
      }
      const guids = [...new Set(edits.map(({ guid }) => guid))]
      const actions_deleted = edits.filter(({ after }) => !after).length
      const counts = { actions_created: 0, actions_modified: guids.length - actions_deleted, actions_deleted }
      const noticeable_changes = edits.flatMap(({ guid, before, after }) => {
        const _meta = { guid }
        return noticeableChanges({ ...before, _meta }, after && { ...after, _meta })
      })
      const description = 'Changes since last save'
      const operations = JSON.stringify(edits.map(operationOf))
      return {
        changes_id: random.hex(16),
        action_guids: guids,
        ...counts,
        noticeable_changes,
        revisions: [{ id: random.hex(16), timestamp: time * 1000, description, operations, ...counts }],
      }
    })
    .toReversed()
}
