import { ArchiveRestore, Database, Eye, History, Shield, Table2, Trash2 } from '@lucide/vue'
import { h } from 'vue'
import { listOf } from '../../format/row'
import { counted } from '../../format/texts'
import type { DrawCell } from './cell'
import { button, faint, onPlainClick } from './draw'

/** Cells that do something when pressed. */
export const buttons = {
  select: ({ guid, table }) =>
    h('input', {
      type: 'checkbox',
      class: 'check',
      checked: table.isSelected(guid),
      'aria-label': 'Select this row',
      onClick: onPlainClick(() => table.selectResult(guid)),
    }),
  'remove-item': ({ row, table }) =>
    table.hasSelection()
      ? null
      : button(Trash2, 'Delete', () => table.deleteResultRow(row), undefined, 'btn-danger-quiet'),
  'blueprint-restore': ({ guid, table }) =>
    button(ArchiveRestore, 'Restore', () => table.restoreRemovedBlueprint(guid), undefined, 'btn-ok-quiet'),
  'blueprint-storages': ({ value, column, table }) =>
    button(Database, 'Storages', () => table.openModal(value, column.as || 'Storages')),
  'blueprint-fields': ({ value, column, table }) =>
    button(Table2, 'Fields', () => table.openModal(value, column.as || 'Fields')),
  'setting-revisions': ({ guid, table }) => button(History, 'Revisions', () => table.openModal(guid)),
  'usergroups-user-count': ({ row, table }) => button(Eye, 'View users', () => table.viewUsergroupUsers(row)),
  'users-scopes': ({ row, table }) => {
    const { length } = listOf(row.custom_scopes)
    if (!length) return faint('—')
    return button(Shield, counted(length, 'scope'), () => table.openModal(row.custom_scopes), length)
  },
} satisfies Record<string, DrawCell>
