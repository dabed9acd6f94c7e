import { insisting } from '#components/form/refusal'
import { recordsIn } from '#components/format/row'
import { isObject } from '#libs/values'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { Step } from '../../edits/journal/journal'
import type { PinDef } from '../../model/records'

type DynamicPinsOptions = Pick<Foundation, 'blocks' | 'cluster' | 'notify'> & {
  drafts: Pick<Drafts, 'updateActionWithData'>
}

/**
 * Updates the pins of a block whose text asks for values, as in "order:{id:number}". There is one for each value, once
 * the cluster has read the text.
 */
export async function updateDynamicPins(guid: string, step: Step, options: DynamicPinsOptions): Promise<void> {
  const { blocks, cluster, notify, drafts } = options
  const key = blocks.records.get(guid)?.value
  let answer: unknown
  try {
    answer = await insisting(() => cluster.request('POST', '_system/key_pin_types', { body: { key } }))
  } catch {
    return notify({ text: 'The pins of the block could not be read, so they stay as they are.', tone: 'yellow' })
  }
  const block = blocks.records.get(guid)
  // The answer is ignored if another text has been typed since.
  if (!block || block.value !== key) return
  const pins = recordsIn(isObject(answer) && answer.pins)
  const pinOf = ({ id, type }: Record<string, unknown>): PinDef => ({
    id: `dynamic-${id}`,
    type: String(type),
    state: String(id),
  })
  const custom_pins = pins.map(pinOf)
  if (JSON.stringify(custom_pins) !== JSON.stringify(block.custom_pins ?? []))
    drafts.updateActionWithData({ ...block, custom_pins }, { step })
}
