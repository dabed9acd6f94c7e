import { SelectorUtils } from '#components/inputs/selector-utils'
import { ArrowDown, ArrowUp, Database, Plus, SquarePen, Trash2 } from '@lucide/vue'
import type { TypeColors } from '#core/blueprints/block-colors'
import type { ActionRecord, ActionTypeDefinition, FieldRef } from '../../model/records'
import type { Pick, PickAction } from '../choice/pick'
import { lookOf } from './data-types'
import { isSameField } from './field-ref'

/** A stored field is known to the whole cluster, a custom one only where it is used. */
export type FieldKind = 'stored' | 'custom'

export const fieldName = (text: string, kind: FieldKind): string => {
  const name = text.replaceAll(' ', '_')
  return kind === 'stored' ? name.toLowerCase() : name
}

/** Types of blocks that also work on data from outside the cluster, and so can have custom fields. */
const OF_ANY_DATA = new Set([
  'object_field_getter_multiple',
  'array_sum_on_bp_field',
  'object_new_fields',
  'object_get_by_fields',
  'object_update_fields',
  'array_get_by_fields',
  'array_get_values_from_bp_field',
  'fielddefinitions_get_multiple',
  'fielddefinitions_get_single',
  'anthropicconnection_build_schema',
])
export const takesCustom = ({ type }: ActionRecord): boolean => OF_ANY_DATA.has(type) || type.startsWith('query_')

const LISTED = 20

/** The cluster's search for fields that the block can use. */
export function fieldQuery(text: string, block: ActionRecord, { field_forced_type }: ActionTypeDefinition = {}) {
  const { type, bp_fields: held = [] } = block
  // The block's own fields aren't shown again among all fields, so as many more are asked for.
  const most = text ? LISTED : LISTED + held.length
  const { limit, bool } = SelectorUtils.returnSearchQuery({ value: text, fields: ['field'], limit: most })
  const types = field_forced_type?.map((one) => (one === 'files' ? 'file' : one))
  const isOfType = { terms: { type: types } }
  // A query also takes lists whose elements have the type.
  const should = [isOfType, { terms: { type_subtype: types } }]
  const filter = type.startsWith('query_') ? { bool: { minimum_should_match: 1, should } } : isOfType
  return {
    limit,
    bool: { ...bool, ...(types?.length && { filter: [filter] }) },
    ...(!text && { sort: { 'field.keyword': 'asc' } }),
  }
}

/** What the rows can do. */
export interface FieldSteps {
  pick(field: FieldRef, since?: string): unknown
  offer(text: string, since?: string): unknown
  move(field: FieldRef, direction: -1 | 1): unknown
  remove(field: FieldRef): unknown
}

interface FieldContext {
  readonly block: ActionRecord
  readonly colors: TypeColors
}

export function fieldPicks(
  found: readonly FieldRef[],
  text: string,
  { block, colors }: FieldContext,
  { pick, offer, move, remove }: FieldSteps,
): Pick[] {
  // Each field once, since a record from outside may name one twice.
  const held = [...new Map(block.bp_fields?.map((field) => [field.field, field])).values()]
  const isHeld = (field: FieldRef) => held.some((one) => isSameField(one, field))
  const row = (field: FieldRef): Omit<Pick, 'key'> => ({
    ...lookOf(field.type, colors),
    name: field.field,
    note: field.type,
    choose: (since) => pick(field, since),
    ...(isHeld(field) && { isChosen: true, verb: 'remove' }),
  })
  const result = (field: FieldRef): Pick => ({
    key: `field ${field.guid ?? field.field}`,
    ...row(field),
    actions: [
      {
        icon: Trash2,
        label: 'Delete field',
        keys: 'Shift+Delete',
        act: () => remove(field),
        question: { text: 'are you sure you want to permanently delete this field?', yes: 'yes, delete' },
      },
    ],
  })

  if (!text.trim()) {
    const down = (field: FieldRef): PickAction => ({
      icon: ArrowDown,
      label: 'Move down',
      keys: 'Alt+ArrowDown',
      act: () => move(field, 1),
    })
    const up = (field: FieldRef): PickAction => ({
      icon: ArrowUp,
      label: 'Move up',
      keys: 'Alt+ArrowUp',
      act: () => move(field, -1),
    })
    return [
      ...held.map((field, at): Pick => ({
        key: `held ${field.field}`,
        kind: 'held',
        ...row(field),
        actions: [...(at < held.length - 1 ? [down(field)] : []), ...(at ? [up(field)] : [])],
      })),
      ...found.filter((field) => !isHeld(field)).map((field) => ({ ...result(field), part: '' })),
    ]
  }

  // Custom fields are added here, since the cluster doesn't know them.
  const custom = held.filter(
    (field) => !found.some((one) => isSameField(one, field)) && field.field.toLowerCase().includes(text.toLowerCase()),
  )
  const name = fieldName(text, takesCustom(block) ? 'custom' : 'stored')
  const offered: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: text,
    choose: (since) => offer(text, since),
    text: found.length ? 'create a new field' : 'Tap here or hit enter to create a new field',
  }
  return [
    ...([...found, ...custom].some(({ field }) => field === name) ? [] : [offered]),
    ...found.map(result),
    ...custom.map((field) => ({ key: `custom ${field.field}`, ...row(field) })),
  ]
}

export const kindPicks = (text: string, choose: (kind: FieldKind) => unknown): Pick[] =>
  [
    {
      key: 'stored',
      icon: Database,
      name: 'Storage field',
      choose: () => choose('stored'),
      text: "A field that's used within storages, only lowercase allowed",
    },
    {
      key: 'custom',
      icon: SquarePen,
      name: 'Custom',
      choose: () => choose('custom'),
      text: 'A non-stored field, for remote data interaction',
    },
  ].filter(({ name }) => name.toLowerCase().includes(text.toLowerCase()))
