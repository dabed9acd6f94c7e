import { textOf } from '#libs/values'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import type { FoundBlock } from './local-search'

const isEndpoint = ({ type }: ActionRecord) => type.startsWith('on_startup_register_uri_')
const listed = (value: unknown): string => [value].flat().map(textOf).filter(Boolean).join(', ')

export function titleOf(block: ActionRecord, definition: ActionTypeDefinition | undefined): string {
  if (block.type === 'group') return textOf(block.name) || 'Untitled group'
  const text = textOf(definition?.text) || textOf(block.text) || block.type.replaceAll('_', ' ')
  return (!isEndpoint(block) && textOf(block.name)) || block.event || text
}

export const categoryOf = (block: ActionRecord, definition: ActionTypeDefinition | undefined): string =>
  block.type === 'group' ? 'group' : textOf(definition?.group) || textOf(block.group) || block.type.split('_')[0]!

export function descriptionOf({ block, locations }: FoundBlock, titleOfBlock: (guid: string) => string): string {
  const wires = block.in_pins.filter(({ action_guid }) => action_guid)
  const from = (wires.find(({ type }) => type === 'flow') ?? wires[0])?.action_guid
  const upstream = from && titleOfBlock(from)
  const parts = [
    listed(block.storages),
    textOf(block.redis_key),
    textOf(block.component_name),
    listed(block.bp_fields?.map(({ field }) => field)),
    listed(block.bp_field),
    isEndpoint(block) ? '' : textOf(block.event),
    upstream ? `from ${upstream}` : '',
  ].filter(Boolean)
  return parts.join('  ·  ') || (locations.length ? `matched in ${locations.join(', ')}` : '')
}
