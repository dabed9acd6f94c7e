import { counted } from '#components/format/texts'
import { textOf } from '#libs/values'
import { getFileType } from '../file-icons'
import { moveField, removeMultipleBPField, wiredIn } from '../fields'
import { canClearFunctionSlot, clearFunctionSlot, parallelFunctionSlots, type PinChange } from '../pin-changes'
import type { ActionRecord, FunctionRef } from '../records'
import type { IconName, SettingButton, SettingLine, SettingRow } from '../setting-lines'
import {
  chosenOr,
  fieldOf,
  getSelectionTitle,
  isClosed,
  keyBindingText,
  filledEntries,
  neededOr,
  selectionIsSameBlueprint,
} from './line-texts'

const functionLine = (block: ActionRecord, chosen: FunctionRef | null | undefined) => ({
  icon: (selectionIsSameBlueprint(block, chosen) ? 'function-here' : 'function') as IconName,
  ...neededOr(getSelectionTitle(chosen), 'Select Function'),
})

const removeField =
  (index: number): PinChange =>
  ({ block, records }) => [removeMultipleBPField(block, index, wiredIn(records))]

const shiftField =
  (index: number, direction: -1 | 1): PinChange =>
  ({ block }) => {
    const moved = moveField(block, index, direction)
    return moved ? [moved] : []
  }

const fieldButtons = (index: number): SettingButton[] => [
  { icon: 'up', label: 'Move up', tap: { change: shiftField(index, -1) } },
  { icon: 'down', label: 'Move down', tap: { change: shiftField(index, 1) } },
  { icon: 'minus', label: 'Remove', tap: { change: removeField(index) } },
]

/** Lines for the functions that a block calls, and for the fields and values on which it works. */
export const VALUE_ROWS: readonly SettingRow[] = [
  {
    shown: ({ definition }) => definition.choose_function,
    lines: ({ block }) => ({ ...functionLine(block, block.function), tap: { popup: 'function' } }),
  },
  {
    shown: ({ definition }) => definition.choose_functions_max,
    lines: (context) =>
      parallelFunctionSlots(context).map((slot, index): SettingLine => {
        const clear: SettingButton = { icon: 'minus', label: 'Clear', tap: { change: clearFunctionSlot(index + 1) } }
        return {
          ...functionLine(context.block, slot),
          tap: { popup: 'function', payload: index + 1 },
          ...(slot && canClearFunctionSlot(context.block) && { buttons: [clear] }),
        }
      }),
  },
  {
    shown: ({ definition }) => definition.choose_state_function,
    lines: ({ block }) => ({ ...functionLine(block, block.function), tap: { popup: 'state_function' } }),
  },
  {
    shown: ({ definition }) => definition.choose_modal,
    lines: ({ block }) => ({
      icon: 'windows',
      ...neededOr(getSelectionTitle(block.modal), 'Select Modal'),
      tap: { popup: 'modal' },
    }),
  },
  {
    shown: ({ block }) => ['clickevent_bind_keys', 'generalevent_bind_keys'].includes(block.type),
    lines: ({ block }) => ({
      icon: 'keyboard',
      text: keyBindingText(block.binding),
      tap: { command: 'startRecordingKey' },
    }),
  },
  {
    shown: ({ definition }) => definition.field_selector && definition.field_allow_multiple !== true,
    lines: ({ block }) => ({
      icon: 'pencil',
      ...chosenOr(block.bp_field, '-'),
      isLabel: true,
      tap: { popup: 'bpfields' },
    }),
  },
  {
    shown: ({ definition }) => definition.field_allow_multiple === true,
    lines: ({ block, definition }) => [
      {
        icon: 'list',
        text: 'Manage fields',
        isLabel: true,
        tap: { popup: 'bpfields' },
        buttons: [{ icon: 'clipboard', label: 'Copy fields', tap: { popup: 'copyFields', toggles: true } }],
      },
      ...(definition.field_selector_type ? [] : (block.bp_fields ?? [])).map(({ field }, index) => ({
        text: field,
        buttons: fieldButtons(index),
      })),
    ],
  },
  {
    shown: ({ definition }) => definition.validation_selector,
    lines: ({ block }) => ({
      icon: 'check',
      ...chosenOr(
        filledEntries(block.validation)
          .map((entry) => fieldOf(entry, 'key'))
          .join(', '),
        'Select Validation',
      ),
      isLabel: true,
      tap: { popup: 'fieldvalidation' },
    }),
  },
  {
    shown: ({ block }) => block.type === 'datatablefilter_basic',
    lines: ({ block }) => ({
      icon: 'filter',
      ...chosenOr(block.value, 'Select Type'),
      isLabel: true,
      tap: { popup: 'datatableFilter' },
    }),
  },
  {
    shown: ({ block, definition }) =>
      definition.type_selector || block.type === 'uicomponent_datatable_filter_activate',
    lines: ({ block: { bp_field_type: type, bp_field_type_subtype: subtype } }) => ({
      icon: 'pencil',
      ...chosenOr(type && subtype ? `${type} with ${subtype}s` : type, 'Select pin type'),
      isLabel: true,
      tap: { popup: 'type' },
    }),
  },
  {
    shown: ({ block }) => block.type === 'file_custom',
    lines: ({ block }) => [
      { icon: 'upload', text: 'Upload file', isLabel: true, tap: { command: 'uploadFile' } },
      ...filledEntries(block.assets).map((asset): SettingLine => ({
        icon: getFileType(fieldOf(asset, 'type')),
        text: fieldOf(asset, 'name'),
      })),
    ],
  },
  {
    shown: ({ definition }) => definition.scope_selector === true,
    lines: ({ block }) => {
      const scopes = filledEntries(block.scopes)
      const tap = { popup: 'scopes', toggles: true } as const
      const text = scopes.length ? counted(scopes.length, 'scope') : 'select scopes'
      return [
        { icon: isClosed(scopes) ? 'lock' : 'unlock', text, isLabel: true, tap },
        ...scopes.map((scope): SettingLine => ({ text: textOf(scope), isIndented: true, tap })),
      ]
    },
  },
  {
    shown: ({ definition }) => definition.variable_selector,
    lines: ({ block }) => ({
      icon: 'pencil',
      ...chosenOr(block.label, '-'),
      isLabel: true,
      tap: { popup: 'variables' },
    }),
  },
]
