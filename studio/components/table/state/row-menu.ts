import { eventhub } from '#core/events/eventhub'
import { Code, Copy, Trash2 } from '@lucide/vue'
import { shallowReactive } from 'vue'
import { guidOf } from '../../format/row'
import type { ContextMenuItem, Row, RowMenuHelpers, TableProps } from '../types'

export interface RowMenuOptions {
  props: Pick<TableProps, 'contextmenu' | 'removeApi'>
  addSearchToken(field: string, value: unknown): void
  deleteResultRow(row: Row): void
}

/** The menu that a right click on a row opens. */
export function createRowMenu({ props, addSearchToken, deleteResultRow }: RowMenuOptions) {
  const menu = shallowReactive({
    visible: false,
    x: 0,
    y: 0,
    items: [] as readonly ContextMenuItem[],

    open(row: Row, { clientX, clientY }: MouseEvent): void {
      const items = (props.contextmenu ? props.contextmenu(row, helpersOf(row)) : defaultItems(row)) ?? []
      Object.assign(menu, { visible: items.length > 0, x: clientX, y: clientY, items })
    },

    close(): void {
      menu.visible = false
    },
  })

  function helpersOf(row: Row): RowMenuHelpers {
    const closing =
      <Args extends unknown[]>(run: (...args: Args) => void) =>
      (...args: Args) => {
        menu.close()
        run(...args)
      }
    return {
      viewJson: closing(() => eventhub.emit('json-modal:open', { data: row, title: 'Row JSON' })),
      copyGuid: closing(() => {
        if (guidOf(row)) navigator.clipboard?.writeText(guidOf(row)).catch(() => {})
      }),
      addToken: closing(addSearchToken),
      close: closing(() => {}),
    }
  }

  function defaultItems(row: Row): ContextMenuItem[] {
    const { viewJson, copyGuid } = helpersOf(row)
    const items = [
      { label: 'View JSON', icon: Code, action: viewJson },
      { label: 'Copy GUID', icon: Copy, action: copyGuid },
    ]
    const remove = { label: 'Delete item', icon: Trash2, danger: true, action: () => deleteResultRow(row) }
    return props.removeApi ? [...items, remove] : items
  }

  return menu
}
